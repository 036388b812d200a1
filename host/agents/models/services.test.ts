import { describe, expect, it, vi } from "vitest";
import type { ContentBlock, StoredMessage } from "#protocol/agent/messages.ts";
import type { ModelProtocol } from "#protocol/api/llm.ts";
import type { BlockEvent, Prompt } from "../contracts.ts";
import { createDraft } from "../runs/draft.ts";
import { callModel, PATIENCE } from "./call.ts";
import { asModelFailure } from "./failures.ts";
import { openService } from "./services.ts";

/** Each as the service sends it: a thought, a few words and two calls. */
const ANSWERS: Record<ModelProtocol, object[]> = {
  openai_compatible: [
    { choices: [{ index: 0, delta: { role: "assistant", reasoning_content: "Hm." } }] },
    { choices: [{ index: 0, delta: { content: "I look." } }] },
    {
      choices: [
        {
          index: 0,
          delta: {
            tool_calls: [{ index: 0, id: "c1", type: "function", function: { name: "read", arguments: "" } }],
          },
        },
      ],
    },
    {
      choices: [{ index: 0, delta: { tool_calls: [{ index: 0, function: { arguments: '{"path":"a"}' } }] } }],
    },
    {
      choices: [
        {
          index: 0,
          delta: {
            tool_calls: [
              { index: 1, id: "c2", type: "function", function: { name: "read", arguments: "{}" } },
            ],
          },
        },
      ],
    },
    { choices: [{ index: 0, delta: {}, finish_reason: "tool_calls" }] },
    {
      choices: [],
      usage: { prompt_tokens: 10, completion_tokens: 5, prompt_tokens_details: { cached_tokens: 4 } },
    },
  ],
  anthropic: [
    {
      type: "message_start",
      message: {
        id: "m",
        type: "message",
        role: "assistant",
        model: "x",
        content: [],
        stop_reason: null,
        stop_sequence: null,
        usage: {
          input_tokens: 6,
          cache_read_input_tokens: 4,
          cache_creation_input_tokens: 0,
          output_tokens: 1,
        },
      },
    },
    {
      type: "content_block_start",
      index: 0,
      content_block: { type: "thinking", thinking: "", signature: "" },
    },
    { type: "content_block_delta", index: 0, delta: { type: "thinking_delta", thinking: "Hm." } },
    { type: "content_block_delta", index: 0, delta: { type: "signature_delta", signature: "SEALED" } },
    { type: "content_block_stop", index: 0 },
    { type: "content_block_start", index: 1, content_block: { type: "text", text: "" } },
    { type: "content_block_delta", index: 1, delta: { type: "text_delta", text: "I look." } },
    { type: "content_block_stop", index: 1 },
    ...["c1", "c2"].flatMap((id, place) => [
      {
        type: "content_block_start",
        index: 2 + place,
        content_block: { type: "tool_use", id, name: "read", input: {} },
      },
      {
        type: "content_block_delta",
        index: 2 + place,
        delta: { type: "input_json_delta", partial_json: place ? "" : '{"path":"a"}' },
      },
      { type: "content_block_stop", index: 2 + place },
    ]),
    {
      type: "message_delta",
      delta: { stop_reason: "tool_use", stop_sequence: null },
      usage: { output_tokens: 5 },
    },
    { type: "message_stop" },
  ],
  openai: [
    { type: "response.created", response: { id: "r", created_at: 1, model: "x" } },
    {
      type: "response.output_item.added",
      output_index: 0,
      item: { type: "reasoning", id: "rs1", summary: [], encrypted_content: null },
    },
    { type: "response.reasoning_summary_part.added", item_id: "rs1", summary_index: 0 },
    { type: "response.reasoning_summary_text.delta", item_id: "rs1", summary_index: 0, delta: "Hm." },
    {
      type: "response.output_item.done",
      output_index: 0,
      item: {
        type: "reasoning",
        id: "rs1",
        summary: [{ type: "summary_text", text: "Hm." }],
        encrypted_content: "SEALED",
      },
    },
    { type: "response.output_item.added", output_index: 1, item: { type: "message", id: "msg1" } },
    { type: "response.output_text.delta", item_id: "msg1", delta: "I look." },
    { type: "response.output_item.done", output_index: 1, item: { type: "message", id: "msg1" } },
    ...["c1", "c2"].flatMap((call_id, place) => {
      const item = { type: "function_call", id: `fc${place}`, call_id, name: "read", arguments: "" };
      const words = place ? "{}" : '{"path":"a"}';
      return [
        { type: "response.output_item.added", output_index: 2 + place, item },
        {
          type: "response.function_call_arguments.delta",
          item_id: item.id,
          output_index: 2 + place,
          delta: words,
        },
        {
          type: "response.output_item.done",
          output_index: 2 + place,
          item: { ...item, arguments: words, status: "completed" },
        },
      ];
    }),
    {
      type: "response.completed",
      response: {
        usage: {
          input_tokens: 10,
          input_tokens_details: { cached_tokens: 4 },
          output_tokens: 5,
          output_tokens_details: { reasoning_tokens: 2 },
        },
      },
    },
  ],
  google: [
    { candidates: [{ content: { role: "model", parts: [{ text: "Hm.", thought: true }] } }] },
    { candidates: [{ content: { role: "model", parts: [{ text: "I look." }] } }] },
    {
      candidates: [
        {
          content: {
            role: "model",
            parts: [
              { functionCall: { name: "read", args: { path: "a" } }, thoughtSignature: "SEALED" },
              { functionCall: { name: "read", args: {} } },
            ],
          },
          finishReason: "STOP",
        },
      ],
      usageMetadata: { promptTokenCount: 10, cachedContentTokenCount: 4, candidatesTokenCount: 5 },
    },
  ],
};

