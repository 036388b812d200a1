interface ReadText {
  text: string;
  /** As `TextDecoder` names its encoding. */
  label: string;
  /** Only of what isn't UTF-8, as `iconv` names it. */
  encoding?: string;
}

/**
 * The words of a text file, also of one that older programs wrote; nothing for what is no text. Of the beginning of a
 * file (`isCut`) a letter that was cut in two is left out.
 */
export function decodeText(bytes: Uint8Array, isCut = false): ReadText | null {
  const read = (label: string, encoding: string): ReadText => ({
    text: new TextDecoder(label).decode(bytes, { stream: isCut }),
    label,
    encoding,
  });
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return read("utf-16le", "UTF-16");
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return read("utf-16be", "UTF-16");
  // text has no zeros, apart from kinds that hardly any source uses
  if (bytes.subarray(0, 8_000).includes(0) || isPdf(bytes)) return null;
  try {
    const text = new TextDecoder("utf-8", { fatal: true }).decode(bytes, { stream: isCut });
    return { text, label: "utf-8" };
  } catch {
    // packed data without a zero in it
    if (bytes.subarray(0, 8_000).some((byte) => byte < 0x20 && !BLANKS.includes(byte))) return null;
    return isChinese(bytes) ? read("gb18030", "GB18030") : read("windows-1252", "WINDOWS-1252");
  }
}

/** Tab, line ends, form feed and the beginning of a terminal's colours. */
const BLANKS = [0x09, 0x0a, 0x0b, 0x0c, 0x0d, 0x1b];

/** Some hold no zeros for a long while. */
const isPdf = (bytes: Uint8Array) => String.fromCharCode(...bytes.subarray(0, 5)) === "%PDF-";

/**
 * Whether most letters beyond ASCII are pairs of bytes that stand for common characters or their punctuation, or the four
 * bytes of a rare one.
 */
function isChinese(bytes: Uint8Array): boolean {
  let [common, others] = [0, 0];
  for (let at = 0; at < bytes.length; at++) {
    const [first = 0, second = 0] = [bytes[at], bytes[at + 1]];
    if (first < 0x80) continue;
    if (isDigit(second) && bytes[at + 2]! > 0x80 && isDigit(bytes[at + 3]!)) {
      common++;
      at += 3;
      continue;
    }
    const isCommon = (first >= 0xb0 && first <= 0xd7) || (first >= 0xa1 && first <= 0xa3);
    if (isCommon && second >= 0xa1) common++;
    else others++;
    if (second >= 0x80) at++;
  }
  return common > 2 * others;
}

const isDigit = (byte: number) => byte >= 0x30 && byte <= 0x39;
