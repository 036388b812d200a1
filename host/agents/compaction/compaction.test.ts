/*
 * Checks how a conversation is made to fit a model's window, with a transcript in memory and a
 * model that answers with fixed words. The helpers build messages of a chosen size, and
 * `conversation` puts them around readFitting and records the notices, the questions to the model
 * and what is stored. The tests go from the mildest step to the strongest: leave all as it is,
 * shorten old results, summarise, and cut. Several read twice, because what was condensed once has
 * to look the same the next time.
 */
import { expect, it, vi } from "vitest";
import type { CompactionNotice } from "#protocol/agent/events.ts";
import type { StoredMessage, ToolResultBlock } from "#protocol/agent/messages.ts";
import type { Log } from "../../core/log.ts";
import type { ModelCall, Transcript } from "../contracts.ts";
import { finish } from "../tools/result.ts";
import { readFitting } from "./compaction.ts";
import { readCompactionSettings } from "./settings.ts";
import { condensedView } from "./view.ts";

/**
 * Goes on through all tests, so every message is a second younger than the one made before it and
 * no two share a time.
 */
let clock = 0;
const at = () => new Date(Date.UTC(2026, 0, 1) + clock++ * 1000).toISOString();
const asks = (id: string, content = id): StoredMessage => ({ id, role: "user", created_at: at(), content });

/** A step of the agent: one call with a result of this length. */
const works = (id: string, length: number, input_tokens = 0): StoredMessage => ({
  id,
  role: "assistant",
  created_at: at(),
  content: "",
  content_blocks_json: [
    { type: "tool_use", id: `${id}-call`, name: "read_file", input: { path: id } },
    { type: "tool_result", tool_use_id: `${id}-call`, content: "x".repeat(length), is_error: false },
  ],
  ...(input_tokens && { usage_json: { input_tokens, output_tokens: 0 } }),
});

/**
 * Unless a test says otherwise, the window holds 10,000 tokens, summaries are allowed and the
 * model answers "Notes".
 */
function conversation(
  messages: StoredMessage[],
  { contextWindow = 10_000, strategy = "auto_condense", words = "Notes", isDown = false } = {},
) {
  // A Map keeps the order in which ids first came, so a message that is stored again stays in its
  // place and a new summary comes last.
  const stored = new Map(messages.map((message) => [message.id, message]));
  const notices = new Array<CompactionNotice>();
  const questions = new Array<string>();
  const model: ModelCall & { contextWindow: number } = {
    contextWindow,
    async *stream({ messages }) {
      // Noted before the failure below, so that tests can also count the attempts at a service
      // that is down.
      questions.push(messages[0]!.content!);
      if (isDown) throw new Error("The service is down.");
      yield { kind: "delta", index: 0, delta: { type: "text_delta", text: words } };
    },
  };
  // Has only the two methods that are needed here; a call of any other would throw.
  const transcript = {
    read: async () => [...stored.values()],
    put: async (message: StoredMessage) => void stored.set(message.id, message),
  } as unknown as Transcript;
  // Three messages are kept, which is why the views below end with the newest three after a
  // summary.
  const working_memory = { strategy, emergency_keep_messages: 3 };
  // `more` goes in last, so a single read can add isTooLong or `asked`, or replace what stands
  // above.
  const read = (more = {}) =>
    readFitting({
      transcript,
      model,
      settings: readCompactionSettings({ memory: { working_memory } }),
      signal: new AbortController().signal,
      log: { write: vi.fn() } as unknown as Log,
      tell: (notice) => notices.push(notice),
      atWork: () => ["npm run dev"],
      ...more,
    });
  return {
    read,
    notices,
    questions,
    stored,
    add: (message: StoredMessage) => void stored.set(message.id, message),
  };
}

/**
 * A summary gets an id that the tests can't foresee, so its kind stands for it.
 */
const idsOf = (messages: StoredMessage[]) => messages.map(({ id, message_kind: kind }) => kind ?? id);
/** Every call that the model reads about comes with its result. */
const hasPairs = (messages: StoredMessage[]) =>
  messages.every(({ content_blocks_json: blocks = [] }) => {
    const count = (type: string) => blocks.filter((block) => block.type === type).length;
    return count("tool_use") === count("tool_result");
  });