const run = { runId: "r", options: {} } as never;
const settings = {
  modelId: "m",
  providerId: "p",
  seesPictures: true,
  takesTools: true,
  maxOutputTokens: null,
  verbosity: "low" as const,
  patience: { silence: 1_000, pause: 1_000, wordless: 1_000 },
  picturesOf: async () => new Map(),
  resultForModel: (_name: string, content: string) => ({ text: content }),
};
const question: StoredMessage = { id: "u", role: "user", created_at: "", content: "Read a" };

it.each(Object.keys(ANSWERS) as ModelProtocol[])(
  "speaks with %s, and gives back what it has sealed",
  async (kind) => {
    const bodies = new Array<string>();
    const model = openService(kind, "x", {
      baseURL: "http://service",
      async fetch(_url, init) {
        bodies.push(String(init?.body));
        const lines = ANSWERS[kind].map(
          (data) => `data: ${JSON.stringify({ id: "a", model: "x", ...data })}\n\n`,
        );
        return new Response(lines.join(""), { headers: { "content-type": "text/event-stream" } });
      },
    });
    const ask = async (messages: StoredMessage[]) => {
      const tools = [{ name: "read", description: "Reads", parameters: { type: "object" } }];
      const prompt: Prompt = { system: "Be brief.", messages, tools };
      const draft = createDraft(run, "d", { id: "m", name: "M", providerId: "p" }, () => {});
      draft.begin();
      let end: Extract<BlockEvent, { kind: "end" }> | undefined;
      for await (const event of callModel(() => model, prompt, settings, new AbortController().signal)) {
        if (event.kind === "end") draft.finish((end = event), event.calls);
        else draft.apply(event);
      }
      return { draft, end: end! };
    };

    const { draft, end } = await ask([question]);
    expect(end).toMatchObject({
      stopReason: "tool_use",
      usage: { input_tokens: 6, cache_read_input_tokens: 4 },
      calls: [
        { name: "read", input: { path: "a" } },
        { name: "read", input: {} },
      ],
    });
    for (const { id: tool_use_id } of end.calls)
      draft.add({
        type: "tool_result",
        tool_use_id,
        content: "Nothing \ud83d\\ud83d",
        is_error: false,
      } as ContentBlock);
    const stored = draft.stored();
    expect(stored.content_blocks_json?.map(({ type }) => type)).toEqual([
      "thinking",
      "text",
      "tool_use",
      "tool_use",
      "tool_result",
      "tool_result",
    ]);

    await ask([question, stored]);
    // half a letter would be refused, and its code as a text is one
    const words = ["Be brief.", "Read a", "I look.", "Nothing \ufffd\\\\ud83d"];
    for (const word of words) expect(bodies[1]).toContain(word);
    // after the system text, where the request before ended, and at the end
    if (kind === "anthropic")
      expect(wordsBeforeMarks(bodies[1]!)).toEqual(["Be brief.", "Read a", "Nothing \ufffd\\ud83d"]);
    if (kind !== "openai_compatible") expect(bodies[1]).toContain("SEALED");
    // the others refuse what they don't know
    expect(bodies[1]!.includes('"verbosity":"low"')).toBe(kind === "openai");
  },
);

