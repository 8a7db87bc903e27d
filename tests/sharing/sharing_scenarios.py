#!/usr/bin/python3
"""People share what they dictate, or don't, and take it back, with a service that plays along or doesn't.

    sharing_scenarios.py SHARING-CONSOLE [SCENARIO...]
"""
import json
import os
import pathlib
import sqlite3
import subprocess
import sys
import tempfile
import time
import wave

sys.path.insert(0, str(pathlib.Path(__file__).parents[1] / "support"))
from sharing_peer import SharingService

JO = "jo@example.org"
SCENARIOS = {}


class Refused(Exception):
    pass


class Program:
    def __init__(self, service):
        self.data = service.folder / "data"
        self.data.mkdir(exist_ok=True)
        self.service = service
        deployment = service.folder / "deployment.json"
        deployment.write_text(json.dumps({"access-service": service.block()}))
        # What failed is tried again after a second in place of a minute.
        self.process = subprocess.Popen((sys.argv[1], deployment, self.data), stdin=subprocess.PIPE,
                                        stdout=subprocess.PIPE, text=True, env=os.environ | {"PAUSE": "1"})

    def tell(self, *words):
        print(*words, file=self.process.stdin, flush=True)
        return self.process.stdout.readline().strip()

    def __call__(self, command, **arguments):
        """As the main page calls it."""
        answer = self.tell(command, json.dumps(arguments, ensure_ascii=False))
        if not answer.startswith("+"):
            raise Refused(json.loads(answer[1:]))
        return json.loads(answer[1:])

    def refusal(self, command, **arguments):
        try:
            return f"no refusal, but {self(command, **arguments)}"
        except Refused as refused:
            return refused.args[0]

    def sign_in(self, address=JO):
        assert self.tell("begin", address) == "+"
        assert self.tell("verify", *self.service.mails[address][:2]) == "+"

    def sign_out(self):
        seen = self("auth_sign_out_preview")["pendingRevision"]
        assert self("auth_sign_out", expectedPendingRevision=seen, discardPending=False)["kind"] == "signed_out"

    def dictate(self, text, seconds=1):
        return self.tell("dictate", seconds, text)

    def practise(self, text):
        """In the setup."""
        return self.tell("practise", text)

    def consent(self, kind, enabled=True, **more):
        """Answers how it stands then."""
        wanted = {"enabled": enabled, "version": 2, "expectedAccountScopeId": self.tell("scope"),
                  "policyId": self.service.policy if enabled else None}
        return self(f"set_{kind}_consent", **(wanted | more))

    def threads(self):
        listed = subprocess.run(("ps", "-T", "-o", "comm=", str(self.process.pid)), capture_output=True, text=True)
        return [name for name in listed.stdout.split() if name.startswith("share-")]

    def rows(self, query, *values):
        with sqlite3.connect(f"file:{self.data}/product-profile.sqlite3?mode=ro", uri=True, timeout=10) as connection:
            return connection.execute(query, values).fetchall()

    def has_recording(self, *dictations):
        kept = self("history_audio_status", ids=dictations)["recordings"]
        return len(kept) == len(dictations)

    def end(self):
        self.process.stdin.close()
        assert self.process.wait(30) == 0


def scenario(body):
    """Each has a service and a data folder of its own."""
    def run():
        with tempfile.TemporaryDirectory() as folder, SharingService(folder) as service:
            program = Program(service)
            body(service, program)
            program.end()
    SCENARIOS[body.__name__] = run


def wait_until(works, seconds=10):
    end = time.monotonic() + seconds * int(os.environ.get("QUILLVOX_SLOWNESS", "1"))
    while not works():
        assert time.monotonic() < end, "waited for too long"
        time.sleep(0.02)


def stored(service, kind, dictation):
    """What the service holds of it."""
    return json.loads((service.folder / kind / f"{dictation}.json").read_text())


def seconds_of(service, kind, dictation):
    with wave.open(str(service.folder / kind / f"{dictation}.wav")) as sound:
        assert (sound.getnchannels(), sound.getsampwidth(), sound.getframerate()) == (1, 2, 16000)
        return sound.getnframes() / 16000


