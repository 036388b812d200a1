// A model server that says what its script says: for tests, measurements and demonstrations without a key or network.
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";

/** What the server does for one request, in this order. */
export type Turn = Step[] | { status: number; error: string; retryAfter?: number };

/**
 * The two bare strings must be compared before the others are looked into, since the "in" operator
 * throws on a string. The object steps are told apart by the key that they carry, and "call" is
 * what remains after the rest, with either "input" or "rawInput" beside it.
 */
export type Step =
  | { text: string }
  | { reasoning: string }
  /** A call whose arguments arrive in pieces, as models send them. */
  | { call: string; input: unknown; id?: string }
  /** Arguments as they come, also broken ones. */
  | { call: string; rawInput: string; id?: string }
  | { usage: { prompt_tokens: number; completion_tokens: number; cached_tokens?: number } }
  | { wait: number }
  /** A pause until the test says that it goes on. */
  | { until: Promise<unknown> }
  /** A line that is no JSON. */
  | { garbage: string }
  /** The connection ends here, without a word. */
  | "cut"
  /** The answer stops there, and the connection stays. */
  | "hang"
  | { finish: "stop" | "length" | "content_filter" };

export interface ModelRequest {
  model: string;
  messages: { role: string; content: unknown; tool_calls?: unknown[]; tool_call_id?: string }[];
  tools?: { function: { name: string; description?: string; parameters?: unknown } }[];
  [field: string]: unknown;
}

/** The turns one after the other, or a function that answers by what was asked. */
export type Script = Turn[] | ((request: ModelRequest, number: number) => Turn);

export type ScriptedServer = Awaited<ReturnType<typeof startScriptedServer>>;

interface Settings {
  script?: Script;
  port?: number;
  models?: { id: string; max_model_len?: number }[];
  /** What the model calls every conversation. */
  title?: string;
  /** How long each piece of text is. */
  pieceLength?: number;
  /** How long the pause between two pieces is. */
  pieceDelayMs?: number;
}

const DEFAULT_MODELS = [{ id: "scripted", max_model_len: 128_000 }];

/**
 * Starts listening and resolves with the address, the recorded requests and two controls. Handlers
 * read the script anew for each request, so play() can swap it while the server runs. The caller
 * has to call close(), or the open port keeps the process alive.
 */
