/*
 * Feeds short series of engine events through `withMessage`, one after another from `NOT_BEGUN`,
 * and compares what comes of them with the fields that each case names. The events are written
 * without the prefix `agent.stream.`, which the reduction adds while it follows the run "r". Paths
 * under /home are planted in words, inputs and errors, since none of them may reach a group.
 */
import { expect, test } from "vitest";
import { NOT_BEGUN, withMessage } from "./replyProgress.ts";

type Heard = [type: string, payload: object];

/**
 * Without it `withMessage` would drop all words and steps, so each case has it somewhere.
 */
const begins: Heard = ["lifecycle", { phase: "start", run_id: "r" }];
const says = (text: string): Heard => ["content_block_start", { block: { type: "text", text } }];
const adds = (text: string): Heard => ["content_block_delta", { delta: { type: "text_delta", text } }];
const calls = (name: string): Heard => [
  "content_block_start",
  { block: { type: "tool_use", id: "c", name, input: { path: "/home/ann/secret" } } },
];

test.each<[what: string, heard: Heard[], expected: object]>([
  [
    "words as they come",
    [begins, says("Both"), adds(" cost")],
    { stage: "responding", content: "Both cost" },
  ],
  [
    "no thoughts",
    [begins, ["content_block_delta", { delta: { type: "thinking_delta", thinking: "Hm" } }]],
    { content: "" },
  ],
  [
    "the kind of a step, and nothing it said before",
    [begins, says("I read /home/ann/secret"), calls("read_file")],
    { stage: "tool", summary: "reading", content: "" },
  ],
  ["that its person is asked", [begins, ["approval_requested", {}]], { summary: "waits_for_owner" }],
  [
    "an answer that begins anew",
    [begins, says("Bo"), ["message_start", {}], says("Both")],
    { content: "Both" },
  ],
  [
    "nothing of what else is done there",
    [
      ["lifecycle", { phase: "start", run_id: "of its person" }],
      says("Between us"),
      begins,
      says("Both"),
      ["lifecycle", { phase: "end", run_id: "r" }],
      says("Between us"),
    ],
    { content: "Both", end: "completed" },
  ],
  [
    "that only its owner can help",
    [
      begins,
      [
        "done",
        { run_id: "r", error: true, error_class: "LLM_BILLING_ERROR", error_message: "/home/ann owes" },
      ],
      ["lifecycle", { phase: "error", run_id: "r" }],
    ],
    { needsModel: true, end: "failed" },
  ],
])("a group hears %s", (_what, heard, expected) => {
  // In the first case "Both" sets stage and content, and the delta " cost" only lengthens the
  // content, so the stage stays "responding".
  const progress = heard.reduce(
    (state, [type, payload]) =>
      withMessage(
        state,
        { sessionId: "s", event: { type: `agent.stream.${type}`, payload: { ...payload } } },
        "r",
      ),
    NOT_BEGUN,
  );
  expect(progress).toMatchObject(expected);
  // The whole progress is searched, as `toMatchObject` passes over fields that a case doesn't
  // name.
  expect(JSON.stringify(progress)).not.toContain("/home");
});
