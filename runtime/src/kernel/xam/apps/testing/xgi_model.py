"""A second opinion on the game interface. Usage: xgi_model.py CHECK FOLDER

The tests leave what they did and saw in the folder; a difference fails an assertion here.
"""
import ast
import re
import struct
import sys
import tomllib
from pathlib import Path
from socket import inet_aton

GOLDEN = 0x9E3779B97F4A7C15
MASK = 2**64 - 1
LOCAL_XUID = 0xB13EBABEBABEBABE
NAME_IDS = [0x10000013, 0x10000031, 0x10000032, 0x10000033, 0x10000034, 0x10000035, 0x10000037,
            0x10000038]
TIME = re.compile(r"\d{4}-\d\d-\d\dT\d\d:\d\d:\d\dZ")


def same(seen, expected):
    assert seen == expected, f"\nseen     {seen}\nexpected {expected}"


def observations(folder):
    lines = (folder / "observed").read_text().splitlines()
    assert lines
    return map(ast.literal_eval, lines)


def mix(z):
    z &= MASK
    z = (z ^ z >> 30) * 0xBF58476D1CE4E5B9 & MASK
    z = (z ^ z >> 27) * 0x94D049BB133111EB & MASK
    return z ^ z >> 31


def session_info(session_id, address, port, mac, xuid, key):
    return (session_id + address * 2 + struct.pack(">H", port) + mac + session_id
            + struct.pack("<QI", xuid, 0) + key)


def check_ids(folder):
    for handle, now, nonce, info, card_id, card_key in observations(folder):
        same(nonce, mix(GOLDEN + (handle << 32 ^ LOCAL_XUID ^ now)))
        a = mix(nonce + GOLDEN) + GOLDEN + 2
        b = mix(a) + GOLDEN + 3
        c = mix(b) + GOLDEN + 4
        d = mix(c) + GOLDEN + 5
        e = mix(d) + GOLDEN + 6
        f = mix(e) + GOLDEN + 7
        session_id = bytes([0, 0] + [(x & MASK) >> 56 for x in (a, b, c, d, e, mix(f))])
        key = b"".join(struct.pack(">Q", mix((nonce ^ LOCAL_XUID ^ tag) + GOLDEN))
                       for tag in (0x5345535349304E31, 0x4B45594558434832))
        same(bytes.fromhex(info), session_info(session_id, bytes([127, 0, 0, 2]), 0,
                                               bytes.fromhex("002248010203"), LOCAL_XUID, key))

        state = mix(mix((LOCAL_XUID ^ 0x4C414E424F415244) + GOLDEN) + GOLDEN)
        card = [0x7F]
        for salt in [1 + k for k in range(7)] + [0x40 + k for k in range(16)]:
            state = mix(state + GOLDEN + salt)
            card.append(state >> 56)
        same(bytes.fromhex(card_id + card_key), bytes(card))


def passes(lobby, property_filter):
    wanted_id, wanted_type, value = property_filter
    value = struct.pack(">Q", value)
    if wanted_id in NAME_IDS + [0x2000000F] and value.startswith((bytes(8), b"NoNa", b"me")):
        return True
    return any((i, t) == (wanted_id, wanted_type) and value.startswith(bytes.fromhex(data))
               for i, t, data in lobby["properties"])


def ranked(items, first):
    return sorted(items, key=lambda x: first.index(x[0]) if x[0] in first else len(first) + x[0])


def check_searches(folder):
    lobbies, *searches = observations(folder)
    result_count = 0
    for search in searches:
        found = [lobby for lobby in lobbies
                 if lobby["xuid"] not in (0, LOCAL_XUID)
                 and sum(lobby["open"]) >= max(search["users"], 1)
                 and all(c in lobby["contexts"] for c in search["contexts"])
                 and all(passes(lobby, p) for p in search["properties"])
                 and (not search["ids"] or lobby["id"] in search["ids"])]
        found.sort(key=lambda lobby: (-sum(lobby["open"]), lobby["xuid"]))
        expected = []
        for lobby in found[:max(search["max"], 1)]:
            properties, contexts = lobby["properties"], lobby["contexts"]
            if search["reorders"]:
                first = [p[0] for p in search["properties"]] + [0x2000000F] + NAME_IDS
                properties = ranked(properties, first)
                contexts = ranked(contexts, [c[0] for c in search["contexts"]])
            record = session_info(struct.pack(">Q", lobby["id"]), inet_aton(lobby["host"]), 3074,
                                  b"macMAC", lobby["xuid"], bytes(range(1, 17)))
            record += struct.pack(">6I", *lobby["open"], 2, 3, len(properties), len(contexts))
            for i, t, data in properties:
                record += struct.pack(">I4xB7x8s", i, t, b"" if t in (4, 6) else bytes.fromhex(data))
            record += b"".join(struct.pack(">2I", *context) for context in contexts)
            expected.append(record.hex().upper())
        same(search["results"], expected)
        result_count += len(expected)
    assert result_count > len(searches), "the searches found too little to show anything"


