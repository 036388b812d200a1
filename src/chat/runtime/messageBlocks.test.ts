/*
 * Checks how stored messages become the blocks that are shown, and which reason is given for one
 * that broke off. Each case builds a bare assistant message with only the fields that matter to
 * it, so that the defaults of the conversion show as well.
 */
import { expect, test } from "vitest";
import type { ChatMessage } from "./types.ts";
import { blocksOf, derivePartialReason } from "./messageBlocks.ts";

const message = (change: Partial<ChatMessage>): ChatMessage => ({
  id: "m",
  role: "assistant",
  created_at: "2027-01-01T00:00:00Z",
  ...change,
});

test("a stored answer that was cut short shows it on its last block", () => {
  const stored = message({
    content_blocks_json: [
      { type: "thinking", thinking: "Hm", arrival_seq: 5_000_000 },
      { type: "text", text: "I beg", block_id: "b", arrival_seq: 7_500_001 },
    ],
    error_info_json: { partial_reason: "stream_interrupted" },
  });
  // The thinking lasts until the next block arrives: 5,000,000 and 7,500,001 are divided by 1,000
  // and rounded down to 5,000 and 7,500. Without a name of its own the first block gets the
  // message's id and its place, "m-0".
  const blocks = blocksOf(stored);
  expect(blocks).toMatchObject([
    { index: 0, block_id: "m-0", partial: false, startedAt: 5_000, stoppedAt: 7_500 },
    { index: 1, block_id: "b", partial: true, partialReason: "stream_interrupted", finalized: true },
  ]);
  // The list is remembered by message object; a new one at each call would look like a change to
  // whoever compares by identity.
  expect(blocksOf(stored)).toBe(blocks);
});

test("an answer that came as bare words shows them", () => {
  expect(blocksOf(message({ content: "Hello" })).map(({ block }) => block)).toEqual([
    { type: "text", text: "Hello" },
  ]);
  // Bare words become a block only for the assistant.
  expect(blocksOf(message({ role: "user", content: "Hello" }))).toEqual([]);
});

test("blocks of earlier versions show like today's, and a call that failed says why", () => {
  // The first call has no id and is named after its place in the stored list, "m-call1"; its
  // result needs the same name to be matched with it. One stored call gives two blocks, and the
  // context reference gives none.
  const earlier = [
    { type: "thinking", content: "Hm" },
    { type: "tool_call", tool_name: "read_file", args: { path: "a" }, output: { lines: 3 } },
    { type: "context_ref" },
    { type: "tool_call", tool_call_id: "c", tool_name: "read_file", error: "It is gone" },
    { type: "text", text: "Done" },
  ];
  const blocks = blocksOf(message({ content_blocks_json: earlier }));
  expect(blocks.map(({ block }) => block)).toMatchObject([
    { type: "thinking", thinking: "Hm" },
    { type: "tool_use", id: "m-call1", name: "read_file", input: { path: "a" } },
    { type: "tool_result", tool_use_id: "m-call1", content: '{"lines":3}', is_error: false },
    { type: "tool_use", id: "c", input: {} },
    { type: "tool_result", tool_use_id: "c", content: "It is gone", is_error: true },
    { type: "text", text: "Done" },
  ]);
});

// The order of the checks decides where fields disagree: an error class other than ABORT silences
// any reason, then an abort wins over the stored `partial_reason`, and a mere category counts as
// an interrupted stream.
test.each([
  [{ stop_reason: "end_turn" }, undefined],
  [{ stop_reason: "aborted" }, "aborted"],
  [{ stop_reason: "timeout" }, "stream_interrupted"],
  [{ error_info_json: { category: "aborted", partial_reason: "stream_interrupted" } }, "aborted"],
  [{ error_info_json: { partial_reason: "message_stop_fallback" } }, "message_stop_fallback"],
  [{ error_info_json: { category: "network" } }, "stream_interrupted"],
  [{ error_info_json: { error_class: "NETWORK_ERROR", partial_reason: "stream_interrupted" } }, undefined],
  [{ error_info_json: { error_class: "ABORT", partial_reason: "aborted" } }, "aborted"],
] as const)("%j", (change, reason) => {
  expect(derivePartialReason(message(change))).toBe(reason);
});
