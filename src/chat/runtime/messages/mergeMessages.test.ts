/*
 * Checks how a window's messages are merged with a page from the server: their order, the blocks
 * within a message and which objects survive. Ids carry the role and the second of creation, so a
 * whole conversation fits in a short string and its order can be read from it. Identity is tested
 * with `toBe` where an equal copy would not do.
 */
import { expect, test } from "vitest";
import type { ContentBlock } from "#protocol/agent/messages.ts";
import type { ChatMessage } from "../types.ts";
import { mergeServerMessages } from "./mergeMessages.ts";

/** "a3" was made at second 3. */
const message = (id: string, change: Partial<ChatMessage> = {}): ChatMessage => ({
  id,
  role: id.startsWith("u") ? "user" : "assistant",
  created_at: `2027-01-01T00:00:${id.slice(1).padStart(2, "0")}Z`,
  ...change,
});
/**
 * Splitting an empty string gives one empty id, which the filter removes.
 */
const list = (ids: string) =>
  ids
    .split(" ")
    .filter(Boolean)
    .map((id) => message(id));
const merge = (local: ChatMessage[], page: ChatMessage[]) => mergeServerMessages(local, page, () => false);

// Columns are the window's list, the page, the result, how many messages are new and whether the
// result starts with the page. A message the page lacks goes behind the last one that isn't
// younger: u3 follows a2, and a5 follows a4. In the last row nothing is shared, so u1 and a2,
// older than the whole page, are dropped, while u9 stays behind a6.
test.each([
  ["a first page", "", "u1 a2", "u1 a2", 2, true],
  ["nothing new", "u1 a2", "u1 a2", "u1 a2", 0, true],
  ["newer messages", "u1 a2", "u1 a2 u3 a4", "u1 a2 u3 a4", 2, true],
  ["older ones that were loaded before", "u1 a2 u3 a4", "u3 a4 u5", "u1 a2 u3 a4 u5", 1, false],
  ["what the server hasn't got yet", "u1 a2 u3 a5", "u1 a2 a4", "u1 a2 u3 a4 a5", 1, true],
  ["an answer that began before anything was loaded", "a6", "u1 a2 u5", "u1 a2 u5 a6", 3, true],
  ["too many new ones for a page, which would leave a hole", "u1 a2 u9", "u5 a6", "u5 a6 u9", 2, true],
])("%s", (_name, local, page, expected, newCount, startsWithPage) => {
  const merged = merge(list(local), list(page));
  expect(merged.messages.map(({ id }) => id).join(" ")).toBe(expected);
  expect(merged).toMatchObject({ newCount, startsWithPage });
});

test("what is equal stays the same object, down to the list", () => {
  // Builds new objects at each call, so that sameness below can only come from the merge.
  const stored = () => [
    message("u1"),
    message("a2", { content_blocks_json: [{ type: "text", text: "Hi", block_id: "b" }] }),
  ];
  const local = stored();
  expect(merge(local, stored()).messages).toBe(local);
  const { messages, changed } = merge(local, [message("u1", { content: "New" }), stored()[1]!]);
  expect(changed).toBe(true);
  expect(messages[1]).toBe(local[1]);
});

/**
 * The id serves as the arrival number too, by which blocks are sorted when the server lacks one.
 */
const text = (id: string, words: string): ContentBlock => ({
  type: "text",
  text: words,
  block_id: id,
  arrival_seq: Number(id),
});
const result: ContentBlock = {
  type: "tool_result",
  tool_use_id: "c",
  content: "{}",
  is_error: false,
  block_id: "2",
  arrival_seq: 2,
};

test.each<[string, ContentBlock[], ContentBlock[], ContentBlock[]]>([
  [
    "a text that was cut in this window",
    [text("1", "I beg")],
    [text("1", "I begin")],
    [text("1", "I begin")],
  ],
  ["a text of which the server has less", [text("1", "I begin")], [text("1", "I b")], [text("1", "I begin")]],
  ["a result that isn't stored yet", [text("1", "x"), result], [text("1", "x")], [text("1", "x"), result]],
  [
    "a result that came after the answer",
    [result],
    [{ ...result, content: "late" }],
    [{ ...result, content: "late" }],
  ],
])("%s", (_name, own, server, expected) => {
  const [merged] = merge(
    [message("a1", { content_blocks_json: own })],
    [message("a1", { content_blocks_json: server })],
  ).messages;
  expect(merged!.content_blocks_json).toEqual(expected);
});

test("what a person wrote is never left out", () => {
  // Nothing is shared and u1 is older than the page, so it would be dropped like any other, had it
  // not failed to be sent.
  const { messages } = merge([message("u1", { sendStatus: "failed" })], list("u5 a6"));
  expect(messages.map(({ id }) => id)).toEqual(["u1", "u5", "a6"]);
});

test("a message that the server has was sent; one that is coming in stays as it is", () => {
  const [sent] = merge([message("u1", { sendStatus: "failed" })], [message("u1")]).messages;
  expect(sent!.sendStatus).toBe("sent");
  const open = [message("a1")];
  // The server's half of an open message is ignored, and the list itself comes back.
  expect(mergeServerMessages(open, [message("a1", { content: "half" })], () => true).messages).toBe(open);
});
