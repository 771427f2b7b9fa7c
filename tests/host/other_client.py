"""An independent client, which knows only the public rules of the hubs' protocol and the game's messages.

    other_client.py http://127.0.0.1:8400/hub

Signs in as a new guest, asks the lobby for its time and prints the answer."""
import base64
import hashlib
import json
import os
import socket
import sys
import urllib.parse
import urllib.request


class Connection:
    def __init__(self, url, *hubs, protocol="1.5"):
        self.url = url
        self.calls = 0
        self.values = {"clientProtocol": protocol, "connectionData": json.dumps([{"name": hub.lower()} for hub in hubs])}
        offer = self.get("negotiate")
        assert offer["ProtocolVersion"] == protocol, offer
        assert offer["TryWebSockets"] and offer["KeepAliveTimeout"] > 0 and offer["ConnectionId"], offer
        self.values |= {"transport": "webSockets", "connectionToken": offer["ConnectionToken"]}
        self.open(offer["Url"])
        first = self.read()
        assert first["S"] == 1 and first["C"] and first["M"] == [], first
        assert self.get("start") == {"Response": "started"}

    def query(self):
        return urllib.parse.urlencode(self.values)

    def get(self, step):
        with urllib.request.urlopen(f"{self.url}/{step}?{self.query()}&_=1700000000000") as answer:
            return json.load(answer)

    def open(self, path):
        address = urllib.parse.urlsplit(self.url)
        self.stream = socket.create_connection((address.hostname, address.port), timeout=20).makefile("rwb")
        key = base64.b64encode(os.urandom(16)).decode()
        self.stream.write((f"GET {path}/connect?{self.query()}&tid=7 HTTP/1.1\r\nHost: {address.netloc}\r\n"
                           "Upgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Version: 13\r\n"
                           f"Sec-WebSocket-Key: {key}\r\n\r\n").encode())
        self.stream.flush()
        head = b""
        while not head.endswith(b"\r\n\r\n"):
            head += self.stream.read(1)
        proof = hashlib.sha1((key + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11").encode()).digest()
        assert head.startswith(b"HTTP/1.1 101") and base64.b64encode(proof) in head, head

    def read(self):
        text = b""
        while True:
            kind, length = self.stream.read(2)
            if length > 125:
                length = int.from_bytes(self.stream.read(2 if length == 126 else 8), "big")
            part = self.stream.read(length)
            if kind & 15 == 9:
                self.write(part, 10)
                continue
            assert kind & 15 < 2, f"a frame of kind {kind & 15}: {part}"
            text += part
            if kind & 128:
                return json.loads(text)

    def write(self, text, kind=1):
        mask = os.urandom(4)
        size = bytes([128 | len(text)]) if len(text) < 126 else b"\xfe" + len(text).to_bytes(2, "big")
        self.stream.write(bytes([128 | kind]) + size + mask + bytes(c ^ mask[i % 4] for i, c in enumerate(text)))
        self.stream.flush()

    def call(self, hub, method, *arguments):
        number, self.calls = self.calls, self.calls + 1
        self.write(json.dumps({"H": hub, "M": method, "A": arguments, "I": number}).encode())
        while True:
            message = self.read()
            if "I" in message:
                assert str(message["I"]) == str(number), message
                return message.get("R")


def ask(connection, hub, name, **fields):
    return json.loads(connection.call(hub, "FUNC_ANS_" + name, json.dumps(fields)))


url = sys.argv[1]
for protocol in "1.4", "1.5", "2.1":
    stranger = Connection(url, "LobbyHub", protocol=protocol)
    assert json.loads(stranger.call("LobbyHub", "FUNC_ANS_SERVER_TIME"))["RS"] != 0, "a client that hasn't signed in was told the time"

device = {"UKey": "", "Platform": 1, "UDID": "an independent device"}
one = Connection(url, "AuthHub", "LobbyHub")  # a single connection can serve several hubs
ask(one, "AuthHub", "CREATE_GUEST", **device)
guest = ask(one, "AuthHub", "GUEST_LOGIN", **device)
me = {"UKey": guest["UKey"]}
entry = ask(one, "AuthHub", "XJ_AUTH_ENTER", **me)
ask(one, "AuthHub", "XJ_SET_NICKNAME", NN="Otherwise", **me)
lobby = ask(one, "LobbyHub", "XJ_LOBBY_ENTER", XjToken=guest["Token"], HashKey=entry["HashKey"], **me)
assert lobby["RS"] == 0 and lobby["NN"] == "Otherwise", lobby
print(json.dumps(ask(one, "LobbyHub", "SERVER_TIME", **me)))
