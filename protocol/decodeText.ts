import { guessEncoding } from "./guessEncoding.ts";

interface ReadText {
  text: string;
  /** The text's encoding, as `TextDecoder` names it. */
  label: string;
  /** The encoding as `iconv` names it; only of what isn't UTF-8. */
  encoding?: string;
}

/**
 * The words of a text file, also of one that older programs wrote; nothing for what is no text. Of the beginning of a
 * file (`isCut`) a letter that was cut in two is left out. The person's language helps with short ones.
 */
export function decodeText(bytes: Uint8Array, isCut = false, language?: string): ReadText | null {
  const read = (label: string): ReadText => ({
    text: new TextDecoder(label).decode(bytes, { stream: isCut }),
    label,
    encoding: ICONV[label] ?? label.toUpperCase(),
  });
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return read("utf-16le");
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return read("utf-16be");
  // text has no zeros, apart from kinds that hardly any source uses
  if (bytes.subarray(0, 8_000).includes(0) || isPdf(bytes)) return null;
  try {
    const text = new TextDecoder("utf-8", { fatal: true }).decode(bytes, { stream: isCut });
    return { text, label: "utf-8" };
  } catch {
    // packed data without a zero in it
    if (bytes.subarray(0, 8_000).some((byte) => byte < 0x20 && !BLANKS.includes(byte))) return null;
    return read(guessEncoding(bytes, language));
  }
}

const ICONV: Partial<Record<string, string>> = {
  "utf-16le": "UTF-16",
  "utf-16be": "UTF-16",
  shift_jis: "CP932",
  "euc-kr": "CP949",
};

/** Tab, line ends, form feed and the beginning of a terminal's colours. */
const BLANKS = [0x09, 0x0a, 0x0b, 0x0c, 0x0d, 0x1b];

/** Some hold no zeros for a long while. */
const isPdf = (bytes: Uint8Array) => String.fromCharCode(...bytes.subarray(0, 5)) === "%PDF-";
