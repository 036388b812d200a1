import type { ImportSource } from "#protocol/host/import.ts";
import { asRecord } from "./records.ts";

/** What one line of a foreign file says, as far as Norvane knows it. */
export interface Piece {
  role?: "user" | "assistant";
  text?: string;
  tools?: string[];
  /** ISO 8601. */
  at?: string;
  cwd?: string;
}

/**
 * How each source writes its lines. None of the programs promises to keep its form: what isn't known says nothing, and
 * a file that says nothing isn't offered. Thoughts and the answers of tools stay where they are.
 */
export const READERS: Record<ImportSource, (line: Record<string, unknown>) => Piece> = {
  claude_code: readClaudeCode,
  codex: readCodex,
  colleague: (line) => readPlain(line),
  file(line) {
    const known = [readPlain(line), readClaudeCode(line), readCodex(line)];
    return known.find(({ text, tools }) => text || tools?.length) ?? known[0]!;
  },
};

/** `{"type": "user", "message": {"role", "content"}, "cwd", "timestamp"}` */
function readClaudeCode(line: Record<string, unknown>): Piece {
  const about = { ...timeOf(line["timestamp"]), ...folderOf(line["cwd"]) };
  const isSaid = line["type"] === "user" || line["type"] === "assistant";
  // it tells its agents things in the person's name
  if (!isSaid || line["isMeta"] === true || line["isCompactSummary"] === true) return about;
  return { ...about, ...wordsOf(asRecord(line["message"])) };
}

/** `{"timestamp", "type": "response_item", "payload": {"type": "message", "role", "content"}}`; once without the frame. */
function readCodex(line: Record<string, unknown>): Piece {
  const item = asRecord(line["payload"]) ?? line;
  const about = { ...timeOf(line["timestamp"]), ...folderOf(item["cwd"]) };
  if (item["type"] === "message") return { ...about, ...wordsOf(item) };
  const isCall = item["type"] === "function_call" || item["type"] === "custom_tool_call";
  const name = item["name"];
  return isCall && typeof name === "string" ? { ...about, role: "assistant", tools: [named(name)] } : about;
}

/** `{"role", "content", "created_at"}`, as many programs write it. */
const readPlain = (line: Record<string, unknown>): Piece => ({
  ...timeOf(line["created_at"] ?? line["timestamp"] ?? line["time"]),
  ...folderOf(line["cwd"]),
  ...wordsOf(line),
});

function wordsOf(message: Record<string, unknown> | null): Piece {
  const role = message?.["role"];
  if (role !== "user" && role !== "assistant") return {};
  const content = message?.["content"];
  const blocks = typeof content === "string" ? [{ text: content }] : Array.isArray(content) ? content : [];
  const texts: string[] = [];
  const tools: string[] = [];
  for (const block of blocks.map(asRecord)) {
    const { type = "text", text, name } = block ?? {};
    if (typeof text === "string" && TEXTS.includes(type as string)) texts.push(text);
    if (type === "tool_use" && typeof name === "string") tools.push(named(name));
  }
  const said = texts.filter((text) => text.trim() && !(role === "user" && BY_PROGRAM.test(text)));
  if (said.length === 0 && tools.length === 0) return {};
  return {
    role,
    ...(said.length > 0 && { text: said.join("\n\n").trim() }),
    ...(tools.length > 0 && { tools }),
  };
}

const TEXTS = ["text", "input_text", "output_text"];

/** What these programs write into a person's message. */
const BY_PROGRAM =
  /^\s*<(?:command-|local-command-|system-reminder|environment_context|user_instructions|permissions|turn_aborted)/;

const named = (tool: string) => tool.slice(0, 100);

function timeOf(value: unknown): Piece {
  const time = typeof value === "string" || typeof value === "number" ? new Date(value) : null;
  return time && !Number.isNaN(+time) ? { at: time.toISOString() } : {};
}

const folderOf = (value: unknown): Piece =>
  typeof value === "string" && value && value.length <= 4096 ? { cwd: value } : {};
