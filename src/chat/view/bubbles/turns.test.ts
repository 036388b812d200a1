/*
 * Checks the plain functions behind the display of a turn without rendering anything: grouping
 * entries, naming the last activity, classing errors, reading task news and summing figures. The
 * small builders at the top make finished entries, so that a test states only what matters to it.
 */
import { expect, test } from "vitest";
import type { ContentBlock } from "#protocol/agent/messages.ts";
import type { ChatMessage, ContentBlockEntry } from "#src/chat/runtime/types.ts";
import { formatTokens } from "#src/services/figures.ts";
import { groupToolEntries, resolveTailActivity } from "./groupToolEntries.ts";
import { buildErrorClassInfo, refineErrorClass, wordsOfService } from "../runErrors.ts";
import { parseTaskNotifications } from "./taskNews.ts";
import { durationOf, filesOf, formatDuration } from "./turnFigures.ts";

/**
 * A block without an id gets its own JSON as one, so two equal blocks would share an id.
 */
const entry = (block: ContentBlock, change: Partial<ContentBlockEntry> = {}): ContentBlockEntry => ({
  index: 0,
  block_id: block.block_id ?? JSON.stringify(block),
  block,
  finalized: true,
  partial: false,
  ...change,
});
const call = (name: string, id = name) => entry({ type: "tool_use", id, name, input: {}, block_id: id });
const result = (id: string) => entry({ type: "tool_result", tool_use_id: id, content: "", is_error: false });
const thought = (thinking: string) => entry({ type: "thinking", thinking });
const says = (text: string) => entry({ type: "text", text });

test("what the agent looked at folds into one line, with its thoughts in between", () => {
  const entries = [
    thought("first"),
    call("read_file", "r1"),
    result("r1"),
    thought("between"),
    call("grep_search", "s1"),
    says("  "),
    thought("after"),
    call("edit_file", "e1"),
    call("read_file", "r2"),
    call("agent", "a1"),
    call("agent", "a2"),
    says("Done"),
  ];
  const items = groupToolEntries(entries.map((one) => ({ entry: one, messageId: "m" })));
  // Thoughts and texts have no block_id here, so the second value of the block, its text, names
  // them. This relies on type being written first.
  const nameOf = ({ block }: ContentBlockEntry) => String(block.block_id ?? Object.values(block)[1]);
  // A thought joins a fold only between two lookups; those before and after it stand alone. The
  // blank text and the result leave no item, the single read after the edit isn't folded, and
  // neighbouring agents form a group of their own.
  expect(
    items.map((item) =>
      item.kind === "entry"
        ? nameOf(item.entry)
        : (item.kind === "fold" ? item.steps : item.calls).map((step) => nameOf(step.entry)),
    ),
  ).toEqual(["first", ["r1", "between", "s1"], "after", "e1", "r2", ["a1", "a2"], "Done"]);
});

test.each([
  [[], "none"],
  [[says("Words")], "text"],
  [[says("Words"), entry({ type: "text", text: "\n" })], "text"],
  [[call("edit_file", "answered"), result("answered")], "settledTool"],
  [[call("edit_file", "running")], "unsettledTool"],
  [[call("edit_file", "running"), call("edit_file", "answered")], "unsettledTool"],
  [[thought("Hm")], "thinking"],
] as const)("%#: the agent's last sign is %j", (entries, activity) => {
  // The predicate plays the part of the known results: only the id "answered" has one. An open
  // call outweighs an answered one that follows it, and a blank text doesn't hide the words before
  // it.
  expect(resolveTailActivity(entries, (id) => id === "answered")).toBe(activity);
});

test.each([
  [{ error_class: "LLM_ERROR", error_extras: { upstream_reason: "request_format" } }, "LLM_REQUEST_FORMAT"],
  [
    { error_class: "LLM_ERROR", error_extras: { backend_error_type: "too_many_documents" } },
    "LLM_DOCUMENT_LIMIT",
  ],
  [{ error_class: "LLM_ERROR", suggested_action: "switch_model" }, "LLM_CAPABILITY_GATE"],
  [{ error_class: "LLM_ERROR", category: "timeout" }, "NETWORK_ERROR"],
  [
    { error_class: "LLM_ERROR", category: "new", error_extras: { error_type: "network_failed" } },
    "NETWORK_ERROR",
  ],
  [{ error_class: "LLM_ERROR" }, "LLM_ERROR"],
  [{ error_class: "TOOL_ERROR", category: "network" }, "TOOL_ERROR"],
  [{ category: "auth" }, "AUTH_ERROR"],
] as const)("%j is a %s", (error, errorClass) => {
  // In these cases the general LLM_ERROR or a missing class is narrowed down, while TOOL_ERROR
  // keeps its name despite the network category. Where the category is unknown, error_type
  // decides.
  expect(refineErrorClass(error)).toBe(errorClass);
});

