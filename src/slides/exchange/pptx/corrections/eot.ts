/**
 * Fonts in presentations are wrapped: a head that tells what they are, then the font as it is. Only TrueType fonts can be
 * wrapped so.
 */

const VERSION = 0x00020001;
const MAGIC = 0x504c;
const MAGIC_AT = 34;
const FIXED_BYTES = 82;
const TRUE_TYPE = [0x00010000, 0x74727565];

/** The names in the file's own table: family, style, version and full name. */
const NAMES = [1, 2, 5, 4];
const WINDOWS = 3;
const ENGLISH = 0x0409;

/** Wraps a font for office files. One that is wrapped already comes back as it is; nothing for other kinds of fonts. */
export function toEmbeddedOpenType(font: Uint8Array): Uint8Array | undefined {
  const view = new DataView(font.buffer, font.byteOffset, font.byteLength);
  if (font.length < FIXED_BYTES) return undefined;
  if (view.getUint16(MAGIC_AT, true) === MAGIC && view.getUint32(0, true) === font.length) return font;
  if (!TRUE_TYPE.includes(view.getUint32(0))) return undefined;
  const tables = readTables(view);
  const [about, head] = [tables.get("OS/2"), tables.get("head")];
  if (about === undefined || head === undefined) return undefined;

  const names = NAMES.map((id) => readName(font, view, tables.get("name"), id));
  // each name has its length before it and two bytes of nothing behind it, and so has the address of its site, which is none
  const length = FIXED_BYTES + names.reduce((sum, name) => sum + 2 + name.length + 2, 0) + 2 + font.length;
  const wrapped = new Uint8Array(length);
  const out = new DataView(wrapped.buffer);
  out.setUint32(0, length, true);
  out.setUint32(4, font.length, true);
  out.setUint32(8, VERSION, true);
  wrapped.set(font.subarray(about + 32, about + 42), 16);
  out.setUint8(26, 1);
  out.setUint8(27, view.getUint16(about + 62) & 1);
  out.setUint32(28, view.getUint16(about + 4), true);
  out.setUint16(32, view.getUint16(about + 8), true);
  out.setUint16(MAGIC_AT, MAGIC, true);
  for (let at = 0; at < 4; at++) out.setUint32(36 + 4 * at, view.getUint32(about + 42 + 4 * at), true);
  const isOldest = view.getUint16(about) === 0;
  for (const at of isOldest ? [] : [0, 4]) out.setUint32(52 + at, view.getUint32(about + 78 + at), true);
  out.setUint32(60, view.getUint32(head + 8), true);
  let at = FIXED_BYTES;
  for (const name of names) {
    out.setUint16(at, name.length, true);
    wrapped.set(name, at + 2);
    at += name.length + 4;
  }
  wrapped.set(font, at + 2);
  return wrapped;
}

function readTables(view: DataView): Map<string, number> {
  const count = view.getUint16(4);
  return new Map(
    Array.from({ length: count }, (_, at) => {
      const entry = 12 + 16 * at;
      const letters = [0, 1, 2, 3].map((letter) => String.fromCharCode(view.getUint8(entry + letter)));
      return [letters.join(""), view.getUint32(entry + 8)] as const;
    }),
  );
}

/** Reads a name of a font as its file for the web has it: two bytes a letter, the smaller one first. */
function readName(font: Uint8Array, view: DataView, table: number | undefined, id: number): Uint8Array {
  if (table === undefined) return new Uint8Array();
  const texts = table + view.getUint16(table + 4);
  for (let at = 0; at < view.getUint16(table + 2); at++) {
    const entry = table + 6 + 12 * at;
    const isMeant =
      view.getUint16(entry) === WINDOWS &&
      view.getUint16(entry + 4) === ENGLISH &&
      view.getUint16(entry + 6) === id;
    if (!isMeant) continue;
    const from = texts + view.getUint16(entry + 10);
    const text = font.slice(from, from + view.getUint16(entry + 8));
    for (let letter = 0; letter + 1 < text.length; letter += 2)
      [text[letter], text[letter + 1]] = [text[letter + 1]!, text[letter]!];
    return text;
  }
  return new Uint8Array();
}