export async function startScriptedServer(settings: Settings = {}) {
  const { models = DEFAULT_MODELS, title = "A scripted task", pieceLength = 12, pieceDelayMs = 0 } = settings;
  let script = settings.script ?? answerByWords;
  // Grows by one for each chat request that isn't for a title. Its length numbers the requests,
  // names the answers and tells play() where a new script begins, so nothing may be removed from
  // it.
  const requests: { body: ModelRequest; headers: IncomingMessage["headers"]; closedEarly: boolean }[] = [];

  const server = createServer(async (incoming, response) => {
    // The host is only there to make a relative path parse. With the leading /v1 taken off,
    // /v1/models and /models lead to the same answer.
    const path = new URL(incoming.url ?? "/", "http://models").pathname.replace(/^\/v1/, "");
    if (incoming.method === "GET" && path === "/models") return sendJson(response, 200, { data: models });
    if (incoming.method !== "POST" || path !== "/chat/completions")
      return sendJson(response, 404, { error: { message: `No such path: ${path}` } });

    const body = JSON.parse(await readText(incoming)) as ModelRequest;
    // comes beside the first answer, at any moment, and so takes no turn of the script
    if (isForTitle(body)) return sendJson(response, 200, wholeAnswer(body, [{ text: title }]));
    const record = { body, headers: incoming.headers, closedEarly: false };
    // The "close" event also comes after a complete answer, and writableEnded tells the two apart:
    // it is true once end() was called. So a "cut", or a client that leaves during a "hang", is
    // recorded as closed early.
    response.on("close", () => (record.closedEarly = !response.writableEnded));
    // push() returns the new length, so the first request gets number 0 and the first turn. The
    // number is taken after the body has been read: of two requests at once, the one whose body is
    // complete first comes first.
    const number = requests.push(record) - 1;
    const turn = (typeof script === "function" ? script(body, number) : script[number]) ?? [
      { text: "The script has ended." },
    ];
    // A turn that is no list is a refusal with an HTTP status. The retry-after header has to be
    // set before sendJson, which sends the head.
    if (!Array.isArray(turn)) {
      if (turn.retryAfter !== undefined) response.setHeader("retry-after", turn.retryAfter);
      return sendJson(response, turn.status, { error: { message: turn.error } });
    }
    // Without a stream the answer goes out in one piece. Only "until" steps hold it back; "wait",
    // "cut" and "hang" change nothing here, and wholeAnswer takes just the texts and the calls
    // from the turn.
    if (body.stream === false || body.stream === undefined) {
      for (const step of turn) if (typeof step === "object" && "until" in step) await step.until;
      return sendJson(response, 200, wholeAnswer(body, turn));
    }
    await play(response, body, turn);
  });

  async function play(response: ServerResponse, { model }: ModelRequest, steps: Step[]): Promise<void> {
    response.writeHead(200, { "content-type": "text/event-stream", "cache-control": "no-cache" });
    const id = `answer-${requests.length}`;
    let calls = 0;
    let reason: string | undefined;
    // What stands in "rest" is spread last and so replaces the fields above it. The closing chunk
    // uses this to put its own choices, with a finish reason, in place of the usual ones.
    const send = (delta: object, rest: object = {}) =>
      write(response, {
        id,
        object: "chat.completion.chunk",
        created: 0,
        model,
        choices: [{ index: 0, delta, finish_reason: null }],
        ...rest,
      });
    // Cuts a text into pieces: 30 characters at a length of 12 go out as 12, 12 and 6. An empty
    // text sends nothing. The check for a destroyed response ends the loop when the client leaves
    // during a pause.
    const sendPieces = async (text: string, toDelta: (piece: string) => object) => {
      for (let at = 0; at < text.length && !response.destroyed; at += pieceLength) {
        send(toDelta(text.slice(at, at + pieceLength)));
        if (pieceDelayMs > 0) await wait(pieceDelayMs);
      }
    };

    send({ role: "assistant", content: "" });
    for (const step of steps) {
      if (response.destroyed) return;
      if (step === "cut") return void response.destroy();
      // Returns without end(), so the client goes on waiting until it gives up or close() drops
      // the connection.
      if (step === "hang") return;
      if ("wait" in step) await wait(step.wait);
      else if ("until" in step) await step.until;
      else if ("text" in step) await sendPieces(step.text, (content) => ({ content }));
      else if ("reasoning" in step)
        await sendPieces(step.reasoning, (reasoning_content) => ({ reasoning_content }));
      else if ("garbage" in step) response.write(`data: ${step.garbage}\n\n`);
      else if ("finish" in step) reason = step.finish;
      else if ("usage" in step) write(response, { id, model, choices: [], usage: usageOf(step.usage) });
      else {
        // The index ties the pieces of one call together. Id and name are sent once, with empty
        // arguments, and the chunks after it bring only the index and a piece of the arguments,
        // which need not be valid JSON by itself.
        const index = calls++;
        const callId = step.id ?? `call_${requests.length}_${index}`;
        send({
          tool_calls: [{ index, id: callId, type: "function", function: { name: step.call, arguments: "" } }],
        });
        await sendPieces(argumentsOf(step), (piece) => ({
          tool_calls: [{ index, function: { arguments: piece } }],
        }));
      }
    }
    // A "finish" step only sets the reason and doesn't end the turn, so steps after it still play.
    // Without one, a turn with at least one call ends with "tool_calls" and another with "stop".
    send(
      {},
      { choices: [{ index: 0, delta: {}, finish_reason: reason ?? (calls > 0 ? "tool_calls" : "stop") }] },
    );
    response.end("data: [DONE]\n\n");
  }

  // Port 0 lets the system choose a free one, so several servers can run side by side. The address
  // can be read only once the server listens, hence the wait.
  await new Promise<void>((resolve) => server.listen(settings.port ?? 0, "127.0.0.1", resolve));
  return {
    /** The service's address; ends in /v1, as people enter it. */
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    requests,
    /** Plays another script from the next request on; its first turn is the first of the new script. */
    play(next: Script) {
      const before = requests.length;
      // Requests are counted on, not from 0 again: after three of them, the next has number 3 and
      // gets next[3 - 3], the first turn. Past the end of a list comes an empty turn, which
      // streams as an answer without text. A function is given the number that counts on.
      script = typeof next === "function" ? next : (_request, number) => next[number - before] ?? [];
    },
    async close() {
      // close() waits for connections that are still open, and one left by a "hang" would never
      // end by itself. So they are dropped first.
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}

const isForTitle = ({ messages, stream }: ModelRequest) =>
  !stream && textOf(messages.at(-1)?.content).startsWith("Name the task");

/** Without a script: "read X" reads, "run X" runs, a tool's result is repeated, anything else is answered. */
function answerByWords({ messages, tools = [] }: ModelRequest): Turn {
  const last = messages.at(-1);
  if (last?.role === "tool") return [{ text: `Done. ${textOf(last.content).slice(0, 200)}` }];
  const text = textOf(last?.content);
  // The match ignores case, and its rest runs over line breaks to the end of the text: "Please
  // read notes.md" gives "read" and "notes.md". The word boundary keeps "thread x" from counting.
  // Without a match both are empty, and the text is just repeated.
  const [, verb = "", rest = ""] = /\b(read|run)\s+(.+)/is.exec(text) ?? [];
  const offers = (name: string) => tools.some((tool) => tool.function.name === name);
  if (verb.toLowerCase() === "read" && offers("read_file"))
    return [{ call: "read_file", input: { path: rest.trim() } }];
  if (verb.toLowerCase() === "run" && offers("run_terminal_command"))
    return [{ call: "run_terminal_command", input: { command: rest.trim() } }];
  return [{ text: `You said: ${text}` }];
}

export function textOf(content: unknown): string {
  if (typeof content === "string") return content;
  if (!Array.isArray(content)) return "";
  return content.map((part: { text?: string }) => part.text ?? "").join("");
}

function wholeAnswer({ model }: ModelRequest, steps: Step[]) {
  const parts = steps.filter((step) => typeof step === "object");
  // The default id counts all object steps, not just the calls: a text followed by a call makes
  // that call "call_1".
  const tool_calls = parts.flatMap((step, index) =>
    "call" in step
      ? [
          {
            id: step.id ?? `call_${index}`,
            type: "function",
            function: { name: step.call, arguments: argumentsOf(step) },
          },
        ]
      : [],
  );
  const content = parts.map((step) => ("text" in step ? step.text : "")).join("");
  return {
    id: "answer",
    object: "chat.completion",
    created: 0,
    model,
    choices: [
      {
        index: 0,
        message: { role: "assistant", content, ...(tool_calls.length > 0 && { tool_calls }) },
        finish_reason: tool_calls.length > 0 ? "tool_calls" : "stop",
      },
    ],
    usage: usageOf({ prompt_tokens: 10, completion_tokens: 5 }),
  };
}

function usageOf(usage: { prompt_tokens: number; completion_tokens: number; cached_tokens?: number }) {
  const { prompt_tokens, completion_tokens, cached_tokens } = usage;
  return {
    prompt_tokens,
    completion_tokens,
    total_tokens: prompt_tokens + completion_tokens,
    ...(cached_tokens !== undefined && { prompt_tokens_details: { cached_tokens } }),
  };
}

/**
 * Raw arguments go out untouched, even when empty or broken. Others become JSON, with {} where
 * there is no input.
 */
const argumentsOf = (step: { input?: unknown; rawInput?: string }) =>
  step.rawInput ?? JSON.stringify(step.input ?? {});

const write = (response: ServerResponse, data: object) => response.write(`data: ${JSON.stringify(data)}\n\n`);
const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

async function readText(incoming: IncomingMessage): Promise<string> {
  const parts: Buffer[] = [];
  // Joined as bytes and decoded once, as a character of several bytes may be split between two
  // parts.
  for await (const part of incoming) parts.push(part as Buffer);
  return Buffer.concat(parts).toString("utf8");
}

function sendJson(response: ServerResponse, status: number, data: object): void {
  response.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(data));
}

// by hand: node tests/models/scriptedServer.ts [port]
if (import.meta.main) {
  const { url } = await startScriptedServer({ port: Number(process.argv[2]) || 0, pieceDelayMs: 20 });
  console.log(`A model that answers by simple words: ${url}`);
}