test("a run that ended well or was stopped has no failure to tell; an unknown one has", () => {
  expect(buildErrorClassInfo(undefined)).toBeNull();
  expect(buildErrorClassInfo({ partial_reason: "aborted", aborted: true })).toBeNull();
  expect(buildErrorClassInfo({ error_class: "ABORT" })).toBeNull();
  expect(buildErrorClassInfo({ error_class: "FROM_A_NEWER_VERSION" })).toMatchObject({ retryable: true });
  expect(buildErrorClassInfo({ partial_reason: "stream_interrupted" })).toMatchObject({ retryable: true });
});

test("what Norvane found out itself is told in the person's language, a service speaks for itself", () => {
  // The same error is tried with and without a reason: with it, a translated title takes the place
  // of the message; without it, the message is passed on.
  const withheld = { error_class: "LLM_PROVIDER_ERROR", error_message: "Withheld." };
  expect(buildErrorClassInfo({ ...withheld, error_extras: { reason: "withheld" } })).toMatchObject({
    titleKey: "chat:runError.withheld",
  });
  expect(wordsOfService({ ...withheld, error_extras: { reason: "withheld" } })).toBeUndefined();
  expect(wordsOfService(withheld)).toBe("Withheld.");
});

test("news of background work are read as they are written", () => {
  // The blocks differ in form: double quotes, single quotes with blanks around the equals sign,
  // and no kind at all, which is read as a shell command. The exit code "null" parses to no number
  // and is left out, and the signal makes that task stopped rather than failed.
  const content = `Some words
<task-notification kind="shell">
<command>make &lt;all&gt; &amp;&amp; run</command>
<exit-code>2</exit-code>
<exited-by>normal_exit</exited-by>
</task-notification>
<task-notification kind = 'subagent-completed'><label>Notes</label><status>timeout</status></task-notification>
<task-notification kind="subagent-completed"><label>Prices</label><status>limited</status></task-notification>
<task-notification><exit-code>null</exit-code><exited-by>signal</exited-by></task-notification>`;
  expect(parseTaskNotifications(content)).toEqual([
    { kind: "shell", title: "make <all> && run", outcome: "failed", exitCode: 2 },
    { kind: "subagent", title: "Notes", outcome: "failed", status: "timeout" },
    { kind: "subagent", title: "Prices", outcome: "success", status: "limited" },
    { kind: "shell", title: "", outcome: "stopped" },
  ]);
  expect(parseTaskNotifications("<task-notification>")).toBeNull();
});

test("figures of a turn are short", () => {
  expect([999, 1500, 2_500_000].map(formatTokens)).toEqual(["999", "1.5K", "2.50M"]);
  // 400 ms rounds to 0 s and is raised to 1. 4,320 s are 1 h, 12 min and 0 s, and the zero is
  // dropped.
  expect([400, 34_000, 125_000, 4_320_000].map((ms) => formatDuration(ms, "en-US"))).toEqual([
    "1s",
    "34s",
    "2m 5s",
    "1h 12m",
  ]);
  expect(formatDuration(125_000, "ja-JP")).toBe("2分 5秒");
});

test("a turn took as long as its runs, and changed the files of all of them", () => {
  // arrival_seq is in microseconds and stoppedAt in milliseconds, hence the different factors.
  const at = (seconds: number) => entry({ type: "text", text: "", arrival_seq: seconds * 1_000_000 });
  const file = (name: string) => ({
    file: name,
    insertions: 2,
    deletions: 1,
    changes: 3,
    binary: false,
    status: "added" as const,
  });
  const answer = (run: string, ...names: string[]): ChatMessage => ({
    id: names.join() || run,
    role: "assistant",
    agent_run_id: run,
    created_at: "",
    diff_summary: {
      changed: names.length,
      insertions: 2 * names.length,
      deletions: names.length,
      files: names.map(file),
    },
  });
  const messages = [answer("failed", "a"), answer("failed", "a", "b"), answer("again", "b", "c")];
  const blocks = [[at(5)], [at(8)], [at(3_600), { ...at(3_601), stoppedAt: 3_604_000 }]];
  // The run "failed" spans 5 s to 8 s and "again" 3,600 s to 3,604 s, so 3 + 4 = 7 s; the pause
  // between them isn't counted.
  expect(durationOf(messages, blocks)).toBe(7_000);
  expect(durationOf(messages.slice(0, 1), blocks)).toBe(0);
  // The later summary of "failed" replaces its first, which leaves a, b and b, c: 4 + 4 insertions
  // and 2 + 2 deletions. As b is one file, three have changed.
  expect(filesOf(messages)).toMatchObject({ changed: 3, insertions: 8, deletions: 4 });
});
