import { decodeText } from "#protocol/decodeText.ts";
import i18n from "#src/services/i18n.ts";

/** More of a text than anybody reads in a preview holds up the window. */
export const MAX_TEXT_BYTES = 4 * 1024 * 1024;

/** How many bytes are read, which tell whether the text goes on. */
export const TEXT_BYTES_TO_READ = MAX_TEXT_BYTES + 1;

export interface ReadText {
  text: string;
  /** Whether there is more in the file. */
  isCut: boolean;
}

/** A file's text; nothing for what is none, whatever its name says. */
export function readText(bytes: Uint8Array): ReadText | undefined {
  const isCut = bytes.length > MAX_TEXT_BYTES;
  const shown = isCut ? bytes.subarray(0, MAX_TEXT_BYTES) : bytes;
  const text = decodeText(shown, isCut, i18n.language)?.text;
  return text === undefined ? undefined : { text, isCut };
}
