import { MESSAGE_TYPE, type MessageMetadata } from "#protocol/api/im.ts";
import { plainWords } from "#protocol/plainWords.ts";
import type { MessageRow } from "./schema.ts";

/** A message as one line of plain words, at most so many characters: of a file or card without words its name. */
export function previewOf(
  { type, content, metadata }: Pick<MessageRow, "type" | "content" | "metadata">,
  length: number,
): string {
  // what is cut off anyway needn't be read
  const words = content.slice(0, length * 4).trim();
  // some say nothing but signs
  return cut(plainWords(words) || words || nameOf(type, metadata), length);
}

export const cardTypeOf = ({ type, metadata }: Pick<MessageRow, "type" | "metadata">): string =>
  type === MESSAGE_TYPE.CARD || type === MESSAGE_TYPE.FILE
    ? ((JSON.parse(metadata) as Partial<MessageMetadata>).card?.type ?? "")
    : "";

/** The name of the file or card that a message brings. */
export function nameOf(type: number, metadata: string): string {
  const { file_name: file = "", card } = JSON.parse(metadata) as Partial<MessageMetadata>;
  if (type !== MESSAGE_TYPE.CARD && !card) return file;
  // tasks have a title
  const name = card?.["name"] ?? card?.["title"];
  return typeof name === "string" ? name : "";
}

/** Cuts a text by whole characters, so that no emoji is halved. */
function cut(text: string, length: number): string {
  const characters = Array.from(text.slice(0, length * 2));
  return characters.length > length ? `${characters.slice(0, length - 1).join("")}…` : characters.join("");
}
