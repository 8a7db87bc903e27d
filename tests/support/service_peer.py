#!/usr/bin/python3
"""The makers' service as far as the program sees it, on the loopback address.

    with Service(folder) as service:
        write(deployment, {..., "access-service": service.block()})
        ...
        code = service.mails["jo@example.org"].code

It keeps everything in memory and e-mails nothing. `log` holds every request. `scripted[path]` holds answers that are
used up before the normal ones: bytes are sent as they are, a function gets the connection's handler.

By hand, it prints the block for deployment.json, and then each e-mail:

    service_peer.py FOLDER [--port PORT]
"""
import argparse
import base64
import collections
import contextlib
import datetime
import hashlib
import http.server
import json
import pathlib
import re
import secrets
import socket
import ssl
import threading
import uuid

from file_server import LoopbackServer

SCHEME = "local.quillvox.desktop"
SECRETS = {"otp", "grant", "state", "verifier", "refreshToken", "installSecret"}
Mail = collections.namedtuple("Mail", "challenge code link")
Request = collections.namedtuple("Request", "method path body token headers")


class Service(LoopbackServer):
    def __init__(self, folder, port=0, clock_ahead=datetime.timedelta(), code_life=600):
        super().__init__(Handler, port, certificates=folder)
        self.folder = pathlib.Path(folder)
        self.clock_ahead, self.code_life = clock_ahead, code_life
        self.log, self.scripted = [], collections.defaultdict(list)
        self.lost, self.on_mail = set(), lambda mail: None
        self.accounts, self.guests = {}, {}      # account by address, and by secret
        self.tokens, self.refreshers = {}, {}    # account by access token, and by refresh token
        self.challenges, self.renewals, self.mails = {}, {}, {}
        self.pack, self.files = None, None       # see hand_out

    def block(self):
        authority = ssl.PEM_cert_to_DER_cert((self.folder / "ca.pem").read_text())
        return {"origin": self.address, "profileOrigin": self.address, "caDer": base64.b64encode(authority).decode()}

    def now(self):
        return datetime.datetime.now(datetime.timezone.utc) + self.clock_ahead

    def time(self, seconds=0):
        return (self.now() + datetime.timedelta(seconds=seconds)).strftime("%Y-%m-%dT%H:%M:%SZ")

    def expire_tokens(self):
        """The sessions hold, but must be renewed."""
        self.tokens.clear()

    def end_sessions(self):
        self.tokens.clear()
        self.refreshers.clear()

    def hand_out(self, pack, files):
        """The speech pack in this folder, whose files another server of its makers has."""
        self.pack, self.files = pathlib.Path(pack), files

    def lose_answer(self, path):
        """It does the next request, and nobody learns of it."""
        self.lost.add(path)

    def paths(self):
        return [request.path for request in self.log]

    def secrets_in(self, *places):
        """Whatever codes and tokens lie about in these files and folders."""
        sent = {text for request in self.log for name, text in (request.body or {}).items() if name in SECRETS}
        files = [file for place in places for file in (place, *place.rglob("*")) if file.is_file()]
        texts = b""
        for file in files:
            with contextlib.suppress(FileNotFoundError):  # it has gone meanwhile
                texts += file.read_bytes() + b" "
        return [secret for secret in {*sent, *self.tokens, *self.refreshers, *self.guests}
                if re.search(rb"(?<!\d)" + secret.encode() + rb"(?!\d)", texts)]

    # ---- What it does ----

    def route(self, request):
        match request.path.strip("/").split("/"):
            case ["v1", "auth", "challenges"]:
                return self.begin(request.body)
            case ["v1", "auth", "challenges", challenge, action]:
                return self.act(self.challenges.get(challenge), action, request.body["verifier"])
            case ["v1", "auth", "exchange"] if request.token and request.token not in self.tokens:
                return refusal(401, "session_required")
            case ["v1", "auth", "exchange" | "guest" | "refresh" | "logout" as name]:
                return getattr(self, name)(request.body)
            case ["v1", "packs", "current?platform=linux-x64"] if self.pack:
                return 200, json.loads((self.pack / "index.json").read_text())
        account = self.tokens.get(request.token)
        if not account:
            return refusal(401, "session_required")
        if request.path == "/v1/access":
            return 200, {"accountRevision": "1", "serverTime": self.time(),
                         "serverTimeMicros": str(int(self.now().timestamp() * 1e6))}
        if self.pack and request.path == f"/v1/packs/{self.packed()['packId']}/tickets":
            return self.tickets(request.body)
        return self.more(request, account)

    def more(self, request, account):
        """For the routes of sharing and updates."""
        return refusal(404, "not_found")

    def packed(self):
        payload = json.loads((self.pack / "index.json").read_text())["payload"]
        return json.loads(base64.urlsafe_b64decode(payload + "=" * (-len(payload) % 4)))

    def tickets(self, sent):
        packed = self.packed()
        assert sent["revision"] == str(packed["revision"])
        paths = {file["blobId"]: file["path"] for file in packed["files"]}
        return 200, {"tickets": [{"blobId": blob, "expiresAt": self.time(60),
                                  "url": f"{self.files}/{paths[blob]}?ticket={secrets.token_hex(8)}"}
                                 for blob in sent["blobIds"]]}

    def session(self, account):
        access, refresh = secrets.token_urlsafe(32), secrets.token_urlsafe(32)
        self.tokens[access] = self.refreshers[refresh] = account
        return 200, {"accountId": account, "accessToken": access, "refreshToken": refresh,
                     "expiresAt": self.time(3600)}

    def timing(self):
        return {"expiresAt": self.time(self.code_life), "resendAt": self.time(1)}

    def begin(self, sent):
        challenge, grant = str(uuid.uuid4()), secrets.token_urlsafe(32)
        mail = Mail(challenge, f"{secrets.randbelow(10**6):06}",
                    f"{SCHEME}://auth/complete?challenge={challenge}&grant={grant}&state={sent['state']}")
        self.challenges[challenge] = sent | {"mail": mail, "grant": grant}
        self.mails[sent["email"]] = mail
        self.on_mail(mail)
        return 202, {"challengeId": challenge, **self.timing()}

    def act(self, challenge, action, verifier):
        if not challenge or not proves(challenge, verifier):
            return refusal(404, "not_found")
        if action == "cancel":
            del self.challenges[challenge["mail"].challenge]
            return 204, None
        self.on_mail(challenge["mail"])
        return 202, self.timing()

    def exchange(self, sent):
        challenge = self.challenges.get(sent["challengeId"])
        if not challenge or challenge["state"] != sent["state"] or not proves(challenge, sent["verifier"]):
            return refusal(404, "not_found")
        if (sent.get("otp", challenge["mail"].code), sent.get("grant", challenge["grant"])) != \
                (challenge["mail"].code, challenge["grant"]):
            return refusal(403, "access_denied")
        del self.challenges[sent["challengeId"]]
        return self.session(self.accounts.setdefault(challenge["email"], str(uuid.uuid4())))

    def guest(self, sent):
        return self.session(self.guests.setdefault(sent["installSecret"], str(uuid.uuid4())))

    def refresh(self, sent):
        # Asked again after a lost answer, it gives the same one.
        if sent["requestId"] not in self.renewals:
            account = self.refreshers.pop(sent["refreshToken"], None)
            if not account:
                return refusal(401, "session_required")
            self.renewals[sent["requestId"]] = self.session(account)
        return self.renewals[sent["requestId"]]

    def logout(self, sent):
        self.refreshers.pop(sent["refreshToken"], None)
        return 204, None


