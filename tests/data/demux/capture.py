#!/usr/bin/env python3
"""Catches what ffmpeg sends over RTP: each packet behind its little-endian 32-bit length. Time stamps begin
shortly before their 32 bits run over.

usage: capture.py OUT ffmpeg-arguments..."""
import socket
import struct
import subprocess
import sys

out, arguments = sys.argv[1], sys.argv[2:]
with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as receiver:
    receiver.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, 1 << 22)
    receiver.bind(("127.0.0.1", 0))
    address = "rtp://127.0.0.1:%d" % receiver.getsockname()[1]
    subprocess.run(["ffmpeg", "-v", "error", "-fflags", "+genpts", *arguments, "-fflags", "+bitexact", "-ssrc", "4096",
                    "-seq", "1", "-f", "rtp", address], check=True, stdout=subprocess.DEVNULL)
    receiver.setblocking(False)
    first = None
    with open(out, "wb") as file:
        while True:
            try:
                packet = receiver.recv(65536)
            except BlockingIOError:
                break
            stamp = struct.unpack_from(">I", packet, 4)[0]
            first = stamp if first is None else first
            packet = packet[:4] + struct.pack(">I", (stamp - first - 4000) & 0xFFFFFFFF) + packet[8:]
            file.write(struct.pack("<I", len(packet)) + packet)
