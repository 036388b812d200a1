import { expect, it } from "vitest";
import type { BlockEvent } from "../contracts.ts";
import { readWrittenCalls } from "./writtenCalls.ts";

/** An answer in pieces, as a service sends it. */
async function* answer(text: string, isWhole = true): AsyncGenerator<BlockEvent> {
  yield { kind: "start", index: 0, block: { type: "thinking", thinking: "" } };
  yield { kind: "stop", index: 0 };
  yield { kind: "start", index: 1, block: { type: "text", text: "" } };
  for (const [piece] of text.matchAll(/[^]{1,5}/g))
    yield { kind: "delta", index: 1, delta: { type: "text_delta", text: piece } };
  if (!isWhole) throw new Error("cut");
  yield { kind: "stop", index: 1 };
  yield { kind: "end", stopReason: "end_turn", usage: {}, calls: [] };
}

async function read(events: AsyncIterable<BlockEvent>) {
  let text = "";
  const calls: unknown[] = [];
  try {
    for await (const event of readWrittenCalls(events, ["read_file", "todo"])) {
      if (event.kind === "delta" && event.delta.type === "text_delta") text += event.delta.text;
      if (event.kind === "end") calls.push(...event.calls.map(({ name, input }) => [name, input]));
    }
  } catch {
    // what came before counts
  }
  return { text, calls };
}

const ARGUMENTS = '{"path": "a.ts"}';
const CALL = `{"name": "read_file", "arguments": ${ARGUMENTS}}`;
const READ = ["read_file", { path: "a.ts" }];

it.each([
  [CALL, [READ]],
  [`\`\`\`json\n${CALL}\n\`\`\``, [READ]],
  [`<tool_call>\n${CALL}\n</tool_call>\n<tool_call>${CALL}</tool_call>`, [READ, READ]],
  [`[TOOL_CALLS][${CALL}]`, [READ]],
  [`{"type": "function", "name": "read_file", "parameters": ${JSON.stringify(ARGUMENTS)}}`, [READ]],
  [`<function=read_file>${ARGUMENTS}</function>`, [READ]],
  [`[TOOL_CALLS]read_file[ARGS]${ARGUMENTS}`, [READ]],
  [`<|python_tag|>${CALL}`, [READ]],
  ["<tool_call><function=read_file>\n<parameter=path>\na.ts\n</parameter>\n</function></tool_call>", [READ]],
])("takes %j for a call, and shows nothing of it", async (text, calls) => {
  expect(await read(answer(text))).toEqual({ text: "", calls });
});

it.each([
  [`I will look.\n<tool_call>\n${CALL}\n</tool_call>`, "I will look.\n"],
  [`I [now] look, a < b. [TOOL_CALLS]read_file[ARGS]${ARGUMENTS}`, "I [now] look, a < b. "],
  [`<tool_call>${CALL}</tool_call>\nThe file says: 1`, ""],
])("takes the end of %j for a call, and shows the rest", async (written, text) => {
  expect(await read(answer(written))).toEqual({ text, calls: [READ] });
});

it.each([
  "Hello",
  `I would call ${CALL}`,
  `${CALL} is how to call it.`,
  '{"name": "Ann", "arguments": {}}',
  '{"name": "read_file"}',
  '```json\n{"a": 1}\n```',
  "<tool_call>{broken",
])("leaves %j as the answer that it is", async (text) => {
  expect(await read(answer(text))).toEqual({ text, calls: [] });
  expect(await read(answer(text, false))).toEqual({ text, calls: [] });
});
