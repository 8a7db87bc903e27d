#!/usr/bin/python3
"""Somebody signs in and out, dictates meanwhile, and has a service that plays along or doesn't.

    account_scenarios.py ACCOUNT-CONSOLE [SCENARIO...]
"""
import contextlib
import datetime
import json
import os
import pathlib
import random
import resource
import sqlite3
import subprocess
import sys
import tempfile
import threading
import time

sys.path.insert(0, str(pathlib.Path(__file__).parents[1] / "support"))
from file_server import make_certificates
from service_peer import Service

JO, FILES = "jo@example.org", "https://files.example"
SCENARIOS, LONG = {}, {}


class Program:
    def __init__(self, service, name="data"):
        self.data = service.folder / name
        self.data.mkdir(exist_ok=True)
        deployment = service.folder / "deployment.json"
        if not deployment.exists():
            deployment.write_text(json.dumps({"access-service": service.block()}))
        self.service = service
        self.process = subprocess.Popen((sys.argv[1], deployment, self.data), stdin=subprocess.PIPE,
                                        stdout=subprocess.PIPE, text=True)

    def __call__(self, *words):
        print(*words, file=self.process.stdin, flush=True)
        return self.process.stdout.readline().strip()

    def view(self):
        return json.loads(self("view"))

    def sign_in(self, address=JO):
        answer = self("begin", address)
        return self("verify", *self.service.mails[address][:2]) if answer == "ok" else answer

    def sealed_record(self):
        """As the disk holds it."""
        with sqlite3.connect(f"file:{self.data}/product-profile.sqlite3?mode=ro", uri=True, timeout=10) as connection:
            return connection.execute("SELECT sealed_record FROM auth_install").fetchall()

    def end(self):
        self.process.stdin.close()
        assert self.process.wait(30) == 0


def scenario(takes_long=False, **options):
    """Each has a service and a data folder of its own. Those that take long run only by their name."""
    def add(body):
        def run():
            with tempfile.TemporaryDirectory() as folder, Service(folder, **options) as service:
                program = Program(service)
                body(service, program)
                program.end()
        (LONG if takes_long else SCENARIOS)[body.__name__] = run
    return add


def wait_until(works, seconds=10):
    end = time.monotonic() + seconds * int(os.environ.get("QUILLVOX_SLOWNESS", "1"))
    while not works():
        assert time.monotonic() < end, "waited for too long"
        time.sleep(0.02)


@scenario()
def by_code_and_out_again(service, program):
    local, scope, draft = program("who").split()
    time.sleep(0.2)
    assert program.view()["mode"] == "signed_out" and not service.log, "nobody is asked without need"
    assert program("begin", f"  {JO} ") == "ok"
    challenge, code, _ = service.mails[JO]
    view = program.view()
    assert view["auth"]["challengeId"] == challenge and view["emailHint"] == "j…@e…"
    wrong = f"{(int(code) + 1) % 10**6:06}"
    assert [program("verify", challenge, text) for text in (code[:5], wrong, code, code)] == \
        ["malformed", "access_denied", "ok", "challenge_expired"]
    signed_in = program("who").split()
    assert signed_in[0] == service.accounts[JO] and signed_in[1] != scope and signed_in[2] == draft
    wait_until(lambda: program.view()["mode"] == "signed_in")
    assert program.view()["completedChallengeId"] == challenge
    assert program("begin", JO) == "coordination_required"
    program.end()

    program.__init__(service)
    assert program("who").split() == signed_in
    wait_until(lambda: program.view()["mode"] == "signed_in")
    assert program("speak") == "ok"
    assert json.loads(program("out"))["kind"] == "busy"
    assert program("stop") == "ok"
    assert program("out") == '{"kind":"signed_out"}' and program("out") == "session_required"
    assert program("who").split()[0] == local and program("who").split()[1] not in (scope, signed_in[1])
    wait_until(lambda: service.paths()[-1] == "/v1/auth/logout")
    assert program("get", "/v1/access") == "session_required"
    assert program.sign_in() == "ok"


