"""All that there is to reach from the private Tor network, whose exits connect from 127.0.0.99.

DNS       every name is 198.51.100.7 for the exits (which ask 127.0.0.2) and 198.51.100.8 for anybody else
HTTP(S)   answers as the exit check does
port 7    echoes, by UDP and TCP
port 853  echoes too, on the host: a router may answer there when it is asked for names over TLS
"""
import json
import socket
import ssl
import threading
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer
from socketserver import StreamRequestHandler, ThreadingTCPServer


def answer_datagrams(address, reply):
    listener = socket.socket(type=socket.SOCK_DGRAM)
    listener.bind(address)
    while True:
        question, peer = listener.recvfrom(2048)
        listener.sendto(reply(question), peer)


def resolve_to(address):
    def reply(question):
        end = question.index(0, 12) + 5
        is_a = question[end - 4:end - 2] == b"\0\1"
        record = b"\xc0\x0c\0\1\0\1\0\0\0\0\0\4" + socket.inet_aton(address) if is_a else b""
        return question[:2] + b"\x81\x80\0\1\0" + bytes([is_a]) + b"\0\0\0\0" + question[12:end] + record
    return reply


class ExitCheck(BaseHTTPRequestHandler):
    def do_GET(self):
        peer = self.client_address[0].removeprefix("::ffff:")
        body = json.dumps({"IsTor": peer == "127.0.0.99", "IP": peer}, separators=",:").encode()
        self.send_response(200)
        self.send_header("Content-Length", len(body))
        self.end_headers()
        self.wfile.write(body)


class Echo(StreamRequestHandler):
    def handle(self):
        for line in self.rfile:
            self.wfile.write(line)


class Web(ThreadingHTTPServer):
    address_family = socket.AF_INET6
    server_bind = ThreadingTCPServer.server_bind  # without looking up its own name


secure = Web(("::", 443), ExitCheck)
tls = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
tls.load_cert_chain("certificate.pem", "key.pem")
secure.socket = tls.wrap_socket(secure.socket, server_side=True, do_handshake_on_connect=False)
for server in secure, Web(("::", 80), ExitCheck), ThreadingTCPServer(("", 7), Echo), ThreadingTCPServer(("127.0.0.1", 853), Echo):
    threading.Thread(target=server.serve_forever, daemon=True).start()
for address, answer in ("127.0.0.1", "198.51.100.8"), ("127.0.0.2", "198.51.100.7"):
    threading.Thread(target=answer_datagrams, args=((address, 53), resolve_to(answer)), daemon=True).start()
answer_datagrams(("198.51.100.7", 7), bytes)