# ---- Reports on one dictation ----

def report(program, dictation, revision="1", **more):
    wanted = {"correction": "", "includeAudio": False, "typedCorrection": False} | more
    return program("submit_recognition_report", id=dictation, revision=revision, **wanted)


@scenario
def a_report_and_its_end(service, program):
    before = program.dictate("see our em is down", 40)
    wait_until(lambda: program.has_recording(before))
    assert program.refusal("submit_recognition_report", id=before, revision="1", correction="",
                           includeAudio=False) == "session_required"
    program.sign_in()
    after = program.dictate("um hello")
    wait_until(lambda: program.has_recording(after))
    # What is pasted into a text later stays here.
    program("edit_history_text", id=before, revision="1", text="my password")
    shown = program("recognition_report_preview", id=before, revision="2")
    assert shown["original"] == shown["ready"] == "see our em is down" and not shown["reported"]

    sent = report(program, before, "2", correction="CRM is down", typedCorrection=True, includeAudio=True)
    held = stored(service, "reports", before)
    assert (held["rawText"], held["correction"], held["language"]) == ("see our em is down", "CRM is down", "auto")
    assert seconds_of(service, "reports", before) == 40 and held["audioChunks"] == 2
    assert sent["hasAudio"] and not sent["alreadyReported"]
    report(program, after, correction="pasted", includeAudio=True)
    assert "correction" not in stored(service, "reports", after) and seconds_of(service, "reports", after) == 1
    assert not any("password" in json.dumps(request.body) for request in service.log)
    assert report(program, before, "2") == sent | {"alreadyReported": True, "hasAudio": None}

    listed = program("list_recognition_reports")
    mine, = (one for one in listed["reports"] if one["id"] == before)
    assert not listed["offline"] and mine["displayNumber"] == sent["displayNumber"] and len(listed["reports"]) == 2
    program("delete_recognition_report", id=before, revision="0", reportId=mine["reportId"])
    assert not list((service.folder / "reports").glob(f"{before}*"))
    assert program("recognition_report_preview", id=before, revision="2")["deleted"]
    assert program.refusal("submit_recognition_report", id=before, revision="2", correction="",
                           includeAudio=False) == "feedback_deleted"
    # Its report outlives a dictation.
    program("delete_history_entry", id=after)
    program("delete_recognition_report", id=after, revision="1", reportId=None)
    assert program("list_recognition_reports")["reports"] == []


@scenario
def another_accounts_dictations_are_refused(service, program):
    program.sign_in()
    dictation = program.dictate("mine")
    report(program, dictation)
    program.sign_out()
    program.sign_in("other@example.org")
    assert program.refusal("recognition_report_preview", id=dictation, revision="1") == "not_found"
    assert program("list_recognition_reports")["reports"] == []
    assert program.rows("SELECT deleted FROM history_feedback") == [(0,)]


NOT_CACHED = "Cache-Control: no-store\r\n"


def answer(body, status="200 OK", headers=NOT_CACHED):
    return f"HTTP/1.1 {status}\r\n{headers}Content-Length: {len(body)}\r\n\r\n{body}".encode()


