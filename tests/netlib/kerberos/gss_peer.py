"""The other end of a GSS-API context, by python3-gssapi. It does what the lines from a port say, and answers each."""
import socket
import sys

import gssapi
from gssapi.raw import RequirementFlag

context = None


def init(service, token=""):
    global context
    if not token:
        flags = [RequirementFlag.mutual_authentication, RequirementFlag.out_of_sequence_detection,
                 RequirementFlag.replay_detection, RequirementFlag.integrity, RequirementFlag.confidentiality]
        name = gssapi.Name(service, gssapi.NameType.kerberos_principal)
        context = gssapi.SecurityContext(name=name, flags=flags, mech=gssapi.MechType.kerberos, usage="initiate")
    return context.step(bytes.fromhex(token) if token else None)


def accept(token):
    global context
    context = gssapi.SecurityContext(creds=gssapi.Credentials(usage="accept"), usage="accept")
    return context.step(bytes.fromhex(token))


def who():
    return str(context.initiator_name).encode()


def wrap(message):
    return context.wrap(bytes.fromhex(message), True).message


def unwrap(token):
    return context.unwrap(bytes.fromhex(token)).message


def sign(message):
    return context.get_signature(bytes.fromhex(message))


def verify(message, mic):
    context.verify_signature(bytes.fromhex(message), bytes.fromhex(mic))
    return b"right"


with socket.create_connection(("127.0.0.1", int(sys.argv[1]))) as connection, connection.makefile("rw") as lines:
    for line in lines:
        command, *arguments = line.split()
        try:
            answer = globals()[command](*arguments)
            print((answer or b"").hex(), file=lines, flush=True)
        except gssapi.exceptions.GSSError as error:
            print("error", str(error).replace("\n", " "), file=lines, flush=True)