/** A step that changed every line of a long file. */
function renames(id: string): StoredMessage {
  const call = { id: `${id}-call`, name: "edit_file", input: { path: id } };
  // Ten characters 900 times make a diff of 9,000 characters for each file.
  const changes = { [id]: { unified_diff: "-old\n+new\n".repeat(900) } };
  const { block } = finish(call, { success: true, data: { path: id, replacements: 900, changes } });
  return { ...works(id, 0), content_blocks_json: [{ type: "tool_use", ...call }, block] };
}

/** A step that looked at a picture, as large as its file may be. */
function looks(id: string): StoredMessage {
  const call = { id: `${id}-call`, name: "read_file", input: { path: id } };
  const picture = { media_type: "image/png", file: `${id}.png` };
  const { block } = finish(call, { success: true, data: { path: id, content: "", picture } });
  return { ...works(id, 0), content_blocks_json: [{ type: "tool_use", ...call }, block] };
}

const attaches = (id: string): StoredMessage => ({
  ...asks(id),
  attachments_json: [{ type: "image", filename: "a.png", mime_type: "image/png", size: 1 }],
});

/** What is told in the place of each message's picture. */
const instead = (messages: StoredMessage[]) =>
  messages.map(({ attachments_json, content_blocks_json = [], metadata }) => {
    // An emptied list means that the picture was left out, and the message's model_text then tells
    // so. A message without the field is a step of the agent, judged by its last block, the
    // result.
    if (attachments_json) return attachments_json.length > 0 ? "seen" : metadata?.model_text;
    return content_blocks_json.map((block) => (block as ToolResultBlock).model_text ?? "seen").at(-1);
  });

it("counts of a change only the sentence that the model reads", async () => {
  // The diffs come to 270,000 characters, far more than the window of 10,000 holds. That no notice
  // comes shows that they weren't counted.
  const files = Array.from({ length: 30 }, (_, number) => renames(`${number}.ts`));
  const { read, notices } = conversation([asks("Rename it"), ...files]);
  expect(JSON.stringify(await read())).toContain("Changed 7.ts in 900 place(s).");
  expect(notices).toEqual([]);
});