@scenario()
def by_link(service, program):
    assert program("link", "local.quillvox.desktop://auth/complete?grant=a") == "no link"
    program("begin", JO)
    for _ in range(2):
        assert program("link", service.mails[JO].link) == "ok"
    wait_until(lambda: program.view()["mode"] == "signed_in")
    assert service.paths().count("/v1/auth/exchange") == 1 and program.view()["reason"] is None
    program("out")
    program("link", service.mails[JO].link)
    wait_until(lambda: program.view()["reason"] == "link_failed")
    # Nobody has heard that the e-mail went out, but it did.
    service.lose_answer("/v1/auth/challenges")
    assert program("begin", JO) == "unavailable" and program.view()["reason"] is None
    program("link", service.mails[JO].link)
    wait_until(lambda: program.view()["mode"] == "signed_in")


@scenario()
def a_code_can_be_sent_again_or_called_off(service, program):
    program("begin", JO)
    first = service.mails[JO]
    assert program("resend", first.challenge) == "ok" and program("verify", *first[:2]) == "ok"
    program("out")
    program("begin", JO)
    second = service.mails[JO]
    program("begin", "other@example.org")
    assert program("resend", second.challenge) == "superseded"
    third = service.mails["other@example.org"]
    assert [program("cancel", third.challenge) for _ in range(2)] == ["ok", "superseded"]
    assert program("verify", *third[:2]) == "challenge_expired"
    wait_until(lambda: service.paths()[-1].endswith("/cancel"))
    service.challenges.clear()
    program("begin", JO)
    service.challenges.clear()
    assert program("resend", service.mails[JO].challenge) == "challenge_expired"
    assert program.view()["auth"] == {"stage": "idle"}


@scenario(code_life=2)
def a_code_expires_by_itself(service, program):
    program("begin", JO)
    assert program.view()["auth"]["stage"] == "code_sent"
    wait_until(lambda: program.view()["auth"]["stage"] == "idle", 5)


@scenario()
def what_the_service_forbids(service, program):
    def limited(seconds):
        return f"HTTP/1.1 429 Slow down\r\nRetry-After: {seconds}\r\nContent-Length: 0\r\n\r\n".encode()
    service.scripted["/v1/auth/challenges"] = [limited(90)]
    assert program("begin", JO) == "rate_limited 90"
    service.scripted["/v1/access"] = [limited(2)]
    assert program.sign_in() == "ok"
    wait_until(lambda: "/v1/access" in service.paths())
    program.end()
    program.__init__(service)
    time.sleep(0.3)
    assert service.paths().count("/v1/access") == 1, "a new start asks no earlier"
    wait_until(lambda: program.view()["mode"] == "signed_in")


@scenario()
def sessions_are_renewed(service, program):
    def renewals():
        return [sent.body["requestId"] for sent in service.log if sent.path == "/v1/auth/refresh"]
    program.sign_in()
    wait_until(lambda: program.view()["mode"] == "signed_in")
    service.expire_tokens()
    assert program("get", "/v1/access", 20) == " ".join(["200"] * 20) and len(renewals()) == 1
    service.expire_tokens()
    service.lose_answer("/v1/auth/refresh")
    assert program("get", "/v1/access") == "unavailable"
    program.end()
    program.__init__(service)
    wait_until(lambda: program.view()["mode"] == "signed_in")
    assert renewals()[1] == renewals()[2] != renewals()[0]
    # The service ends the session: only the same account can come back.
    service.end_sessions()
    assert program("get", "/v1/access") == "session_required"
    assert program.view()["reason"] == "requires_login"
    assert program.sign_in("other@example.org") == "coordination_required"
    assert program.sign_in() == "ok" and program("get", "/v1/access") == "200"


