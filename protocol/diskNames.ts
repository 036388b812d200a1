/**
 * On Linux a file's name is bytes, and those need not be text: old archives hold names in other encodings. Each byte that
 * belongs to no letter stands in our strings as a lone surrogate, which no text has, so that every path leads back to its
 * file. Screens draw it as "�".
 */
export function nameFromBytes(bytes: Uint8Array): string {
  try {
    return STRICT.decode(bytes);
  } catch {
    return latin(bytes).replace(NOT_ASCII, (run) =>
      run.length === 1 ? String.fromCharCode(LONE + run.charCodeAt(0)) : STRICT.decode(latinBytes(run)),
    );
  }
}

export function bytesOfName(name: string): Uint8Array<ArrayBuffer> {
  const encoder = new TextEncoder();
  const parts = name
    .split(LONE_BYTES)
    .map((part, at) => (at % 2 ? Uint8Array.of(part.charCodeAt(0) - LONE) : encoder.encode(part)));
  const all = new Uint8Array(parts.reduce((sum, { length }) => sum + length, 0));
  let at = 0;
  for (const part of parts) {
    all.set(part, at);
    at += part.length;
  }
  return all;
}

/** Encodes a name like `encodeURIComponent`, which fails for such ones. */
export const encodeName = (name: string): string =>
  name
    .split(LONE_BYTES)
    .map((part, at) =>
      at % 2 ? `%${(part.charCodeAt(0) - LONE).toString(16)}` : encodeURIComponent(part.toWellFormed()),
    )
    .join("");

/** Decodes a name. Fails for what isn't encoded at all, as `decodeURIComponent` does. */
export function decodeName(encoded: string): string {
  if (/%(?![\da-f]{2})/i.test(encoded)) throw new URIError("This is no encoded name.");
  return encoded.replace(/(?:%[\da-f]{2})+/gi, (run) =>
    nameFromBytes(Uint8Array.from(run.slice(1).split("%"), (digits) => parseInt(digits, 16))),
  );
}

const STRICT = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true });
const LONE = 0xdc00;
/** Finds bytes that belong to no letter. With its "u" it passes over the second halves of whole letters. */
const LONE_BYTES = /([\udc80-\udcff])/u;
/** Letters of two to four bytes, and single bytes that begin none. */
const NOT_ASCII =
  /[\xc2-\xdf][\x80-\xbf]|\xe0[\xa0-\xbf][\x80-\xbf]|[\xe1-\xec\xee\xef][\x80-\xbf]{2}|\xed[\x80-\x9f][\x80-\xbf]|\xf0[\x90-\xbf][\x80-\xbf]{2}|[\xf1-\xf3][\x80-\xbf]{3}|\xf4[\x80-\x8f][\x80-\xbf]{2}|[\x80-\xff]/g;

const latin = (bytes: Uint8Array) => {
  let text = "";
  for (let at = 0; at < bytes.length; at += 8_192)
    text += String.fromCharCode(...bytes.subarray(at, at + 8_192));
  return text;
};
const latinBytes = (text: string) => Uint8Array.from(text, (letter) => letter.charCodeAt(0));