/** The text of each part that this service is told to keep everything up to. */
function wordsBeforeMarks(body: string): string[] {
  const { system, messages } = JSON.parse(body);
  type Part = { text?: string; content?: string; cache_control?: unknown };
  const parts: Part[] = [system, ...messages.map(({ content }: { content: Part[] }) => content)].flat();
  return parts.flatMap((part) => (part.cache_control ? [String(part.text ?? part.content)] : []));
}

const text = (content: string) => ({ choices: [{ index: 0, delta: { content } }] });
const lines = (...parts: (object | string)[]) =>
  parts.map((part) => (typeof part === "string" ? part : `data: ${JSON.stringify(part)}\n\n`)).join("");
const DONE = "data: [DONE]\n\n";
const call = (given: unknown, name = "read") => ({
  tool_calls: [{ index: 0, id: "c", type: "function", function: { name, arguments: given } }],
});

/** Odd answers of servers that speak OpenAI's language, and what is read of them. */
const ODD_ANSWERS: [what: string, body: string, expected: object][] = [
  [
    "all in one piece",
    JSON.stringify({ choices: [{ message: { content: "Whole." } }] }),
    { words: "Whole." },
  ],
  [
    "a call in one piece",
    JSON.stringify({ choices: [{ message: call('{"path":"a"}'), finish_reason: "tool_calls" }] }),
    { calls: [{ name: "read", input: { path: "a" } }] },
  ],
  ["no reason for its end", lines(text("Whole."), DONE), { words: "Whole.", stopReason: "end_turn" }],
  [
    "thoughts of which only the end is marked",
    lines(text("Hm, ea"), text("sy.\n</thi"), text("nk>\n\nWhole."), DONE),
    {
      blocks: [
        { type: "thinking", thinking: "Hm, easy." },
        { type: "text", text: "Whole." },
      ],
    },
  ],
  [
    "a mark behind a tool's name",
    lines({ choices: [{ index: 0, delta: call("{}", "read<|channel|>commentary") }] }, DONE),
    { calls: [{ name: "read" }] },
  ],
  [
    "arguments as an object",
    lines({ choices: [{ index: 0, delta: call({ path: "a" }) }] }, DONE),
    { calls: [{ name: "read", input: { path: "a" } }], stopReason: "tool_use" },
  ],
  [
    "a call that was cut off",
    lines({ choices: [{ index: 0, delta: call('{"path":"a'), finish_reason: "length" }] }, DONE),
    { calls: [{ inputError: expect.stringContaining("smaller parts"), unreadInput: '{"path":"a' }] },
  ],
  ...["error", "network_error", "insufficient_system_resource"].map(
    (finish_reason): [string, string, object] => [
      `half an answer and "${finish_reason}"`,
      lines(text("Half"), { choices: [{ index: 0, delta: {}, finish_reason }] }, DONE),
      { failure: { reason: "broke_off", isPassing: true } },
    ],
  ),
  [
    "half an answer when its window is full",
    lines(
      text("Half"),
      { choices: [{ index: 0, delta: {}, finish_reason: "model_context_window_exceeded" }] },
      DONE,
    ),
    { failure: { isTooLong: true } },
  ],
  ["nothing more", lines(text("Half")), { failure: { category: "network", reason: "broke_off" } }],
  [
    "an error in the middle",
    lines(text("Half"), { error: { code: 502, message: "Provider disconnected" }, choices: [] }, DONE),
    { failure: { message: "Provider disconnected", isPassing: true } },
  ],
  [
    "an error as an event",
    `event: error\n${lines({ error: { message: "The model has crashed." } })}`,
    { failure: { message: "The model has crashed." } },
  ],
  ["an error as a text", lines({ error: "out of memory" }), { failure: { message: "out of memory" } }],
  [
    "an error with the status of an answer",
    JSON.stringify({ choices: null, base_resp: { status_code: 1008, status_msg: "insufficient balance" } }),
    { failure: { errorClass: "LLM_BILLING_ERROR", message: "insufficient balance" } },
  ],
  ["lines that make no sense", lines({ choices: "?" }, DONE), { failure: { reason: "broke_off" } }],
];