@scenario()
def downloads_need_no_account(service, program):
    before = program("who")
    assert program("fetch", "/v1/access") == program("fetch", "/v1/access") == "200"
    assert service.paths() == ["/v1/auth/guest", "/v1/access", "/v1/access"] and program("who") == before
    service.expire_tokens()
    assert program("fetch", "/v1/access") == "200"
    service.expire_tokens()
    assert program.sign_in() == "ok" and program("fetch", "/v1/access") == "200"
    program("out")
    assert program("fetch", "/v1/access") == "200" and len(service.guests) == 1
    # The guest's account becomes Jo's: there is no guest any more.
    service.accounts[JO] = next(iter(service.guests.values()))
    assert program.sign_in() == "ok"
    program("out")
    assert program("fetch", "/v1/access") == "session_required" and program("ticket", FILES) == "sign in"


@scenario()
def a_ticket_is_for_one_file(service, program):
    path, later = "/v1/packs/speech/tickets", service.time(60)

    def answer(status, text, *headers):
        return "\r\n".join([f"HTTP/1.1 {status}", f"Content-Length: {len(text)}", *headers, "", text]).encode()

    def given(url=f"{FILES}/a?b", blob="model", expires=later, **more):
        return {"blobId": blob, "url": url, "expiresAt": expires} | more

    def ticket(*answers):
        service.scripted[path] = [each if isinstance(each, bytes) else answer("200 OK", json.dumps({"tickets": each}))
                                  for each in answers]
        told = program("ticket", FILES)
        assert not service.scripted[path], answers
        return told
    assert ticket([given()]) == f"{FILES}/a?b"
    asked = service.log[-1]
    assert asked.body == {"blobIds": ["model"], "revision": "7"} and asked.token in service.tokens
    assert ticket([given(f"{FILES}:443/a")]) == f"{FILES}:443/a"
    for wrong in ([], [given()] * 2, [given("https://elsewhere.example/a")], [given("https://jo@files.example/a")],
                  [given(f"{FILES}/a#b")], [given("http://files.example/a")], [given(more="")]):
        assert ticket(wrong) == "content", wrong
    for wrong in ([given(blob="other")], [given(expires=service.time(-1))], [given(expires=later[:-1] + "+00:00")],
                  answer("404 Not found", "")):
        assert ticket(wrong) == "server", wrong
    slow_down = answer("429 Slow down", "", "Retry-After: 1")
    assert ticket(slow_down, [given()]) == f"{FILES}/a?b"
    assert ticket(slow_down, slow_down) == ticket(answer("429 Slow down", "", "Retry-After: 61")) == "server"


@scenario()
def unfinished_dictations_stay_with_who_made_them(service, program):
    program("begin", JO)
    assert program("crash") == "1"
    assert program("begin", JO) == program("verify", *service.mails[JO][:2]) == "coordination_required"
    assert "/v1/auth/exchange" not in service.paths()

    program = Program(service, "other data")
    program.sign_in()
    program("crash")
    assert program("out") == '{"kind":"needs_decision"}'
    assert program("out", "delete") == '{"kind":"signed_out"}' and program.sign_in() == "ok"
    assert program("crash") == "1"
    program.end()


@scenario(clock_ahead=datetime.timedelta(days=1))
def a_day_behind(service, program):
    assert program.sign_in() == "ok" and program("get", "/v1/access") == "200"


@scenario(clock_ahead=datetime.timedelta(days=-1))
def a_day_ahead(service, program):
    assert program.sign_in() == "ok" and program("get", "/v1/access") == "200"


@scenario()
def answers_that_are_none(service, program):
    program("begin", JO)
    right, before = service.mails[JO][:2], program.sealed_record()
    for answer in (b"", b"nonsense\r\n\r\n", b"HTTP/1.1 200 OK\r\nContent-Length: 500\r\n\r\nhalf",
                   b"HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\n{}", b"HTTP/1.1 200 OK\r\n\r\n" + b"y" * 10**6,
                   b"HTTP/1.1 302 Found\r\nLocation: /v1/auth/guest\r\nContent-Length: 0\r\n\r\n",
                   b"HTTP/1.1 200 OK\r\n" + b"X-A: aaaaaaaaaaaaaaaaaaaaaaaaaaa\r\n" * 10**5,
                   b"HTTP/1.1 100 Continue\r\n\r\n" * 10**5, lambda handler: time.sleep(13)):
        service.scripted["/v1/auth/exchange"] = [answer]
        assert program("verify", *right) in ("unavailable", "malformed"), answer
        assert program.sealed_record() == before, answer
    assert program("verify", *right) == "ok"
    # Another account comes with the new tokens.
    service.expire_tokens()
    for token in service.refreshers:
        service.refreshers[token] = "00000000-0000-4000-8000-000000000001"
    assert program("get", "/v1/access") == "access_denied"


