/*
 * Pins down how tool calls are read before anything is drawn: changes, terminal output, answers,
 * forms, to-do lists, doubtful results and the addresses of documents. The cases hand small
 * literals straight to the functions and compare what comes back. `block` and `event` build the
 * two sources that `readAnswer` can draw on, a stored result and an event of the run.
 */
import { expect, test } from "vitest";
import type { ContentBlock, ToolResultBlock } from "#protocol/agent/messages.ts";
import type { ToolEvent } from "#src/chat/runtime/types.ts";
import { countChanges, layOut, parseChangeHunks, buildUnifiedDiffText } from "./changes.ts";
import { atChange } from "./documentView.tsx";
import { plainOutput } from "./plainOutput.ts";
import { proposedChanges } from "./proposedChanges.ts";
import { readAnswers } from "./readAnswers.ts";
import { isSuspicious } from "./suspicious.ts";
import { isQuietTodo, progressOf } from "./todoCard.tsx";
import { readAnswer } from "./useToolCall.ts";

/**
 * Two hunks with traps in them. The removed line `-- an old remark` and the added line `++ i;`
 * look like file headers once their sign stands before them, so a reader that went by the first
 * three characters would lose them. `-40` without a count stands for one line, and the last `+` is
 * an added line that is empty.
 */
const DIFF = [
  "@@ -10,3 +10,3 @@",
  " select a",
  "--- an old remark",
  "+++ i;",
  " from b",
  "\\ No newline at end of file",
  "@@ -40 +40,2 @@",
  "-end",
  "+end;",
  "+",
].join("\n");

test("changes are read line by line, also lines that look like a diff's own", () => {
  const hunks = parseChangeHunks({ "/work/a.sql": { unified_diff: DIFF } });
  // Added are `++ i;`, `end;` and the empty line; removed are `-- an old remark` and `end`. The
  // remark about the missing newline counts as neither.
  expect(countChanges(hunks)).toEqual({ added: 3, removed: 2 });
  // Old and new lines are counted apart, so 11 and 40 each stand twice: once for the removed line
  // and once for the added one. The row between the two hunks belongs to no line and has no
  // number.
  expect(layOut(hunks)).toEqual({
    lines: ["select a", "-- an old remark", "++ i;", "from b", "⋯", "end", "end;", ""],
    numbers: [10, 11, 11, 12, undefined, 40, 40, 41],
    marks: [undefined, "removed", "added", undefined, undefined, "removed", "added", "added"],
  });
  const copied = buildUnifiedDiffText(hunks);
  expect(copied.split("\n").slice(0, 3)).toEqual([
    "--- a/work/a.sql",
    "+++ b/work/a.sql",
    "@@ -10,3 +10,3 @@",
  ]);
  // Reading the copied text must give the same hunks again, now with file headers before the first
  // one.
  expect(parseChangeHunks({ "/work/a.sql": { unified_diff: copied } })).toEqual(hunks);
});

test("a change that arrives cut off shows as far as it goes, and a foreign form shows nothing", () => {
  // The head promises 90 lines on each side and only one of each arrives; both still count.
  expect(countChanges(parseChangeHunks({ a: { unified_diff: "@@ -1,90 +1,90 @@\n-one\n+two" } }))).toEqual({
    added: 1,
    removed: 1,
  });
  // The form breaks at a different depth each time: no record of files, a file without an entry,
  // and a diff that is no string.
  for (const foreign of [undefined, "text", [], { a: null }, { a: { unified_diff: 7 } }])
    expect(parseChangeHunks(foreign)).toEqual([]);
});

test("what a call would change is known from its arguments, also from half of them", () => {
  // Flattens the hunks into words such as "removed two"; a line without a mark becomes "same".
  const marks = (name: string, input: object) =>
    proposedChanges(name, input as Record<string, unknown>).flatMap(({ lines }) =>
      lines.map(({ text, mark }) => `${mark ?? "same"} ${text}`),
    );
  expect(marks("edit_file", { path: "a", old_string: "one\ntwo", new_string: "one\n2" })).toEqual([
    "same one",
    "removed two",
    "added 2",
  ]);
  // The first edit has no new text yet and reads as a mere removal. The "?" is no edit and is
  // passed over.
  expect(
    marks("edit_file", { edits: [{ old_string: "a" }, { old_string: "b", new_string: "c" }, "?"] }),
  ).toEqual(["removed a", "removed b", "added c"]);
  // The newline at the end closes the line `x` and doesn't begin a second, empty one.
  expect(marks("write_file", { path: "a", contents: "x\n" })).toEqual(["added x"]);
  expect(marks("edit_file", {})).toEqual([]);
});

test("output reads as a terminal would leave it", () => {
  // A carriage return on its own goes back to the start of the line, so of 10%, 50% and 100% only
  // the last is left, while the one before a newline wipes out nothing. Colours, the window title,
  // the erase code and the blank lines at the end must go too.
  const printed = "\u001b[32m✓\u001b[0m ok\r\n10%\r50%\r100%\n\u001b]0;title\u0007done\u001b[K\n\n";
  expect(plainOutput(printed)).toBe("✓ ok\n100%\ndone");
});

const block = (content: unknown, is_error = false) =>
  ({ type: "tool_result", tool_use_id: "", content, is_error }) as ToolResultBlock;
const event = (fields: Partial<ToolEvent>): ToolEvent => ({
  id: "",
  toolName: "",
  phase: "start",
  ...fields,
});

