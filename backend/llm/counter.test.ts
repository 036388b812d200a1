/*
 * Runs made-up answers of four kinds of service through the counter and compares the figures that
 * come out. One helper feeds an answer in pieces, checks that the bytes pass unchanged and then
 * asks for the figures. The first two tests expect the service's own numbers, the last one the
 * estimate from the words.
 */
import { expect, it } from "vitest";
import { createCounter } from "./counter.ts";

const stream = (...events: object[]) =>
  events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join("") + "data: [DONE]\n\n";

/** Each service's own way to say that it has read 1,000 tokens, 400 of them again, and written 50. */
const ANSWERS: Record<string, string> = {
  compatible: stream(
    { choices: [{ delta: { content: 'It says "usage": {"prompt_tokens": 9}, 天气' } }], usage: null },
    {
      choices: [],
      usage: { prompt_tokens: 1000, completion_tokens: 50, prompt_tokens_details: { cached_tokens: 400 } },
    },
  ),
  openai: stream(
    { type: "response.output_text.delta", delta: "Well." },
    {
      type: "response.completed",
      response: {
        usage: { input_tokens: 1000, output_tokens: 50, input_tokens_details: { cached_tokens: 400 } },
      },
    },
  ),
  anthropic: stream(
    {
      type: "message_start",
      message: {
        usage: {
          input_tokens: 500,
          cache_read_input_tokens: 400,
          cache_creation_input_tokens: 100,
          output_tokens: 1,
        },
      },
    },
    { type: "content_block_delta", delta: { type: "text_delta", text: "Well." } },
    { type: "message_delta", usage: { output_tokens: 50 } },
  ),
  google: stream(
    { usageMetadata: { promptTokenCount: 1000, cachedContentTokenCount: 400, candidatesTokenCount: 5 } },
    {
      usageMetadata: {
        promptTokenCount: 1000,
        cachedContentTokenCount: 400,
        candidatesTokenCount: 20,
        thoughtsTokenCount: 30,
      },
    },
  ),
};
const WHOLE = JSON.stringify(
  {
    choices: [{ message: { content: "Well." } }],
    usage: { prompt_tokens: 1000, completion_tokens: 50, prompt_tokens_details: { cached_tokens: 400 } },
  },
  null,
  2,
);
/**
 * For Anthropic the 1,000 is a sum: 500 fresh tokens, 400 from the cache and 100 written to it.
 * For Google the 50 is 20 of the answer and 30 of thoughts.
 */
const TOLD = { read: 1000, cached: 400, written: 50, isEstimated: false };

async function count(
  answer: string,
  { length = answer.length, type = "text/event-stream", isCut = false } = {},
) {
  const counter = createCounter(type);
  const bytes = Buffer.from(answer);
  const passed = new Array<Buffer>();
  // Listening also sets the stream flowing; without a reader "end" would never come and the wait
  // below would hang.
  counter.stream.on("data", (piece: Buffer) => passed.push(piece));
  const ended = new Promise((resolve) => counter.stream.on("end", resolve));
  for (let at = 0; at < bytes.length; at += length) counter.stream.write(bytes.subarray(at, at + length));
  // A cut answer is never ended, so the counter's `flush` doesn't run and its figures stay an
  // estimate.
  if (!isCut) {
    counter.stream.end();
    await ended;
    expect(Buffer.concat(passed)).toEqual(bytes);
  }
  // 330 bytes at 3.3 bytes a token make the 100 that the last test expects to be read.
  return counter.figures(JSON.stringify({ messages: [{ content: "x".repeat(330) }] }));
}

it.each(Object.entries(ANSWERS))(
  "counts what %s says, wherever the answer is cut into pieces",
  async (_, answer) => {
    // Pieces of one byte also split the Chinese characters. The quoted "usage" in the first answer
    // must not count: its quotation marks are escaped there, so the counter's pattern passes it
    // by.
    for (const length of [1, 7, 64, answer.length]) expect(await count(answer, { length })).toEqual(TOLD);
  },
);

it("reads an answer that comes as a whole, also over many lines", async () => {
  expect(await count(WHOLE, { length: 10, type: "application/json" })).toEqual(TOLD);
  // Under this type nothing is read until the end. The whole then fails to parse as JSON, and the
  // counter goes through it line by line.
  expect(await count(ANSWERS.compatible!, { type: "text/plain" })).toEqual(TOLD);
});

it("takes from the words what nobody has told, as when the person stops it", async () => {
  // 660 bytes at 3.3 a token give the 200 written.
  const words = stream({ choices: [{ delta: { content: "y".repeat(660) } }] });
  const estimated = { read: 100, cached: 0, written: 200, isEstimated: true };
  expect(await count(words, { isCut: true })).toEqual(estimated);
  expect(await count(words)).toEqual(estimated);
  // The first four aren't objects, so their lines are never parsed for figures; the last is
  // parsed, but both its values count as 0.
  for (const nonsense of [null, "12", -5, 1e99, { prompt_tokens: "many", completion_tokens: null }])
    expect(await count(words + stream({ usage: nonsense }))).toEqual(estimated);
  const picture = JSON.stringify({ url: `data:image/png;base64,${"A".repeat(50_000)}` });
  // A picture has a flat price; by its bytes this one would come to more than 15,000 tokens.
  expect(createCounter().figures(picture).read).toBe(1500);
});
