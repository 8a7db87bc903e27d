#!/usr/bin/python3
"""Serves a folder on the loopback address as the web servers of the world do, well or badly.

By hand, it prints its address and then each request:

    file_server.py FOLDER [--port PORT] [--certificates FOLDER]

In a test:

    with FileServer(folder) as server:
        fetch(server.address + "/cut=30000/models/a.onnx")
        assert server.requests == ["GET /cut=30000/models/a.onnx"]

What is wrong with it stands at the beginning of the path; several things are divided by commas:

    cut=N, silent=N     after N bytes of the content the connection ends, or nothing more comes
    rate=N              it sends N bytes a second, or takes them
    wrong=N             byte N is another one
    more, length=N      more content than was told, or another length is told
    no-length, chunked  the end of the content is that of the connection, or it comes in chunks
    no-range            it always sends the whole file
    other-range         it sends another part than it was asked for, and says so
    status=N            it answers with an error
    redirect            it sends people on to the same path without this
    babble, endless-head  it doesn't speak HTTP, or never comes to the content

A request with content is answered with all that came. /requests names those so far. A path such as
/us/small/resolve/main/small.gguf is answered as by a hub of models, which tells of the file's content.
"""
import argparse
import hashlib
import http.server
import io
import pathlib
import re
import ssl
import subprocess
import threading
import time

FAULTS = {"cut", "silent", "rate", "wrong", "more", "length", "no-length", "chunked", "no-range", "other-range",
          "status", "redirect", "babble", "endless-head"}
PIECE = 1 << 16
COMMIT = "c0ffee"  # that all names of a hub's repository stand for


def make_certificates(folder):
    """An authority of our own, ca.pem, and what it has signed for the loopback address, server.pem."""
    def openssl(name, *arguments):
        subprocess.run(["openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256", "-nodes",
                        "-days", "30", "-keyout", f"{name}.key", "-out", f"{name}.pem", *arguments],
                       cwd=folder, check=True, capture_output=True)
    openssl("ca", "-subj", "/CN=test authority", "-addext", "keyUsage=critical,keyCertSign,cRLSign")
    openssl("server", "-subj", "/CN=test server", "-CA", "ca.pem", "-CAkey", "ca.key",
            "-addext", "subjectAltName=IP:127.0.0.1", "-addext", "basicConstraints=critical,CA:FALSE")


class LoopbackServer(http.server.ThreadingHTTPServer):
    """Speaks TLS where there is a folder for certificates; they are made there if need be."""
    daemon_threads = True

    def __init__(self, handler, port=0, certificates=None):
        super().__init__(("127.0.0.1", port), handler)
        self.address = f"http{'s' if certificates else ''}://127.0.0.1:{self.server_port}"
        if certificates:
            certificates = pathlib.Path(certificates)
            if not (certificates / "server.pem").exists():
                make_certificates(certificates)
            context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
            context.load_cert_chain(certificates / "server.pem", certificates / "server.key")
            # The handshake belongs to the request's own thread, so that a silent client stops nobody.
            self.socket = context.wrap_socket(self.socket, server_side=True, do_handshake_on_connect=False)

    def __enter__(self):
        threading.Thread(target=self.serve_forever, daemon=True).start()
        return self

    def __exit__(self, *_):
        self.shutdown()
        self.server_close()

    def handle_error(self, *_):
        pass  # who hangs up has a reason


class FileServer(LoopbackServer):
    def __init__(self, folder, port=0, certificates=None, on_request=lambda request: None):
        super().__init__(Handler, port, certificates)
        self.folder, self.on_request, self.requests = folder, on_request, []