class Handler(http.server.BaseHTTPRequestHandler):
    protocol_version = "HTTP/1.1"
    disable_nagle_algorithm = True

    def log_message(self, *_):
        pass

    def date_time_string(self, timestamp=None):
        return self.server.now().strftime("%a, %d %b %Y %H:%M:%S GMT")

    def do_GET(self):
        service = self.server
        body = self.rfile.read(int(self.headers.get("Content-Length", 0)))
        token = self.headers.get("Authorization", "").removeprefix("Bearer ")
        request = Request(self.command, self.path, json.loads(body or b"null"), token,
                          {name.lower() for name in self.headers})
        service.log.append(request)
        if service.scripted[self.path]:
            scripted = service.scripted[self.path].pop(0)
            self.close_connection = True
            if callable(scripted):
                return scripted(self)
            self.wfile.write(scripted)
            return self.connection.shutdown(socket.SHUT_RDWR)
        status, answer = service.route(request)
        if self.path in service.lost:
            service.lost.remove(self.path)
            self.close_connection = True
            return self.connection.shutdown(socket.SHUT_RDWR)
        text = b"" if status == 204 else json.dumps(answer).encode()
        self.send_response(status)
        self.send_header("Content-Length", str(len(text)))
        self.send_header("Cache-Control", "no-store")
        self.end_headers()
        self.wfile.write(text)

    do_POST = do_GET


def proves(challenge, verifier):
    digest = hashlib.sha256(verifier.encode()).digest()
    return base64.urlsafe_b64encode(digest).decode().rstrip("=") == challenge["pkceChallenge"]


def refusal(status, code):
    return status, {"requestId": str(uuid.uuid4()), "error": {"code": code}}


if __name__ == "__main__":
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("folder", help="for its certificates")
    parser.add_argument("--port", type=int, default=0)
    options = parser.parse_args()
    with Service(options.folder, options.port) as by_hand:
        by_hand.on_mail = lambda mail: print(f"code {mail.code}, or open '{mail.link}'", flush=True)
        print(json.dumps({"access-service": by_hand.block()}), flush=True)
        threading.Event().wait()
