#!/usr/bin/python3
"""Each folder of src calls just those that its CMakeLists.txt names under USES.

The build itself sees to it that those lie below it.
"""
import pathlib
import re

SRC = pathlib.Path(__file__).parents[2] / "src"
# What it takes to reach another computer. The editor asks its own child process, on the loopback address.
OUTWARDS = re.compile(r"curl/curl\.h|AF_INET|getaddrinfo|g_socket_client|soup_session")
MAY_REACH_OUT = {"network", "editor"}

faults, uses_of = [], {}
folder_of = {"updater": "update"}  # where a library lies, if not in the folder of its name
for build in SRC.glob("*/**/CMakeLists.txt"):
    folder = build.parent
    targets = {name: set(re.findall(r"[a-z_]+", uses)) for name, uses in re.findall(
        r"quillvox_(?:library|program|link)\((?:qv-)?([\w-]+)[^)]*?(?:USES([a-z_\s]+)[^)]*)?\)", build.read_text())}
    uses_of |= targets
    named = {folder_of.get(name, name) for name in set().union(*targets.values()) - targets.keys()}
    code = {file: file.read_text() for file in folder.iterdir() if file.suffix in (".h", ".cpp")}
    called = {pathlib.Path(header).parent.name for text in code.values()
              for header in re.findall(r'^#include "(.+)"', text, re.M)} - {folder.name}
    faults += [f"{build}: USES lacks {name}" for name in called - named]
    faults += [f"{build}: USES names {name}, which nothing here includes" for name in named - called]
    if folder.name not in MAY_REACH_OUT:
        faults += [f"{file}: only system/network speaks to other computers" for file, text in code.items()
                   if OUTWARDS.search(text)]

# The small executable starts often, and libcurl brings thirty libraries along.
linked, more = set(), {"quillvox"}
while more:
    linked |= more
    more = set().union(*(uses_of[name] for name in more)) - linked
if "network" in linked:
    faults.append("quillvox links libcurl: only what quillvox-desktop.so alone links may use system/network")

assert len(uses_of) > 30, "the folders weren't found"
assert not faults, "\n".join(sorted(faults))