@scenario
def a_report_that_fails_can_be_sent_again(service, program):
    program.sign_in()
    dictation = program.dictate("once", 40)
    wait_until(lambda: program.has_recording(dictation))
    good = json.dumps({"id": dictation, "expiresAt": "2030-01-01T00:00:00Z"})
    for path, reply, why in (
            ("/v1/feedback/receipts", answer("{}"), "unavailable"),
            ("/v1/feedback/receipts", answer('{"reports":[]}'), "unavailable"),
            ("/v1/feedback/receipts", answer('{"reports":[],"next":null}', headers=""), "unavailable"),
            ("/v1/feedback/receipts", answer('{"error":"rate_limited"}', "429 Slow down"), "rate_limited"),
            ("/v1/feedback/chunks", answer('{"received":false}'), "feedback_incomplete"),
            ("/v1/feedback/chunks", b"", "unavailable"),
            ("/v1/feedback", answer(good, "503 No"), "unavailable"),
            ("/v1/feedback", answer(good)[:60], "unavailable"),
            ("/v1/feedback", answer('{"id":"1"}'), "unavailable")):
        service.scripted[path] = [reply]
        refusal = program.refusal("submit_recognition_report", id=dictation, revision="1", correction="",
                                  includeAudio=True)
        assert refusal == why, (path, reply, refusal)
        assert program.rows("SELECT * FROM history_feedback") == []
    service.lose_answer("/v1/feedback")
    assert program.refusal("submit_recognition_report", id=dictation, revision="1", correction="",
                           includeAudio=True) == "unavailable"
    assert report(program, dictation)["alreadyReported"], "nothing is there twice"
    # What this computer knows of them stands in for the service.
    service.scripted["/v1/feedback/receipts"] = [b""]
    listed = program("list_recognition_reports")
    assert listed["offline"] and [one["id"] for one in listed["reports"]] == [dictation]


# ---- All new dictations ----

SHARING = ("/v1/corpus/", "/v1/diagnostics/", "/v1/feedback")


def shared(service):
    """What went out about sharing, in order."""
    return [request for request in service.log if request.path.startswith(SHARING)]


def arrives(service, dictation, seconds=10):
    wait_until((service.folder / "dictations" / f"{dictation}.json").exists, seconds)
    return stored(service, "dictations", dictation)


@scenario
def all_new_dictations(service, program):
    program.sign_in()
    time.sleep(0.5)
    before = program.dictate("before the consent")
    wait_until(lambda: not program.threads())
    assert not shared(service), "nobody is asked without need"
    offered = program("corpus_status")
    assert offered["allowed"] and not offered["enabled"] and offered["notice"]["operator"] == "Example"
    assert program.consent("corpus")["enabled"]

    first = program.dictate("the quartemaster is here")
    sent = arrives(service, first)
    assert (sent["rawText"], sent["finalText"], sent["durationMs"]) == (*["the quartemaster is here"] * 2, 1000)
    assert (sent["language"], sent["model"], sent["mode"], sent["boundariesMs"]) == ("auto", "unknown", "soft", [])
    assert sent["recordedAt"][-5] == "." and seconds_of(service, "dictations", first) == 1
    long = program.dictate("a long one", 40)
    assert arrives(service, long)["audioChunks"] == 2 and seconds_of(service, "dictations", long) == 40
    assert stored(service, "dictations", long)["boundariesMs"]

    # One word that is typed anew follows, and nothing else that is written into a text.
    program("edit_history_text", id=first, revision="1", text="the quartermaster is here", typedCorrection=True)
    wait_until(lambda: stored(service, "dictations", first)["correction"] == "the quartermaster is here")
    program("edit_history_text", id=first, revision="2", text="my password", typedCorrection=False)
    program("edit_history_text", id=first, revision="3", text="my passwort", typedCorrection=True)
    # What was typed into a report does, too.
    report(program, long, correction="a longer one", typedCorrection=True)
    wait_until(lambda: stored(service, "dictations", long)["correction"] == "a longer one")

    gone = program.dictate("deleted at once")
    program("delete_history_entry", id=gone)
    heard = len(service.log)
    program("set_without_saving", enabled=True)
    program.dictate("without saving")
    program("set_without_saving", enabled=False)
    program.practise("only practising")
    last = program.dictate("the last one")
    arrives(service, last)
    assert [request.body["operationId"] for request in service.log[heard:] if "operationId" in (request.body or {})] == [last]
    sent = json.dumps([request.body for request in service.log])
    for text in ("before the consent", "passw", "without saving", "only practising"):
        assert text not in sent, text
    wait_until(lambda: not program.threads())
    assert program.rows("SELECT count(*) FROM corpus_operation WHERE operation_id = ?", bytes.fromhex(
        before.replace("-", ""))) == [(0,)]