def load(path, first_line=""):
    assert path.read_text().startswith(first_line)
    return tomllib.loads(path.read_text())


def player(position, xuid, name, version, stats=None, types=None, **counters):
    zeros = dict.fromkeys(["games", "wins", "losses", "draws", "disconnects", "battle_points"], 0)
    return zeros | counters | {"position": position, "xuid": f"{xuid:016X}", "gamertag": name,
                               "record_version": version, "raw_stats": stats or {},
                               "raw_stat_types": types or {}}


def check_files(folder):
    board = load(folder / "network/veyra_lan_leaderboard.toml")
    assert TIME.fullmatch(board.pop("updated_at_utc"))
    assert all(TIME.fullmatch(entry.pop("last_seen_utc")) for entry in board["players"])
    values = [("int32", 1, "120"), ("double", 3, "7"), ("int64", 2, "-5"), ("float", 5, "0.100000001"),
              ("wstring_utf16be", 4, "00" * 512), ("binary", 6, "00" * 256),
              ("context", 0, "4294967295"), ("datetime_filetime", 7, "18446744073709551615"),
              ("unknown", 9, "09000000000000000000000100000002")]
    columns = [1, 2, 3, 5, 7, 8, 9, 10, 11]
    keys = [f"00000003{column:08X}" for column in columns]
    same(board, {"version": 1, "title_id": "4F560001", "players": [
        player(1, LOCAL_XUID, "User", 3, dict(zip(keys, (v[2] for v in values))),
               dict(zip(keys, (v[1] for v in values))), games=2, wins=7, battle_points=120),
        player(2, 0xE000000012345678, "Player_12345678", 3, games=2),
        player(3, 0xC1, "a?'''b?\"\\\u00e4?", 4, wins=9, battle_points=-3)]})

    first, second = (load(path, "# Veyra local match metadata; not a playable replay\n")
                     for path in sorted((folder / "replays/local").glob("match_*_0000ABCD*.toml")))
    same(second["stat_writes"], [])
    assert TIME.fullmatch(first.pop("started_at_utc")) and TIME.fullmatch(first.pop("ended_at_utc"))
    assert first.pop("duration_ms") >= 0 and re.fullmatch("0000[0-9A-F]{12}", first.pop("session_id"))
    local = f"{LOCAL_XUID:016X}"
    properties = [{"id": key[8:], "type": v[0], "value": v[2]} for key, v in zip(keys, values)]
    same(first, {"version": 1, "kind": "xsession_stat_record", "playable_replay": False,
                 "title_id": "4F560001", "session_object": "0000ABCD", "owner_xuid": local,
                 "host_xuid": local, "local_xuid": local, "local_name": "User", "is_host": True,
                 "public_slots": 2, "private_slots": 1, "member_count": 2, "stat_writes": [
                     {"xuid": local, "views": [{"id": "00000003", "properties": properties}]},
                     {"xuid": "0" * 16, "views": []}]})

    store = load(folder / f"user/achievements/{local}/4F560001.toml",
                 "# Local Xbox 360 achievement state\n")
    assert all(unlock.pop("unlocked_at_filetime") > 1.3e17 for unlock in store["unlocks"])
    same(store, {"version": 1, "xuid": local, "title_id": "4F560001",
                 "unlocks": [{"id": 1}, {"id": 2}]})


if __name__ == "__main__":
    {"ids": check_ids, "searches": check_searches, "files": check_files}[sys.argv[1]](
        Path(sys.argv[2]))
