/*
 * Checks what an answer's preview takes from the quoted message, which is found by its reference:
 * plain words, else the name of a file or card, and nothing once it is deleted.
 */
import { expect, test } from "vitest";
import { MESSAGE_TYPE } from "#protocol/api/im.ts";
import { resolveReplyPreviews } from "./messages.ts";
import { messageOf } from "./testing.ts";

const card = (type: string, more: object) => ({
  message_type: MESSAGE_TYPE.CARD,
  metadata: { message_ref: "quoted", card: { type, ...more } },
});

test.each([
  [{ content: "**See** you" }, { content: "See you" }],
  [
    { message_type: MESSAGE_TYPE.FILE, metadata: { message_ref: "quoted", file_name: "a.pdf" } },
    { content: "a.pdf" },
  ],
  [card("document", { name: "Launch plan" }), { content: "Launch plan", card: "document" }],
  [card("session_share_v2", { title: "Prices" }), { content: "Prices", card: "session_share_v2" }],
  [
    { content: "a slip", is_deleted: true },
    { content: "", is_deleted: true },
  ],
])("an answer quotes what stands in the message: %j", (quoted, shown) => {
  // Content starts out empty so that the file or card name gets its turn; words would come before
  // it.
  const message = { ...messageOf(1), content: "", metadata: { message_ref: "quoted" }, ...quoted };
  const answer = { ...messageOf(2), reply_to_ref: "quoted" };
  expect(resolveReplyPreviews([message, answer])[1]!.reply_to_preview).toMatchObject(shown);
});