@scenario
def one_report_on_the_program_for_each_dictation(service, program):
    program.sign_in()
    assert program.consent("diagnostics")["enabled"]
    program.dictate("secret words", 2)
    checks = service.folder / "checks"
    wait_until(checks.exists, 5)
    program.practise("only practising")
    program.dictate("more of them", 2)
    wait_until(lambda: len(checks.read_text().splitlines()) == 2, 5)
    for line in checks.read_text().splitlines():
        sent = json.loads(line)
        steps = {step["code"]: step.get("ms") for step in sent["checks"]}
        assert {"capture_started", "capture_sealed", "model_decode_complete", "paste_sent", "paste_confirmed"} == set(steps)
        assert set(steps.values()) <= {10, 25, 50, 100, 200, 400, 800, 1500, 3000, 5000}, steps
        assert sent["build"] and sent["version"] == 2
    assert not [request for request in service.log if request.path.startswith("/v1/corpus/")]


# ---- Taking it back ----

@scenario
def taken_back_without_a_connection(service, program):
    program.sign_in()
    for kind in ("corpus", "diagnostics"):
        program.consent(kind)
    arrives(service, program.dictate("shared"))
    wait_until(lambda: not program.threads())
    held = dict(service.consents)
    silent = {path: service.scripted[path] for path in (
        "/v1/corpus/consent", "/v1/diagnostics/v2/consent", "/v1/corpus/status", "/v1/diagnostics/v2/status",
        "/v1/corpus/submit", "/v1/diagnostics/v2/submit")}
    for answers in silent.values():
        answers.extend([b""] * 1000)
    heard = len(service.log)
    for kind in ("corpus", "diagnostics"):
        began = time.monotonic()
        now = program.consent(kind, False)
        assert (now["enabled"], now["pendingDeletion"], now["online"], now["issue"]) == (False, True, False, "unavailable")
        assert time.monotonic() - began < 1
    program.dictate("not any more")
    program.process.kill()
    program.process.wait()
    for answers in silent.values():
        answers.clear()
    refused = len(service.log)
    assert {request.path for request in service.log[heard:]} <= {"/v1/corpus/consent", "/v1/diagnostics/v2/consent"}
    program.__init__(service)
    wait_until(lambda: not service.consents)
    time.sleep(1.5)
    asked = [request for request in service.log[refused:] if request.path.startswith(SHARING)]
    assert sorted((request.path, request.body) for request in asked) == [
        (f"/v1/{name}/consent", {"enabled": False, "expectedConsentId": held[kind, service.accounts[JO]]})
        for name, kind in (("corpus", "corpus"), ("diagnostics/v2", "diagnostics"))]
    assert not list((service.folder / "dictations").iterdir()) and not program.threads()


@scenario
def taken_back_during_a_long_upload(service, program):
    program.sign_in()
    program.consent("corpus")
    service.scripted["/v1/corpus/chunks"] = [lambda handler: time.sleep(5)]
    program.dictate("a very long one", 100)
    wait_until(lambda: "/v1/corpus/chunks" in service.paths())
    began = time.monotonic()
    now = program.consent("corpus", False)
    assert time.monotonic() - began < 1 and not (now["enabled"] or now["pendingDeletion"] or now["remoteEnabled"])
    time.sleep(1.5)
    assert service.paths().count("/v1/corpus/chunks") == 1 and "/v1/corpus/submit" not in service.paths()


@scenario
def a_consent_given_elsewhere_can_be_taken_back_here(service, program):
    program.sign_in()
    account = service.accounts[JO]
    for kind in ("corpus", "diagnostics"):
        service.consents[kind, account] = "00000000-0000-4000-8000-000000000001"
        now = program(f"{kind}_status")
        assert now["remoteEnabled"] and not now["enabled"]
        now = program.consent(kind, False)
        assert not now["remoteEnabled"] and not now["pendingDeletion"]
    assert not service.consents


