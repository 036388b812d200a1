import { randomUUID } from "node:crypto";
import { isRecord } from "#protocol/values.ts";
import type { BlockEvent, ToolCall } from "../contracts.ts";

/**
 * Weak models, and servers that don't know their model's form, write calls as text. An answer that consists of nothing
 * else, and names tools, is those calls. Text that may become one is held back, so that nobody has to see it.
 */
export async function* readWrittenCalls(
  events: AsyncIterable<BlockEvent>,
  toolNames: readonly string[],
): AsyncGenerator<BlockEvent> {
  const held: BlockEvent[] = [];
  let text = "";
  let isPlain = toolNames.length === 0;
  try {
    for await (const event of events) {
      if (isPlain || (held.length === 0 && !startsText(event))) {
        yield event;
      } else if (event.kind === "end") {
        const calls = event.calls.length === 0 ? findCalls(text, toolNames) : [];
        if (calls.length === 0) yield* [...held.splice(0), event];
        else yield* tellCalls(calls, held.splice(0), event);
      } else {
        held.push(event);
        if (event.kind === "delta" && event.delta.type === "text_delta") text += event.delta.text;
        const isOnlyText = event.kind !== "start" || held.length === 1;
        if (isOnlyText && mayBecomeCall(text, toolNames)) continue;
        isPlain = true;
        yield* held.splice(0);
      }
    }
  } catch (error) {
    // of an answer that broke off people keep what there is
    yield* held;
    throw error;
  }
}

const startsText = (event: BlockEvent) => event.kind === "start" && event.block.type === "text";

function* tellCalls(
  calls: ToolCall[],
  [first]: BlockEvent[],
  end: Extract<BlockEvent, { kind: "end" }>,
): Generator<BlockEvent> {
  const start = first && "index" in first ? first.index : 0;
  for (const [place, { id, name, input }] of calls.entries()) {
    const index = start + place;
    yield { kind: "start", index, block: { type: "tool_use", id, name, input: {} } };
    yield { kind: "delta", index, delta: { type: "input_json_delta", partial_json: JSON.stringify(input) } };
    yield { kind: "stop", index };
  }
  yield { ...end, stopReason: "tool_use", calls };
}

const OPENINGS = ["<tool_call>", "<function=", "[TOOL_CALLS]", "```json", "```\n{", "{"];
/** A call names its tool at once; other JSON is an answer. */
const NAME_WITHIN = 100;

function mayBecomeCall(text: string, toolNames: readonly string[]): boolean {
  const start = text.trimStart();
  if (!OPENINGS.some((opening) => opening.startsWith(start) || start.startsWith(opening))) return false;
  const [, quoted, tagged] = /"name"\s*:\s*"([^"]*)"|<function=([^>]*)>/.exec(start) ?? [];
  const name = quoted ?? tagged;
  return name === undefined ? start.length < NAME_WITHIN : toolNames.includes(name);
}

function findCalls(text: string, toolNames: readonly string[]): ToolCall[] {
  const plain = text
    .trim()
    .replace(/^```\w*\s*([^]*?)\s*```$/, "$1")
    .replace(/^\[TOOL_CALLS\]/, "");
  const parts = plain.startsWith("<tool_call>")
    ? plain.split(/<\/?tool_call>/).filter((part) => part.trim())
    : [plain];
  const calls = parts.flatMap((part) => readTagged(part.trim()) ?? readJson(part));
  const areAll = calls.every((call) => call !== null && toolNames.includes(call.name));
  return areAll
    ? calls.flatMap((call) => (call ? [{ id: `written_${randomUUID().slice(0, 8)}`, ...call }] : []))
    : [];
}

type Written = Pick<ToolCall, "name" | "input">;

/** `<function=read_file><parameter=path>a.ts</parameter></function>`, or with JSON between the tags. */
function readTagged(text: string): Written | null {
  const [, name, body = ""] = /^<function=([^>]+)>([^]*?)(?:<\/function>)?$/.exec(text) ?? [];
  if (!name) return null;
  const parameters = [...body.matchAll(/<parameter=([^>]+)>\n?([^]*?)\n?<\/parameter>/g)];
  const input = parameters.length > 0 ? parameters.map(([, key, value]) => [key, value]) : null;
  return { name, input: input ? Object.fromEntries(input) : (asObject(body) ?? {}) };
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
