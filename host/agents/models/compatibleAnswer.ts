import { Readable } from "node:stream";
import type { ReadableStream as WebStream } from "node:stream/web";

/** A part of a streamed answer, as far as it is mended here. */
interface Chunk {
  choices?: { delta?: Delta; finish_reason?: string | null }[];
  error?: unknown;
}

interface Delta {
  tool_calls?: { index?: number; function?: { arguments?: unknown } }[];
  [field: string]: unknown;
}

interface WholeAnswer {
  choices?: { message?: Delta; finish_reason?: string | null }[];
  [field: string]: unknown;
}

/**
 * Many servers speak OpenAI's language, each a little differently. What they answer is brought here into the form that
 * all readers understand: one that answers whole is read like one that answers piece by piece.
 */
export async function asStream(answer: Response): Promise<Response> {
  if (answer.status !== 200 || !answer.body) return answer;
  if (/event-stream/.test(answer.headers.get("content-type") ?? ""))
    return streamed(mended(linesOf(answer.body)));
  const text = await answer.text();
  // some say it only in their lines
  if (/^\s*(data|event|:)/.test(text)) return streamed(mended(text.split(/\r?\n/)));
  const whole = parse<WholeAnswer>(text);
  // a refusal that came with the status of an answer
  if (!whole?.choices?.length) return new Response(text, { status: 502, headers: answer.headers });
  return streamed(mended([`data: ${JSON.stringify(asChunk(whole))}`, "", "data: [DONE]", ""]));
}

/**
 * Mends an answer's stream. Its end is an end also when nobody gave the reason: a connection that broke has no
 * "[DONE]".
 */
async function* mended(lines: AsyncIterable<string> | Iterable<string>): AsyncGenerator<string> {
  let isFinished = false;
  let hasCalls = false;
  for await (const line of lines) {
    const data = /^data: ?(.*)/.exec(line)?.[1];
    if (data === "[DONE]" && !isFinished) yield* told(lastChunk(hasCalls));
    const chunk = data === undefined ? null : parse<Chunk>(data);
    if (!chunk) {
      yield `${line}\n`;
      continue;
    }
    const [choice] = chunk.choices ?? [];
    hasCalls ||= Boolean(choice?.delta?.tool_calls?.length);
    isFinished ||= Boolean(choice?.finish_reason || chunk.error);
    if (typeof chunk.error === "string") chunk.error = { message: chunk.error };
    for (const { function: called } of choice?.delta?.tool_calls ?? [])
      if (called && typeof called.arguments === "object" && called.arguments)
        called.arguments = JSON.stringify(called.arguments);
    yield `data: ${JSON.stringify(chunk)}\n`;
  }
}

function* told(chunk: Chunk) {
  yield `data: ${JSON.stringify(chunk)}\n`;
  yield "\n";
}

const lastChunk = (hasCalls: boolean): Chunk => ({
  choices: [{ delta: {}, finish_reason: hasCalls ? "tool_calls" : "stop" }],
});

function asChunk({ choices = [], ...rest }: WholeAnswer): Chunk {
  const [{ message = {}, finish_reason = null } = {}] = choices;
  const tool_calls = message.tool_calls?.map((call, index) => ({ ...call, index }));
  return { ...rest, choices: [{ delta: { ...message, ...(tool_calls && { tool_calls }) }, finish_reason }] };
}

async function* linesOf(body: ReadableStream<Uint8Array>): AsyncGenerator<string> {
  const decoder = new TextDecoder();
  let rest = "";
  for await (const piece of body) {
    const lines = (rest + decoder.decode(piece, { stream: true })).split("\n");
    rest = lines.pop()!;
    for (const line of lines) yield line.replace(/\r$/, "");
  }
  if (rest) yield rest;
}

function streamed(lines: AsyncGenerator<string>): Response {
  const body = Readable.toWeb(Readable.from(lines, { objectMode: false })) as WebStream as ReadableStream;
  return new Response(body, { headers: { "content-type": "text/event-stream" } });
}

function parse<Data>(text: string): Data | null {
  try {
    const data = JSON.parse(text);
    return typeof data === "object" ? data : null;
  } catch {
    return null;
  }
}
