import { isBytes } from "#protocol/host/frames.ts";
import { shorten } from "#protocol/shorten.ts";
import { redactUrl } from "./redaction.ts";

/** One line of the call log. */
export interface CallRecord {
  channel: string;
  status: "ok" | "legacy" | "error";
  trace_id?: string;
  error_code?: string;
  error_message?: string;
  duration_ms: number;
  args_summary: string;
  result_summary?: string;
  /** When the call began, in milliseconds since 1970. */
  timestamp: number;
}

const MAX_RECORDS = 300;
const MAX_SUMMARY_LENGTH = 160;

/** The page's last calls to the host; the diagnostics bundle takes them along. */
export function createCallLog() {
  const records: CallRecord[] = [];
  return {
    add(record: CallRecord) {
      records.push(record);
      if (records.length > MAX_RECORDS) records.shift();
    },
    recent: (): readonly CallRecord[] => records,
  };
}

export type CallLog = ReturnType<typeof createCallLog>;

/**
 * The shape of a value with its ids and kinds. What people write must not end up in a log, so texts of several words
 * count by their length.
 */
export function summarize(value: unknown, depth = 0): string {
  return shorten(describe(value, depth), MAX_SUMMARY_LENGTH);
}

const ONE_WORD = /^\S{0,64}$/;
const MAX_MEMBERS = 8;

function describe(value: unknown, depth: number): string {
  if (typeof value === "string") {
    return ONE_WORD.test(value) ? JSON.stringify(redactUrl(value)) : `<text of ${value.length}>`;
  }
  if (typeof value !== "object" || value === null) return String(value);
  if (Array.isArray(value)) {
    if (depth > 1) return `<list of ${value.length}>`;
    const rest = value.length > MAX_MEMBERS ? ", …" : "";
    return `[${value
      .slice(0, MAX_MEMBERS)
      .map((element) => describe(element, depth + 1))
      .join(", ")}${rest}]`;
  }
  if (depth > 1) return "{…}";
  if (isBytes(value)) return `<${value.byteLength} bytes>`;
  const members = Object.entries(value).slice(0, MAX_MEMBERS);
  return `{${members.map(([name, member]) => `${name}: ${describe(member, depth + 1)}`).join(", ")}}`;
}
