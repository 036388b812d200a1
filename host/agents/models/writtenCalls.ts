import { randomUUID } from "node:crypto";
import { isRecord } from "#protocol/values.ts";
import type { BlockEvent, ToolCall } from "../contracts.ts";

/**
 * Weak models, and servers that don't know their model's form, write calls as text. What an answer ends with, and names
 * tools, is those calls. Text that may become one is held back, so that nobody has to see it.
 */
export async function* readWrittenCalls(
  events: AsyncIterable<BlockEvent>,
  toolNames: readonly string[],
): AsyncGenerator<BlockEvent> {
  if (toolNames.length === 0) return yield* events;
  /** The text that grows now: what of it nobody has seen yet. */
  let open: { index: number; held: string; isSeen: boolean; stop?: BlockEvent } | undefined;
  let highest = -1;
  try {
    for await (const event of events) {
      if (event.kind === "end") {
        const calls = open && event.calls.length === 0 ? findCalls(open.held, toolNames) : [];
        if (calls.length === 0) yield* [...release(), event];
        else {
          if (open!.isSeen && open!.stop) yield open!.stop;
          yield* tellCalls(calls, open!.isSeen ? highest + 1 : open!.index, event);
        }
        open = undefined;
        continue;
      }
      highest = Math.max(highest, event.index);
      if (event.kind === "start") {
        // one that begins anew takes the place of what it was
        if (open?.index !== event.index) yield* release();
        open = undefined;
        if (event.block.type === "text") open = { index: event.index, held: "", isSeen: false };
        else yield event;
      } else if (!open || event.index !== open.index) {
        yield event;
      } else if (event.kind === "stop") {
        open.stop = event;
      } else if (event.delta.type === "text_delta") {
        open.held += event.delta.text;
        yield* show(startOfCall(open.held, !open.isSeen, toolNames));
      }
    }
  } catch (error) {
    // of an answer that broke off people keep what there is
    yield* release();
    throw error;
  }

  function* show(length: number): Generator<BlockEvent> {
    if (!open || length === 0) return;
    const { index, held, isSeen } = open;
    if (!isSeen) yield { kind: "start", index, block: { type: "text", text: "" } };
    yield { kind: "delta", index, delta: { type: "text_delta", text: held.slice(0, length) } };
    open.held = held.slice(length);
    open.isSeen = true;
  }

  function* release(): Generator<BlockEvent> {
    if (!open) return;
    yield* show(open.held.length);
    if (open.isSeen && open.stop) yield open.stop;
    open = undefined;
  }
}

function* tellCalls(
  calls: ToolCall[],
  start: number,
  end: Extract<BlockEvent, { kind: "end" }>,
): Generator<BlockEvent> {
  for (const [place, { id, name, input }] of calls.entries()) {
    const index = start + place;
    yield { kind: "start", index, block: { type: "tool_use", id, name, input: {} } };
    yield { kind: "delta", index, delta: { type: "input_json_delta", partial_json: JSON.stringify(input) } };
    yield { kind: "stop", index };
  }
  yield { ...end, stopReason: "tool_use", calls };
}

/** Marks that mean a call wherever they stand. */
const MARKS = ["<tool_call>", "<function=", "[TOOL_CALLS]", "<|python_tag|>"];
/** Beginnings that can be anything; as a whole answer they are mostly a call. */
const OPENINGS = [...MARKS, "```json", "```\n{", "{"];
/** How far into JSON a call names its tool: it does so at once; other JSON is an answer. */
const NAME_WITHIN = 100;

/** Where the text may turn into a call; its length if nowhere. */
function startOfCall(text: string, isWhole: boolean, toolNames: readonly string[]): number {
  if (isWhole && mayBecomeCall(text.trimStart(), OPENINGS, toolNames)) return 0;
  for (let at = text.search(/[<[]/); at >= 0 && at < text.length; at++)
    if (mayBecomeCall(text.slice(at), MARKS, toolNames)) return at;
  return text.length;
}

function mayBecomeCall(start: string, openings: readonly string[], toolNames: readonly string[]): boolean {
  if (!openings.some((opening) => opening.startsWith(start) || start.startsWith(opening))) return false;
  const [, ...names] =
    /"name"\s*:\s*"([^"]*)"|<function=([^>]*)>|^\[TOOL_CALLS\]\s*(\w+)[[{]/.exec(start) ?? [];
  const name = names.find((one) => one !== undefined);
  return name === undefined ? start.length < NAME_WITHIN : toolNames.includes(name);
}

/**
 * Finds calls of tools in an answer's text. What stands behind the last of them is made up: the model has not heard
 * their answers yet.
 */
function findCalls(text: string, toolNames: readonly string[]): ToolCall[] {
  const plain = text
    .trim()
    .replace(/^<\|python_tag\|>/, "")
    .replace(/^```\w*\s*([^]*?)\s*```$/, "$1");
  const marked = MARKED.flatMap((pattern) => [...plain.matchAll(pattern)].map(([, call]) => call!.trim()));
  const parts = marked.length > 0 ? marked : [plain];
  const calls = parts.flatMap((part) => readTagged(part) ?? readNamed(part) ?? readJson(part));
  const areAll = calls.every((call) => call !== null && toolNames.includes(call.name));
  return areAll
    ? calls.flatMap((call) => (call ? [{ id: `written_${randomUUID().slice(0, 8)}`, ...call }] : []))
    : [];
}

const MARKED = [
  /<tool_call>([^]*?)(?:<\/tool_call>|(?=<tool_call>)|$)/g,
  /(?<!<tool_call>\s*)(<function=[^>]+>[^]*?(?:<\/function>|$))/g,
  /\[TOOL_CALLS\]([^]*?)(?=\[TOOL_CALLS\]|$)/g,
];

type Written = Pick<ToolCall, "name" | "input">;

/** `<function=read_file><parameter=path>a.ts</parameter></function>`, or with JSON between the tags. */
function readTagged(text: string): Written | null {
  const [, name, body = ""] = /^<function=([^>]+)>([^]*?)(?:<\/function>)?$/.exec(text) ?? [];
  if (!name) return null;
  const parameters = [...body.matchAll(/<parameter=([^>]+)>\n?([^]*?)\n?<\/parameter>/g)];
  const input = parameters.length > 0 ? parameters.map(([, key, value]) => [key, value]) : null;
  return { name, input: input ? Object.fromEntries(input) : (asObject(body) ?? {}) };
}

/** `read_file[ARGS]{"path": "a.ts"}` */
function readNamed(text: string): Written | null {
  const [, name = "", body = ""] = /^(\w+)\s*(?:\[ARGS\])?\s*(\{[^]*\})$/.exec(text) ?? [];
  const input = asObject(body);
  return input && { name, input };
}

/** `{"name": "read_file", "arguments": {"path": "a.ts"}}`, or several in a list. */
function readJson(text: string): (Written | null)[] {
  const read = parse(text);
  return (Array.isArray(read) ? read : [read]).map((one) => {
    const { name, arguments: given, parameters = given, input = parameters } = one?.function ?? one ?? {};
    const found = asObject(input);
    return typeof name === "string" && found ? { name, input: found } : null;
  });
}

function asObject(value: unknown): Record<string, unknown> | null {
  const read = typeof value === "string" ? parse(value) : value;
  return isRecord(read) ? read : null;
}

function parse(text: string) {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}