it("leaves out old pictures, and after a refusal all but the newest", async () => {
  const messages = [attaches("q"), ...["a", "b", "c", "d"].map(looks)];
  const again = "You have looked at this picture before. Read it again if you need it.";
  const asked = expect.stringMatching(/^q\n\n\[The pictures .* left out/);

  // Five pictures are too many for this window. The two oldest go, the person's own among them,
  // and the newest three stay.
  const { read } = conversation(messages, { contextWindow: 14_000, strategy: "prune_only" });
  expect(instead(await read())).toEqual([asked, again, "seen", "seen", "seen"]);
  // Here the window would hold them all, but the service has refused, and that outweighs the
  // count: only the last picture stays.
  const refused = conversation(messages, { contextWindow: 100_000, strategy: "prune_only" });
  expect(instead(await refused.read({ isTooLong: true }))).toEqual([asked, again, again, again, "seen"]);
});

// The one long result belongs to the newest messages, which a summary doesn't touch. So it is
// shortened as well, though its step stays.
it("cuts also the newest results when they alone are more than the model holds", async () => {
  const { read } = conversation([asks("q"), works("a", 30_000)], { contextWindow: 8_000 });
  const view = await read();
  expect(idsOf(view)).toEqual(["compaction_summary", "a"]);
  expect(view[1]!.content_blocks_json).toMatchObject([{}, { model_text: expect.stringMatching(/left out/) }]);
});

it("changes nothing while the conversation fits, by what the service has counted", async () => {
  const messages = [asks("q"), works("a", 100_000, 2_000), asks("again")];
  // Takes the long result away and leaves a call without one. The view has to hand on even such a
  // step unchanged.
  messages[1]!.content_blocks_json!.pop();
  const { read, notices } = conversation(messages);
  expect(await read()).toEqual(messages);
  expect(notices).toEqual([]);
});

// Shortening the old results is enough here, so no message disappears and the model isn't asked
// for a summary.
it("first tells old results in short, and then the same way every time", async () => {
  const messages = [
    asks("q"),
    works("a", 60_000),
    works("b", 20_000),
    works("c", 900),
    works("d", 900),
    works("e", 900),
  ];
  const { read, notices, questions, stored } = conversation(messages, { contextWindow: 30_000 });
  const view = await read();
  expect(idsOf(view)).toEqual(["q", "a", "b", "c", "d", "e"]);
  expect(JSON.stringify(view[1]!.content_blocks_json)).toMatch(
    /old result is left out\. Call the tool again if you need it\./,
  );
  expect(hasPairs(view)).toBe(true);
  // The start names the strategy that is set, the end what was really done: "micro" stands for
  // shortened results alone.
  expect(notices.map(({ phase, mode }) => [phase, mode])).toEqual([
    ["start", "auto_condense"],
    ["end", "micro"],
  ]);
  expect(notices[1]!.stats!.tokens_freed).toBeGreaterThan(5_000);
  expect(questions).toEqual([]);

  // The second read finds what the first has stored and neither shortens again nor sends notices.
  expect(JSON.stringify(await read())).toBe(JSON.stringify(view));
  expect(notices).toHaveLength(2);
  // what people read stays whole
  expect(stored.get("a")!.content_blocks_json).toEqual(messages[1]!.content_blocks_json);
});

it("then summarises, keeps the newest messages and the person's request, and goes on from there", async () => {
  const long = "y".repeat(9_000);
  const messages = [
    asks("q", "Mend the build."),
    asks("r", long),
    asks("s", long),
    asks("t", "And the tests."),
    works("a", 500),
    works("b", 500),
    works("c", 500),
  ];
  const { read, notices, questions, stored, add } = conversation(messages, { contextWindow: 8_000 });
  const view = await read();
  // Of seven messages the newest three stay. The first four go into the summary, which is why it
  // reaches up to "t".
  expect(idsOf(view)).toEqual(["compaction_summary", "a", "b", "c"]);
  // The person's own words have to follow the model's notes literally, the first request as well
  // as the last.
  expect(view[0]!.metadata!.model_text).toMatch(
    /Notes[^]*word for word[^]*Mend the build\.[^]*And the tests\./,
  );
  expect(questions[0]).toContain("Mend the build.");
  expect(notices.at(-1)).toMatchObject({
    phase: "end",
    mode: "auto_condense",
    message: { metadata: { compacted_up_to_message_id: "t", source: "auto" } },
  });
  // Seven messages and the summary: what was summarised is still stored and only left out of the
  // view.
  expect(stored.size).toBe(8);

  // Four more long steps fill the window again. However room is made this time, the request from
  // before the first summary mustn't get lost.
  for (const id of ["d", "e", "f", "g"]) add(works(id, 5_900));
  const next = await read();
  expect(next[0]!.metadata!.model_text).toContain("And the tests.");
  expect(hasPairs(next)).toBe(true);
});

it("goes on without a summary when the model gives none, and leaves it out where the person wants none", async () => {
  const messages = ["a", "b", "c", "d", "e"].map((id) => asks(id, "z".repeat(9_000)));
  // The model answers, but with nothing. The oldest messages are then left out without notes, and
  // a message of the summary's kind still takes their place.
  const broken = conversation(messages, { words: "" });
  expect(idsOf(await broken.read())[0]).toBe("compaction_summary");
  expect(broken.notices.at(-1)!.mode).toBe("truncate_head");
  // There are no tool results to shorten here, and no summary is wanted, so all five messages stay
  // although they are long.
  const plain = conversation(messages, { strategy: "prune_only" });
  expect(idsOf(await plain.read())).toEqual(["a", "b", "c", "d", "e"]);
  expect(plain.questions).toEqual([]);
});

it("drops nothing while the service is down: it waits as long as there is room, and then says so", async () => {
  const messages = ["a", "b", "c", "d", "e"].map((id) => asks(id, "z".repeat(9_000)));
  const ids = ["a", "b", "c", "d", "e"];
  // At 21,000 the conversation is long enough to try a summary, but still fits without one: the
  // single failed attempt is passed over and everything stays.
  const roomy = conversation(messages, { isDown: true, contextWindow: 21_000 });
  expect(idsOf(await roomy.read())).toEqual(ids);
  expect(roomy.questions).toHaveLength(1);
  // At 10,000 there is no room left to wait, so the service's error reaches the caller. Nothing
  // may have been stored by then.
  const full = conversation(messages, { isDown: true });
  await expect(full.read()).rejects.toThrow("The service is down.");
  expect([...full.stored.keys()]).toEqual(ids);
});

it("condenses whatever was counted once the service has said that it is too long", async () => {
  // The counts of 50 and 60 tokens are far below the window. Only isTooLong makes this
  // conversation be condensed.
  const messages = [asks("a"), works("b", 10, 50), asks("c"), works("d", 10, 60), asks("e")];
  const { read, notices } = conversation(messages);
  expect(idsOf(await read({ isTooLong: true }))).toEqual(["compaction_summary", "c", "d", "e"]);
  expect(notices.at(-1)!.mode).toBe("recovery_413");
});

it("forgets a summary whose messages were taken back", async () => {
  // The summary points to a message that the conversation doesn't have, so nobody can tell what it
  // covers. It is left out, and the messages around it are read in full.
  const summary = {
    ...asks("s"),
    message_kind: "compaction_summary" as const,
    metadata: { compacted_up_to_message_id: "gone" },
  };
  expect(idsOf(await conversation([asks("a"), summary, asks("b")]).read())).toEqual(["a", "b"]);
});

it.each([
  [{}, { summarizes: true, threshold: 0.75, keepMessages: 8, maxSummaryTokens: 1024 }],
  [
    {
      memory: {
        working_memory: { strategy: "prune_only", pressure_threshold: 7, max_summary_tokens: "many" },
      },
    },
    { summarizes: false, threshold: 0.75, keepMessages: 8, maxSummaryTokens: 1024 },
  ],
])("reads the settings %j", (config, expected) => expect(readCompactionSettings(config)).toEqual(expected));

// What only reads may be called again, but what has changed something mustn't be done twice. The
// last name ends in "list" and still counts as a change.
it.each([
  ["read_document", "Call the tool again"],
  ["web_page_fetch", "Call the tool again"],
  ["create_table", "Don't repeat"],
  ["shop__cancel_list", "Don't repeat"],
])("an old result of %s says: %s", (name, words) => {
  const step = works("a", 2_000);
  const [call, result] = step.content_blocks_json!;
  // Taken after the step was made, so the mark is younger than the result that it shortens.
  const metadata = { results_shortened_at: at() };
  const told = condensedView([{ ...step, metadata, content_blocks_json: [{ ...call!, name }, result!] }]);
  expect(JSON.stringify(told)).toContain(words);
});

it("condenses on the person's wish, and loses nothing that lasts", async () => {
  const todos = [{ id: "1", content: "Mend it", status: "pending" }];
  const call = (id: string, name: string, input: Record<string, unknown>, data: object): StoredMessage => {
    const { block } = finish({ id: `${id}-call`, name, input }, { success: true, data: { ...data } });
    return {
      ...works(id, 0),
      content_blocks_json: [{ type: "tool_use", id: `${id}-call`, name, input }, block],
    };
  };
  // This is what the model read in place of the bare request. The time is outdated soon and
  // mustn't get into the summary, while the plan and the person's words have to.
  const model_text = `<context type="surroundings">
Time: 9:00
</context>

<context type="plan">
Raise prices
</context>

Never touch the logo.`;
  const messages = [
    { ...asks("q", "Never touch the logo."), metadata: { model_text } },
    call("t", "todo", { action: "open", items: todos }, { items: todos }),
    call("e", "edit_file", { path: "a.ts" }, { path: "/work/a.ts", replacements: 1 }),
    asks("r", "Go on."),
  ];
  // The strategy allows no summaries by itself; a person's express wish gets one all the same.
  const { read, notices, questions, stored, add } = conversation(messages, { strategy: "prune_only" });
  const asked = { focus: "the logo" };
  // Four messages with three to keep leave too little to condense. The refusal comes before any
  // notice, so no page is left with a start that has no end.
  await expect(read({ asked })).rejects.toThrow(/too short/);
  expect(notices).toEqual([]);

  for (const id of ["a", "b", "c"]) add(works(id, 50));
  const view = await read({ asked });
  expect(idsOf(view)).toEqual(["compaction_summary", "a", "b", "c"]);
  expect(questions[0]).toContain("keep this above all: the logo");
  expect(view[0]!.metadata!.model_text).toMatch(
    /Notes(?![^]*Time: 9)[^]*Raise prices[^]*Never touch the logo\.[^]*Go on\.[^]*1 \[pending\] Mend it[^]*\/work\/a\.ts[^]*npm run dev/,
  );
  // The summary was stored last, so it is the last value of the Map.
  const kept = [...stored.values()].at(-1)!;
  expect(notices).toMatchObject([{ phase: "start" }, { phase: "end", message: { id: kept.id } }]);
  expect(kept.metadata).toMatchObject({ source: "manual", focus: "the logo", stats: notices[1]!.stats });
  // A later read without the wish takes up the stored summary and gives the very same view.
  expect(JSON.stringify(await read())).toBe(JSON.stringify(view));
});