@scenario
def signing_out_says_once_more_what_was_taken_back(service, program):
    program.sign_in()
    program.consent("corpus")
    service.scripted["/v1/corpus/consent"] = [b""]
    program.consent("corpus", False)
    program.sign_out()
    assert not service.consents
    program.dictate("signed out")
    time.sleep(1.5)
    assert not program.threads() and "/v1/corpus/submit" not in service.paths()


# ---- What the service does ----

@scenario
def other_terms_end_a_consent(service, program):
    program.sign_in()
    for kind in ("corpus", "diagnostics"):
        program.consent(kind)
    service.policy = "1" * 64
    program.dictate("not on these terms")
    wait_until(lambda: {"/v1/corpus/status", "/v1/diagnostics/v2/status"} <= set(service.paths()))
    wait_until(lambda: not program.threads())
    assert not {"/v1/corpus/submit", "/v1/diagnostics/v2/submit"} & set(service.paths())
    for kind in ("corpus", "diagnostics"):
        assert not program(f"{kind}_status")["enabled"]
        refusal = program.refusal(f"set_{kind}_consent", enabled=True, version=2, policyId="0" * 64,
                                  expectedAccountScopeId=program.tell("scope"))
        assert refusal in ("corpus_denied", "unavailable")


@scenario
def nothing_is_lost_and_nothing_is_there_twice(service, program):
    program.sign_in()
    program.consent("corpus")
    done = json.dumps({"id": "00000000-0000-4000-8000-000000000001"})
    for path, reply in (("/v1/corpus/submit", answer("{}", "503 Later")),
                        ("/v1/corpus/submit", b""),
                        ("/v1/corpus/submit", lambda handler: time.sleep(15)),  # silence; 12 s are waited for it
                        ("/v1/corpus/submit", answer(done)[:70]),
                        ("/v1/corpus/submit", answer('{"id":null}')),
                        ("/v1/corpus/submit", answer(done, headers="")),
                        ("/v1/corpus/chunks", answer('{"received":false}')),
                        ("/v1/corpus/chunks", b""),
                        ("/v1/corpus/status", answer('{"allowed":true,"enabled":true,"consentId":null}')),
                        ("/v1/corpus/status", answer('{"allowed":true,"consentId":null,"notice":null}')),
                        ("/v1/corpus/status", answer("null"))):
        service.scripted[path] = [reply]
        first, second = (program.dictate(text, 40) for text in ("first", "second"))
        for dictation in (first, second):
            arrives(service, dictation, 40)
            assert seconds_of(service, "dictations", dictation) == 40
    service.lose_answer("/v1/corpus/submit")
    lost = program.dictate("its answer is lost")
    assert arrives(service, lost)["rawText"] == "its answer is lost"
    wait_until(lambda: program.rows("SELECT count(*) FROM corpus_operation WHERE sent = 0") == [(0,)])
    # What the service can't use isn't sent again.
    service.scripted["/v1/corpus/submit"] = [answer("{}", "422 No")]
    program.dictate("useless")
    arrives(service, program.dictate("useful"))
    time.sleep(1.5)
    sent = [request.body["rawText"] for request in service.log if request.path == "/v1/corpus/submit"]
    assert sent.count("useless") == 1
    # While it takes nothing, all waits.
    service.paused = True
    waits = program.dictate("while it pauses")
    assert program("corpus_status")["paused"] and program("corpus_status")["enabled"]
    # Once the clock was wrong by a year, and sending failed then.
    wait_until(lambda: program.rows("SELECT 1 FROM corpus_operation WHERE operation_id = ?",
                                    bytes.fromhex(waits.replace("-", ""))))
    with sqlite3.connect(program.data / "product-profile.sqlite3", timeout=10) as connection:
        connection.execute("UPDATE corpus_operation SET retry_at = unixepoch() + 365 * 86400")
    service.paused = False
    arrives(service, waits)


for name in sys.argv[2:] or SCENARIOS:
    began = time.monotonic()
    SCENARIOS[name]()
    print(f"{name}: {time.monotonic() - began:.1f} s", flush=True)