class Handler(http.server.SimpleHTTPRequestHandler):
    protocol_version = "HTTP/1.1"

    def do_GET(self):
        self.directory = self.server.folder
        fault, path = self.split_path()
        request = " ".join([self.command, self.path, self.headers.get("Range", "")]).strip()
        if path == "/requests":
            return self.answer(200, io.BytesIO("\n".join(self.server.requests).encode()))
        self.server.requests.append(request)
        self.server.on_request(request)
        if "babble" in fault:
            return self.wfile.write(b"220 mail.example.org ready\r\n")
        if "endless-head" in fault:
            while True:
                self.wfile.write(b"X-More: and more\r\n" * 1000)
        if "status" in fault:
            return self.answer(int(fault["status"]), io.BytesIO(b"<p>an error, as a page</p>"))
        if "redirect" in fault:
            return self.answer(302, io.BytesIO(), Location=path)
        path = path.replace(f"/resolve/{COMMIT}/", "/resolve/main/")
        try:
            content = open(self.translate_path(path), "rb")
        except OSError:
            return self.answer(404, io.BytesIO(b"<p>not found</p>"))
        with content:
            self.send_file(content, fault)

    def do_POST(self):
        fault, _ = self.split_path()
        self.server.requests.append(f"POST {self.path}")
        came, size = bytearray(), int(self.headers.get("Content-Length", 0))
        while piece := self.rfile.read(min(PIECE, size - len(came))):
            came += piece
            self.take_time(piece, fault)
        self.answer(int(fault.get("status", 200)),
                    io.BytesIO(f"{self.requestline}\n{self.headers}".encode() + came), fault)

    def split_path(self):
        _, first, *rest = self.path.split("/")
        fault = dict((part + "=").split("=")[:2] for part in first.split(","))
        return (fault, "/" + "/".join(rest)) if fault.keys() <= FAULTS else ({}, self.path)

    def send_file(self, content, fault):
        size = content.seek(0, io.SEEK_END)
        about = self.hub_headers(content)
        part = re.fullmatch(r"bytes=(\d+)-(\d*)", self.headers.get("Range", ""))
        if not part or "no-range" in fault:
            return self.answer(200, content, fault, **about)
        start = int(part[1]) + ("other-range" in fault)
        end = min(int(part[2] or size) + 1, size)
        if start >= size:
            return self.answer(416, io.BytesIO())
        self.answer(206, content, fault, start, end, **about,
                    **{"Content-Range": f"bytes {start}-{end - 1}/{size}"})

    def hub_headers(self, content):
        if "/resolve/" not in self.path:
            return {}
        content.seek(0)
        digest = hashlib.sha256(content.read())
        return {"X-Repo-Commit": COMMIT, "X-Linked-Etag": f'"{digest.hexdigest()}"', "X-Linked-Size": str(content.tell())}

    def answer(self, status, content, fault={}, start=0, end=None, **headers):
        self.close_connection = True
        size = (end or content.seek(0, io.SEEK_END)) - start
        self.send_response(status)
        if "chunked" in fault:
            self.send_header("Transfer-Encoding", "chunked")
        elif "no-length" not in fault:
            self.send_header("Content-Length", fault.get("length") or str(size + 4 * ("more" in fault)))
        for name, value in headers.items():
            self.send_header(name, value)
        self.send_header("Connection", "close")
        self.end_headers()
        content.seek(start)
        left = int(fault.get("cut") or fault.get("silent") or size)
        while piece := content.read(min(PIECE, left)):
            left -= len(piece)
            self.send_piece(piece, content.tell(), fault)
        if "more" in fault:
            self.send_piece(b"more", 0, fault)
        if "silent" in fault:
            self.connection.recv(1)  # until the other side has had enough
        elif "chunked" in fault and "cut" not in fault:
            self.wfile.write(b"0\r\n\r\n")

    def send_piece(self, piece, end, fault):
        at = int(fault.get("wrong") or -1) - (end - len(piece))
        if 0 <= at < len(piece):
            piece = piece[:at] + bytes([piece[at] ^ 1]) + piece[at + 1:]
        self.take_time(piece, fault)
        self.wfile.write(b"%x\r\n%b\r\n" % (len(piece), piece) if "chunked" in fault else piece)

    def take_time(self, piece, fault):
        if "rate" in fault:
            time.sleep(len(piece) / int(fault["rate"]))

    def log_message(self, *_):
        pass


if __name__ == "__main__":
    options = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    options.add_argument("folder")
    options.add_argument("--port", type=int, default=0, help="any free one")
    options.add_argument("--certificates", help="serve over TLS with those in this folder, which are made if missing")
    server = FileServer(**vars(options.parse_args()), on_request=lambda request: print(request, flush=True))
    print(server.address, flush=True)
    server.serve_forever()