@scenario()
def another_authority(service, program):
    with tempfile.TemporaryDirectory() as other:
        make_certificates(other)
        trusted = (service.folder / "deployment.json").read_text()
        service.folder, own = pathlib.Path(other), service.folder
        (own / "deployment.json").write_text(json.dumps({"access-service": service.block()}))
        service.folder = own
        stranger = Program(service, "other data")
        assert stranger("begin", JO) == "unavailable" and not service.log
        stranger.end()
        (own / "deployment.json").write_text(trusted)


@scenario()
def a_full_disk(service, program):
    def limit(size):
        resource.prlimit(program.process.pid, resource.RLIMIT_FSIZE, (size, resource.RLIM_INFINITY))
    program("begin", JO)
    before = program("who")
    limit(0)
    assert program("verify", *service.mails[JO][:2]) == program("begin", JO) == "storage"
    assert program("who") == before
    limit(resource.RLIM_INFINITY)
    assert program.sign_in() == "ok"
    before = program("who")
    limit(0)
    assert program("out") == "storage" and program("who") == before and program("get", "/v1/access") == "200"
    limit(resource.RLIM_INFINITY)
    program("dictate", 1)
    assert program("dictate", 0).split()[0] == "1" and program("out") == '{"kind":"signed_out"}'


def change_account(program, times):
    """While somebody dictates."""
    program("dictate", times)
    for _ in range(times):
        assert program.sign_in() == "ok"
        # It takes a moment without a dictation.
        wait_until(lambda: program("out") == '{"kind":"signed_out"}')
    assert program("dictate", 0).split()[0] == str(times)


@scenario()
def no_dictation_is_lost(service, program):
    change_account(program, 20)


@scenario(takes_long=True)
def none_of_a_hundred_is_lost(service, program):
    change_account(program, 100)


@scenario()
def a_silent_service_holds_up_no_key(service, program):
    program("begin", JO)
    service.scripted["/v1/auth/exchange"] = [lambda handler: time.sleep(13)]
    program("dictate", 10)
    assert program("verify", *service.mails[JO][:2]) == "unavailable"
    texts, slowest = map(int, program("dictate", 0).split())
    assert texts == 10 and slowest < 1000, (texts, slowest)


@scenario()
def no_secret_lies_about(service, program):
    program("begin", JO)
    program.sign_in()
    service.expire_tokens()
    program("get", "/v1/access")
    program("out")
    program("fetch", "/v1/access")
    program.sign_in()
    assert service.secrets_in(program.data) == []


@scenario(takes_long=True)
def killed_while_signing_in_and_out(service, program):
    chance = random.Random(1)
    changes = 0
    for _ in range(150):
        assert program("who")
        program("dictate", 1)
        assert program("dictate", 0).split()[0] == "1"
        killer = threading.Timer(chance.random() * 0.3, program.process.kill)
        killer.start()
        with contextlib.suppress(BrokenPipeError):
            while program.process.poll() is None:
                program("out", "delete")
                changes += program.sign_in() == "ok"
        killer.join()
        program.process.wait()
        program.__init__(service)
    assert changes > 20, changes  # a busy machine manages few before it dies


for name in sys.argv[2:] or SCENARIOS:
    began = time.monotonic()
    (SCENARIOS | LONG)[name]()
    print(f"{name}: {time.monotonic() - began:.1f} s", flush=True)
