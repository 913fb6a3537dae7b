"""The other end of the network tests, which shares no code with the runtime.

  discovery OWN_ADDRESS PORT TARGET  finds the sample lobby 1 at TARGET, then offers lobby 2
  echo PORT                          connects, and sends back all that follows the handshake
  reset PORT                         connects, reads a byte after the handshake, and resets

It stops when its input is closed or after a while, and fails unless all was as expected.
"""
import select
import socket
import struct
import sys
import time

PATIENCE = 120
TITLE = 0x4E4D0801
QUERY = struct.pack(">4sHHI", b"OKLS", 3, 1, TITLE).ljust(918, b"\0")


def advertisement(session):
    head = struct.pack(">4sHHIQ", b"OKLS", 3, 2, TITLE, session) + bytes(range(1, 17))
    head += struct.pack(">6sH7IQ", b"macMAC", 3074, 0x421, 8, 7, 6, 4, 2, 3, 0xE000010203040506)
    contexts = struct.pack(">4I", 0x800A, 1, 0x800B, 0x01020304)
    properties = struct.pack(">IBBxx8s", 0x10000013, 1, 4, b"Ann!")
    return head + struct.pack(">H256sHH64s512s", 3, b"qos", 2, 1, contexts, properties)


def datagram_socket(address, port):
    made = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
    made.setsockopt(socket.SOL_SOCKET, socket.SO_BROADCAST, 1)
    made.bind((address, port))
    return made


def discovery(own_address, port, target):
    listener = datagram_socket(own_address, int(port))
    asker = datagram_socket(own_address, 0)  # only answers come to this port
    has_found = False
    deadline = time.monotonic() + PATIENCE
    while time.monotonic() < deadline:
        if not has_found:
            asker.sendto(QUERY, (target, int(port)))
        ready = select.select([sys.stdin, asker if not has_found else listener], [], [], 0.1)[0]
        if sys.stdin in ready:
            break
        if asker in ready:
            assert asker.recv(2000) == advertisement(1)
            has_found = True
        if listener in ready:
            message, sender = listener.recvfrom(2000)
            assert message in (QUERY, advertisement(1))
            if message == QUERY:
                listener.sendto(advertisement(2), sender)
    assert has_found


def echo(port):
    with socket.create_connection(("127.0.0.1", int(port)), PATIENCE) as connection:
        connection.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
        stream = connection.makefile("rb")
        assert stream.read(24)[:4] == struct.pack(">I", 24)
        while piece := stream.read1():
            connection.sendall(piece)


def reset(port):
    with socket.create_connection(("127.0.0.1", int(port)), PATIENCE) as connection:
        connection.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))
        with connection.makefile("rb") as stream:
            assert len(stream.read(25)) == 25


{"discovery": discovery, "echo": echo, "reset": reset}[sys.argv[1]](*sys.argv[2:])
