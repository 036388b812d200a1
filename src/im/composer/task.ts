/*
 * Turns a reply, edit or recall task into the fields of a conversation's writing that change; what
 * it leaves out stays as it was.
 */
import type { ComposerTask } from "../panel/handlers.ts";
import type { Writing } from "./writing.ts";

/** What somebody has written already is never replaced. */
export function withTask({ content }: Writing, { kind, message }: ComposerTask): Partial<Writing> {
  if (kind === "reply") return { replyTo: message, editing: null };
  if (kind === "edit") return { editing: { message, content: message.content } };
  const recalled = message._recalledContent ?? "";
  // With "a " in the field and "b" recalled, the result is "a", a line break and "b".
  return { content: content.trim() ? `${content.trimEnd()}\n${recalled}` : recalled, editing: null };
}
