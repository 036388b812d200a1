import type { LanguageModelV4Message } from "@ai-sdk/provider";
import { expect, it } from "vitest";
import type { StoredMessage } from "#protocol/agent/messages.ts";
import { condensedView } from "../compaction/view.ts";
import { newsMessage } from "../runs/news.ts";
import { finish, textForModel } from "../tools/result.ts";
import { type HistoryOptions, sanitizeToolName, toPrompt } from "./history.ts";

const at = { created_at: "2027-01-01T00:00:00.000Z" };
const asks = (content: string, more: Partial<StoredMessage> = {}): StoredMessage => ({
  id: content,
  role: "user",
  content,
  ...at,
  ...more,
});
const says = (text: string, more: Partial<StoredMessage> = {}): StoredMessage => ({
  id: crypto.randomUUID(),
  role: "assistant",
  content_blocks_json: text ? [{ type: "text", text }] : [],
  model_id: "m",
  metadata: { provider_id: "p" },
  ...at,
  ...more,
});

/** A step that calls one tool for each of these paths. */
function reads(...paths: string[]): StoredMessage {
  const finished = paths.map((path) =>
    finish(
      { id: `call ${path}`, name: "read_file", input: { path } },
      { success: true, data: { path, content: "Words", start_line: 1, num_lines: 1, total_lines: 1 } },
    ),
  );
  const calls = finished.map(({ call }) => ({ type: "tool_use" as const, ...call }));
  return says("", { content_blocks_json: [...calls, ...finished.map(({ block }) => block)] });
}

const isPicture = (content: string) => content.includes(".png");

/** Who says what, one line a message. */
const asRead = (messages: StoredMessage[], more: Partial<HistoryOptions> = {}) =>
  toPrompt(messages, {
    system: "",
    modelId: "m",
    providerId: "p",
    takesTools: true,
    seesPictures: true,
    ...more,
    pictures: new Map(),
    resultForModel: (name, content) =>
      isPicture(content)
        ? { text: "Look:", pictures: [{ name: "a.png", mediaType: "image/png", data: new Uint8Array() }] }
        : { text: textForModel(name, content) },
  }).map((message) => `${message.role}: ${partsOf(message).join(" | ")}`);

const partsOf = ({ content }: LanguageModelV4Message): string[] =>
  typeof content === "string"
    ? [content]
    : content.map((part) => {
        if (part.type === "text") return part.text;
        if (part.type === "tool-call") return part.toolCallId;
        return part.type === "tool-result" && "value" in part.output ? String(part.output.value) : part.type;
      });

const FAILED = says("", { error_info_json: { error_class: "NETWORK_ERROR" } });
const REPORT: StoredMessage = {
  ...says(""),
  content: "Sold out.",
  content_blocks_json: undefined,
  metadata: {
    proactive_report: true,
    tracker_run: { tracker_id: "t", tracker_name: "News", session_id: "s", has_failed: false },
  },
} as StoredMessage;
const REFUSED = says("", { stop_reason: "refusal" });
const SUMMARY = says("Notes", {
  id: "summary",
  role: "system",
  content: "Notes",
  message_kind: "compaction_summary",
  metadata: { compacted_up_to_message_id: "Old" },
});

it.each<[string, StoredMessage[], (string | RegExp)[]]>([
  [
    "pictures with their names, after all results of their step",
    [asks("Sum"), reads("a.png", "b.txt")],
    ["user: Sum", "assistant: call a.png | call b.txt", "tool: Look: | 1\tWords", "user: a.png: | file"],
  ],
  [
    "person and agent in turn, also after a request that failed and a picture",
    [asks("One"), FAILED, asks("Two"), reads("a.png"), asks("Three")],
    ["user: One | Two", "assistant: call a.png", "tool: Look:", "user: a.png: | file | Three"],
  ],
  [
    "a summary in one message with the question behind it",
    [asks("Old"), asks("New"), SUMMARY],
    [/^user: <summary>[^]*Notes[^]*<\/summary> \| New$/],
  ],
  [
    "what an automation has said elsewhere, as nobody's order",
    [asks("One"), says("1"), REPORT, asks("Two")],
    [
      "user: One",
      "assistant: 1",
      /^user: <context type="automation-report">[^]*“News”: it is done[^]*Sold out\.\n<\/context> \| Two$/,
    ],
  ],
  [
    "nothing of what was refused",
    [asks("One"), says("1"), asks("Bad"), REFUSED, asks("Two")],
    ["user: One", "assistant: 1", "user: Two"],
  ],
  [
    "the end of a command as Norvane's words, not the person's",
    [asks("Test"), says("It runs."), newsMessage({ text: "exit 1", options: {} as never })],
    [
      "user: Test",
      "assistant: It runs.",
      /^user: <context type="task-notification">\nNorvane tells [^]*exit 1/,
    ],
  ],
])("a model reads %s", (_what, messages, expected) => {
  const read = asRead(condensedView(messages));
  expect(read).toEqual(
    expected.map((line) => (typeof line === "string" ? line : expect.stringMatching(line))),
  );
});

it.each([
  ["read_file", "read_file"],
  ["web.search now", "web_search_now"],
  ["x".repeat(80), "x".repeat(64)],
  ["", "unknown_tool"],
])("a call of %j stands in the history as %s", (name, sent) => expect(sanitizeToolName(name)).toBe(sent));

it("a model that doesn't see hears so, and gets no picture", () => {
  const read = asRead([asks("Look"), reads("a.png")], { seesPictures: false });
  expect(read.slice(2)).toEqual([expect.stringMatching(/^tool: .*can't see pictures/)]);
});

const THOUGHT: StoredMessage = {
  ...reads("a.txt"),
  content_blocks_json: [{ type: "thinking", thinking: "Hm" }, ...reads("a.txt").content_blocks_json!],
};

it.each<[string, Partial<HistoryOptions>, (string | RegExp)[]]>([
  [
    "the same model gets back what it thought and said",
    {},
    ["user: Sum", "assistant: reasoning | call a.txt", "tool: 1\tWords"],
  ],
  [
    "another one of the same service gets no thoughts, and ids that every service takes",
    { modelId: "other" },
    ["user: Sum", "assistant: call_a_txt", "tool: 1\tWords"],
  ],
  [
    "one without tools reads of them as text",
    { takesTools: false },
    ["user: Sum", /^assistant: .*read_file.*a\.txt/, /^user: <context[^]*Words[^]*<\/context> \| And\?$/],
  ],
  [
    "one without a system text finds it in the first message",
    { system: "Be brief.", takesSystem: false },
    [/^user: [^]*Be brief[^]* \| Sum$/, "assistant: reasoning | call a.txt", "tool: 1\tWords"],
  ],
])("after a change of model %s", (_what, options, expected) => {
  const read = asRead(
    [asks("Sum"), THOUGHT, ...(options.takesTools === false ? [asks("And?")] : [])],
    options,
  );
  expect(read).toEqual(
    expected.map((line) => (typeof line === "string" ? line : expect.stringMatching(line))),
  );
});
