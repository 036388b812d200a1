/** The highest number of an id within one millisecond: they are counted in 12 bits. */
const MAX_COUNT = 0xfff;

let last = 0;
let count = 0;

/**
 * A new id (UUID, version 7). Ids rise in the order in which one program makes them, so that they can stand for it and
 * large tables grow at their end. Whoever makes a thing makes its id: a second try then doubles nothing.
 */
export function newId(now = Date.now()): string {
  count = now > last ? 0 : count + 1;
  last = Math.max(now, last);
  if (count > MAX_COUNT) [last, count] = [last + 1, 0];

  const bytes = randomBytes();
  const view = new DataView(bytes.buffer);
  view.setUint16(0, Math.floor(last / 2 ** 32));
  view.setUint32(2, last % 2 ** 32);
  view.setUint16(6, 0x7000 + count);
  view.setUint8(8, (view.getUint8(8) & 0x3f) | 0x80);
  let id = "";
  for (let at = 0; at < bytes.length; at++) {
    if (at === 4 || at === 6 || at === 8 || at === 10) id += "-";
    id += HEX[bytes[at]!];
  }
  return id;
}

const HEX = Array.from({ length: 256 }, (_, byte) => byte.toString(16).padStart(2, "0"));

/** Many at once: asking for them takes longer than all the rest, which counts for hundred thousand records. */
const pool = new Uint8Array(16 * 256);
let used = pool.length;

function randomBytes(): Uint8Array<ArrayBuffer> {
  if (used === pool.length) {
    crypto.getRandomValues(pool);
    used = 0;
  }
  used += 16;
  return pool.slice(used - 16, used);
}
