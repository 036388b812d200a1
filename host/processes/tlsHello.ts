import type { Socket } from "node:net";

/** Which host a client asks for when it begins to speak TLS. What it said stays to be read. */
export async function readHostInHello(client: Socket): Promise<string | undefined> {
  let hello = Buffer.alloc(0);
  for await (const chunk of client.iterator({ destroyOnReturn: false })) {
    hello = Buffer.concat([hello, chunk]);
    if (isWhole(hello)) break;
  }
  client.unshift(hello);
  try {
    return hostIn(hello);
  } catch {
    // shorter than it says
    return undefined;
  }
}

const HANDSHAKE = 22;
const SERVER_NAME = 0;
/** The length of what stands in front of the first record. */
const HEADER = 5;

const isWhole = (hello: Buffer): boolean =>
  (hello.length > 0 && hello[0] !== HANDSHAKE) ||
  (hello.length >= HEADER && hello.length >= HEADER + hello.readUInt16BE(3));

function hostIn(hello: Buffer): string | undefined {
  if (hello[0] !== HANDSHAKE) return undefined;
  // record, kind and length of the message, version, random
  let at = HEADER + 4 + 2 + 32;
  at += 1 + hello.readUInt8(at); // session
  at += 2 + hello.readUInt16BE(at); // ciphers
  at += 1 + hello.readUInt8(at); // compressions
  const end = at + 2 + hello.readUInt16BE(at);
  at += 2;
  while (at < end) {
    const [kind, length] = [hello.readUInt16BE(at), hello.readUInt16BE(at + 2)];
    // one name in a list of names, each with its kind
    if (kind === SERVER_NAME) return hello.toString("latin1", at + 9, at + 4 + length).toLowerCase();
    at += 4 + length;
  }
  return undefined;
}
