import { isRecord } from "../values.ts";

/**
 * What presentations of other programs have no place for travels in the alternative text of a picture: fields as JSON, in
 * Base64, behind a prefix that says what they are. Exported files keep it, so a prefix never changes.
 */

/** The longest description of a picture, as office programs cut longer texts. */
export const MAX_ALT_TEXT = 32_000;

export function writeAltText(prefix: string, fields: object): string {
  const bytes = new TextEncoder().encode(JSON.stringify(fields));
  let binary = "";
  for (const byte of bytes) binary += String.fromCharCode(byte);
  return prefix + btoa(binary);
}

/** Reads fields from a description; nothing for any other text. */
export function readAltText(prefix: string, text: string | undefined): Record<string, unknown> | undefined {
  if (!text?.startsWith(prefix)) return undefined;
  try {
    const bytes = Uint8Array.from(atob(text.slice(prefix.length)), (letter) => letter.charCodeAt(0));
    const read: unknown = JSON.parse(new TextDecoder().decode(bytes));
    return isRecord(read) ? read : undefined;
  } catch {
    return undefined;
  }
}

const MEDIA = "norvane-media:";

/** How a film or sound plays. */
export interface MediaAltText {
  type: "video" | "audio";
  autoplay: boolean;
  loop: boolean;
  ext?: string;
  fixedRatio?: boolean;
  color?: string;
}

/** Writes what is known of a film or sound as a description; nothing when it would be cut. */
export function encodeMediaAltText(fields: MediaAltText): string | undefined {
  const text = writeAltText(MEDIA, fields);
  return text.length <= MAX_ALT_TEXT ? text : undefined;
}

/** A description as its file says it: whoever takes it into a deck reads it like any other stranger's fields. */
export const decodeMediaAltText = (text: string | undefined): Record<string, unknown> | undefined =>
  readAltText(MEDIA, text);