// Each row has a name, the stored result, the event and the expected answer. With neither source,
// all that is known is that the call hasn't ended.
test.each([
  ["success", block('{"success":true,"data":{"a":1}}'), undefined, { hasEnded: true, data: { a: 1 } }],
  [
    "failure",
    block('{"success":false,"error":{"message":"No."},"error_kind":"permission_denied"}', true),
    undefined,
    { hasEnded: true, error: { message: "No.", kind: "permission_denied" } },
  ],
  ["plain text", block("All good"), undefined, { hasEnded: true, data: { output: "All good" } }],
  ["plain failure", block("Broken", true), undefined, { hasEnded: true, error: { message: "Broken" } }],
  ["nothing", block(""), undefined, { hasEnded: true, data: { output: "" } }],
  [
    "a running command",
    undefined,
    event({ progress: { stdout: "…", outputBytes: 3, truncated: false, capturedAt: 0 } }),
    { hasEnded: false, printed: "…" },
  ],
  [
    "a call whose run was stopped",
    undefined,
    event({ phase: "error", errorKind: "aborted_by_user", error: "Stopped", durationMs: 5 }),
    { hasEnded: true, error: { message: "Stopped", kind: "aborted_by_user" }, durationMs: 5 },
  ],
  ["a call that nobody knows more of", undefined, undefined, { hasEnded: false }],
])("%s is understood", (_, result, told, answer) => {
  // `toEqual` passes over keys whose value is undefined. The running command relies on that, as
  // its answer has a `keepsFiles` without a value.
  expect(readAnswer(result, told)).toEqual(answer);
});

/**
 * Has one field for each way of wording an answer: plain, secret, a choice shown by its label, a
 * number with its unit, one that depends on another field, and a group with a field inside.
 */
const FORM = {
  fields: [
    { key: "name", type: "input", label: "Name" },
    { key: "key", type: "input", label: "Key", config: { type: "password" } },
    { key: "size", type: "select", label: "Size", options: [{ id: "l", label: "Large" }] },
    { key: "way", type: "number", label: "Way", config: { suffix: "km" } },
    { key: "more", type: "input", label: "More", visible_when: { field: "size", equals: "s" } },
    {
      key: "at",
      type: "group",
      label: "At",
      config: { fields: [{ key: "zip", type: "input", label: "ZIP" }] },
    },
  ],
  addons: [
    { key: "note", type: "input", label: "Note" },
    { key: "day", type: "date", label: "Day" },
  ],
};

test.each([
  [
    "a form's answers read as they were given, without secrets",
    FORM,
    { field_values: { key: "hunter2", size: "l", way: 7, at: { zip: "24103" }, note: "Soon" } },
    ["Name", "", "Key", "••••••", "Size", "Large", "Way", "7 km", "At", "ZIP：24103", "Note", "Soon"],
  ],
  ["a question that was passed over", { questions: [{ prompt: "Why?" }] }, { skipped: true }, ["Why?", ""]],
])("%s", (_, input, data, words) => {
  // `name` has no answer and keeps its place with an empty one. `more` is left out because `size`
  // is "l" and not "s", and so is the unanswered addon `day`. The dots don't give away the length:
  // seven characters become six dots.
  expect(readAnswers(input, data).flat()).toEqual(words);
});

test("of an agent's list only the call that closes it has a step, with all tasks", () => {
  const call: ContentBlock = { type: "tool_use", id: "t", name: "todo", input: {} };
  const items = [
    { id: "1", content: "Read", status: "completed" },
    { id: "2", content: "Write", status: "completed" },
    { id: "3", content: "Sing", status: "cancelled" },
  ];
  const answered = (data: object): ToolResultBlock => ({
    type: "tool_result",
    tool_use_id: "t",
    content: JSON.stringify({ success: true, data }),
    is_error: false,
  });
  // Neither a call without an answer nor a list that is still open gets a step.
  expect(isQuietTodo(call, undefined)).toBe(true);
  expect(isQuietTodo(call, answered({ action: "update", items, closed: false }))).toBe(true);
  expect(isQuietTodo(call, answered({ action: "close", items, closed: true }))).toBe(false);
  // The cancelled task is missing from both numbers: three items, two of them completed, give
  // "2/2" and not "2/3".
  expect(progressOf({ items, closed: true })).toBe("2/2");
});

test.each([
  ['{"error":"No such project"}', true],
  ['{"ok":false}', true],
  ['{"errors":[{"message":"Unknown field"}],"data":null}', true],
  ["Error: the token has expired", true],
  ["Traceback (most recent call last):\n  File", true],
  ['{"error":null,"issues":[]}', false],
  ['[{"error":"of one entry"}]', false],
  ["Error handling: how we do it\nFirst", false],
  ["Failed payments this week: 3", false],
  ["{not json", false],
])("a connector that says %s and reports success is doubted: %s", (text, doubted) => {
  // What raises doubt is an error at the top of the answer or a text that opens like one. An
  // `error` of null, one inside a list's entry, and a heading or sentence that merely begins with
  // such a word do not.
  expect(isSuspicious({ phase: "done", data: { connector: "Issues", text } })).toBe(doubted);
  // The same text without a `connector` raises no doubt.
  expect(isSuspicious({ phase: "done", data: { text } })).toBe(false);
});

test.each([
  ["**4,000 euros**", "4,000 euros"],
  ["2. The _tenant_ pays", "The tenant pays"],
])("the name above a document's change leads to its new words: %s", (text, words) => {
  // The heading is unchanged and the first added line is empty, so the words have to come from the
  // third line, without its markup.
  const lines = [{ text: "# Rent" }, { text: "", mark: "added" } as const, { text, mark: "added" } as const];
  const address = atChange("norvane://resource/kivdoc/d", [{ file: "", oldStart: 1, newStart: 1, lines }]);
  expect(new URL(address).searchParams.get("full_text")).toBe(words);
});