it.each(ODD_ANSWERS)("understands a server that sends %s", async (_what, body, expected) => {
  const type = body.startsWith("{") ? "application/json" : "text/event-stream";
  const model = openService("openai_compatible", "x", {
    baseURL: "http://service",
    fetch: async () => new Response(body, { headers: { "content-type": type } }),
  });
  const read: Record<string, unknown> = { words: "" };
  const draft = createDraft(run, "d", { id: "m", name: "M", providerId: "p" }, () => {});
  try {
    const prompt = { system: "", messages: [question], tools: [] };
    for await (const event of callModel(() => model, prompt, settings, new AbortController().signal)) {
      if (event.kind === "end") Object.assign(read, event);
      else draft.apply(event);
      if (event.kind === "delta" && event.delta.type === "text_delta") read.words += event.delta.text;
    }
  } catch (error) {
    read.failure = asModelFailure(error);
  }
  read.blocks = draft.stored().content_blocks_json;
  expect(read).toMatchObject(expected);
});

it.each(Object.keys(ANSWERS) as ModelProtocol[])(
  "asks %s for a whole answer where it can't stream",
  async (kind) => {
    const asked = new Array<string>();
    const model = openService(kind, "x", {
      baseURL: "http://service",
      streams: false,
      async fetch(url, init) {
        asked.push(`${String(url)} ${String(init?.body)}`);
        return new Response("{}", { status: 500 });
      },
    });
    const prompt = { system: "", messages: [question], tools: [] };
    await callModel(() => model, prompt, settings, new AbortController().signal)
      .next()
      .catch(() => undefined);
    expect(asked).toHaveLength(1);
    expect(asked[0]).not.toMatch(/"stream|:stream/);
  },
);

describe("patience", () => {
  const speaker = (fetch: (init: RequestInit) => Promise<Response>) =>
    openService("openai_compatible", "x", {
      baseURL: "http://service",
      fetch: (_url, init) => fetch(init!),
    });
  const prompt: Prompt = { system: "", messages: [question], tools: [] };

  it("ends with a service that says nothing, and with the run", async () => {
    const asked = new Array<AbortSignal>();
    const model = speaker(
      ({ signal }) =>
        new Promise((_answer, reject) => {
          asked.push(signal!);
          signal!.addEventListener("abort", () => reject(signal!.reason));
        }),
    );
    const ask = (silence: number, signal: AbortSignal) =>
      callModel(() => model, prompt, { ...settings, patience: { ...PATIENCE, silence } }, signal).next();
    await expect(ask(20, new AbortController().signal)).rejects.toMatchObject({ category: "stream_stalled" });
    await expect(ask(60_000, AbortSignal.timeout(20))).rejects.toMatchObject({ name: "TimeoutError" });
    expect(asked.map(({ aborted }) => aborted)).toEqual([true, true]);
  });

  it("is renewed by every sign of life, but not for ever", async () => {
    vi.useFakeTimers();
    try {
      const seconds = async (signs: number) => {
        let hear = () => {};
        const model = speaker(
          ({ signal }) =>
            new Promise((_answer, reject) => signal!.addEventListener("abort", () => reject(signal!.reason))),
        );
        const open = (next: () => void) => {
          hear = next;
          return model;
        };
        const started = Date.now();
        const asked = callModel(
          open,
          prompt,
          { ...settings, patience: PATIENCE },
          new AbortController().signal,
        )
          .next()
          .catch(() => (Date.now() - started) / 1000);
        for (let sign = 0; sign < signs; sign++) {
          await vi.advanceTimersByTimeAsync(5_000);
          hear();
        }
        await vi.advanceTimersByTimeAsync(2_000_000);
        return asked;
      };
      expect(await seconds(0)).toBe(600);
      expect(await seconds(28)).toBe(740);
      expect(await seconds(400)).toBe(900);
    } finally {
      vi.useRealTimers();
    }
  });
});
