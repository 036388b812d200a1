import { expect, it } from "vitest";
import type { ContentBlock, StoredMessage } from "#protocol/agent/messages.ts";
import type { ModelProtocol } from "#protocol/api/llm.ts";
import type { BlockEvent, Prompt } from "../contracts.ts";
import { createDraft } from "../runs/draft.ts";
import { callModel } from "./call.ts";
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
  providerId: "p",
  seesPictures: true,
  takesTools: true,
  maxOutputTokens: null,
  firstWordMs: 1_000,
  pauseMs: 1_000,
  onSign: () => {},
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
      for await (const event of callModel(model, prompt, settings, new AbortController().signal)) {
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
      draft.add({ type: "tool_result", tool_use_id, content: "Nothing", is_error: false } as ContentBlock);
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
    for (const word of ["Be brief.", "Read a", "I look.", "Nothing"]) expect(bodies[1]).toContain(word);
    // after the system text, where the request before ended, and at the end
    if (kind === "anthropic")
      expect(wordsBeforeMarks(bodies[1]!)).toEqual(["Be brief.", "Read a", "Nothing"]);
    if (kind !== "openai_compatible") expect(bodies[1]).toContain("SEALED");
  },
);

/** The text of each part that this service is told to keep everything up to. */
function wordsBeforeMarks(body: string): string[] {
  const { system, messages } = JSON.parse(body);
  type Part = { text?: string; content?: string; cache_control?: unknown };
  const parts: Part[] = [system, ...messages.map(({ content }: { content: Part[] }) => content)].flat();
  return parts.flatMap((part) => (part.cache_control ? [String(part.text ?? part.content)] : []));
}

it("gives up a service that says nothing, and hangs up when the run is stopped", async () => {
  const asked = new Array<AbortSignal>();
  const model = openService("openai_compatible", "x", {
    baseURL: "http://service",
    fetch: (_url, init) =>
      new Promise((_answer, reject) => {
        const { signal } = init!;
        asked.push(signal!);
        signal!.addEventListener("abort", () => reject(signal!.reason));
      }),
  });
  const prompt: Prompt = { system: "", messages: [question], tools: [] };
  const ask = (firstWordMs: number, signal: AbortSignal) =>
    callModel(model, prompt, { ...settings, firstWordMs }, signal).next();
  await expect(ask(20, new AbortController().signal)).rejects.toMatchObject({ category: "stream_stalled" });
  await expect(ask(60_000, AbortSignal.timeout(20))).rejects.toMatchObject({ name: "TimeoutError" });
  expect(asked.map(({ aborted }) => aborted)).toEqual([true, true]);
});
