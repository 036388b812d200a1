/** What a model's service meant when it refused a request, or broke an answer off. */
export interface ServiceRefusal {
  kind: "credit" | "rate" | "key" | "gone" | "tooLong" | "request" | "timeout" | "service";
  /** The service's own words; empty where it has none. */
  message: string;
  /** How long the service wants to be left alone. */
  retryAfterMs?: number;
  /** How many tokens the model reads at most, where the refusal tells. */
  windowTokens?: number;
}

interface RefusedRequest {
  status: number;
  headers?: Record<string, unknown>;
  body: string;
}

/**
 * The status alone doesn't tell "too fast" from "no credit left": services answer both by 429, and speak of plans and
 * payment also when one only has to wait. So codes come first, then a time to wait, then words.
 */
export function readRefusal({ status, headers = {}, body }: RefusedRequest): ServiceRefusal {
  const { message, codes } = told(body);
  const retryAfterMs = waitIn(headers, body, message);
  const kind = kindOf(status, message, codes, retryAfterMs !== undefined);
  const windowTokens = kind === "tooLong" ? windowIn(message) : undefined;
  return {
    kind,
    message,
    ...(retryAfterMs !== undefined && { retryAfterMs }),
    ...(windowTokens && { windowTokens }),
  };
}

/** A refusal in the middle of an answer, which began with the status 200: the status is what its code stands for. */
export function readStreamedError(error: unknown): ServiceRefusal {
  const { codes } = told(JSON.stringify({ error }));
  const known = codes
    .map((code) => STATUS_OF[code] ?? Number(code))
    .find((code) => code >= 400 && code < 600);
  return readRefusal({ status: known ?? 500, body: JSON.stringify({ error }) });
}

function kindOf(
  status: number,
  message: string,
  codes: string[],
  namesTime: boolean,
): ServiceRefusal["kind"] {
  if (status === 402 || codes.some((code) => NO_CREDIT_CODES.has(code))) return "credit";
  if (status !== 429 && status !== 404 && status < 500 && NO_CREDIT.test(message)) return "credit";
  if (status === 429 || status === 529)
    return !namesTime && !RATE.test(message) && NO_CREDIT_LEFT.test(message) ? "credit" : "rate";
  // the model has written a call wrongly, and mostly doesn't do it twice
  if (codes.includes("tool_use_failed") || /failed to call a function/i.test(message)) return "service";
  if (MODERATED.test(message)) return "request";
  if (status === 401 || status === 403 || INVALID_KEY.test(message)) return "key";
  if (status === 404 || status === 405) return "gone";
  if (status === 408 || status === 504) return "timeout";
  // servers at home say it with a 500
  if (status === 413 || codes.includes("1261") || (TOO_LONG.test(message) && !ONLY_ANSWER.test(message)))
    return "tooLong";
  return status >= 500 ? "service" : "request";
}

const NO_CREDIT_CODES = new Set([
  "insufficient_quota",
  "billing_error",
  "billing_not_active",
  "exceeded_current_quota_error",
  "insufficient_balance",
  // of a plan
  "usage_limit_reached",
  "Arrearage",
  // GLM, MiniMax, SiliconFlow
  "1113",
  "1008",
  "30001",
]);
const NO_CREDIT =
  /credit balance|(insufficient|not enough|no|any|out of) (account )?(balance|credits?|funds)|balance is (too low|insufficient)|your specified .{0,9}usage limits|arrear|余额不足|欠费/i;
const NO_CREDIT_LEFT = new RegExp(
  `${NO_CREDIT.source}|current quota|usage limit|per ?day|resource package`,
  "i",
);
/** Says that a text was refused for its content; not by whom. */
const MODERATED = /requires moderation|was flagged|flagged (for|as)/i;
const RATE = /rate.?limit|too many requests|per (second|minute)|\b(RPM|TPM)\b/i;
const INVALID_KEY =
  /(api|access).?key.{0,20}(not valid|invalid)|(invalid|incorrect).{0,10}(api|access).?key/i;
const TOO_LONG =
  /(context|prompt).{0,20}(length|window|limit|size)|too (long|many tokens)|(maximum|exceed).{0,40}tokens?\b|token limit|range of input length|reduce the length/i;

/** The limit of what the model may write, without a word about what it reads. */
const ONLY_ANSWER = /^(?!.*(context|prompt|input|messages)).*(max_\w*tokens|output)/is;

const STATUS_OF: Partial<Record<string, number>> = {
  rate_limit_error: 429,
  rate_limit_exceeded: 429,
  overloaded_error: 529,
  authentication_error: 401,
  permission_error: 403,
  not_found_error: 404,
  invalid_request_error: 400,
  context_length_exceeded: 400,
};

/** The reason in an answer: each service puts it somewhere else. */
function told(body: string): { message: string; codes: string[] } {
  let answer;
  try {
    answer = JSON.parse(body);
  } catch {
    return { message: body.startsWith("<") ? "" : body.trim().slice(0, MAX_MESSAGE), codes: [] };
  }
  // Google's comes in a list
  if (Array.isArray(answer)) [answer] = answer;
  const { error, detail, base_resp: base } = answer ?? {};
  const reason = typeof error === "object" && error ? error : answer;
  // a gateway passes on what the service behind it has said
  const behind = typeof reason?.metadata?.raw === "string" ? told(reason.metadata.raw) : null;
  const words = [behind?.message, reason?.message, error, base?.status_msg, detail, detail?.[0]?.msg];
  const message = words.find((one) => typeof one === "string" && one) ?? "";
  const own = [reason?.code, reason?.type, reason?.status, base?.status_code].filter(Boolean).map(String);
  const codes = [...own, ...(behind?.codes ?? [])];
  // Google's free use has a limit for the day: no short wait helps
  if (/"quotaId":\s*"\w*PerDay/.test(body)) codes.push("insufficient_quota");
  return { message: message.slice(0, MAX_MESSAGE), codes };
}

const MAX_MESSAGE = 500;

function waitIn(headers: Record<string, unknown>, body: string, message: string): number | undefined {
  const exact = Number(headers["retry-after-ms"]);
  if (exact > 0) return exact;
  const after = headers["retry-after"];
  if (typeof after === "string" && after) {
    const ms = Number.isFinite(Number(after)) ? Number(after) * 1000 : Date.parse(after) - Date.now();
    if (Number.isFinite(ms)) return Math.max(0, ms);
  }
  const [, named = ""] = /"retryDelay":\s*"([^"]+)"/.exec(body) ?? NAMED_WAIT.exec(message) ?? [];
  return durationOf(named) || undefined;
}

const NAMED_WAIT = /(?:again|retry) (?:in|after) (\d[\d.]* ?[a-z]+(?: ?\d[\d.]* ?[a-z]+)*)/i;

/** Reads a time such as "26s", "1m30.5s" or "20 seconds". */
function durationOf(text: string): number {
  const parts = text.matchAll(/([\d.]+) ?(ms|s|m|h)/gi);
  return [...parts].reduce((sum, [, number, unit]) => sum + Number(number) * UNITS[unit!.toLowerCase()]!, 0);
}

const UNITS: Record<string, number> = { ms: 1, s: 1_000, m: 60_000, h: 3_600_000 };

/** The smallest window with which an agent can work; a lower number is mostly something else. */
export const SMALLEST_WINDOW = 2_048;

/**
 * The size of the model's window in a refusal. Of the two numbers that such a sentence often has, the larger one is
 * that of the request.
 */
function windowIn(message: string): number | undefined {
  const named = message.matchAll(
    /(?:maximum|limit|length|allowed|size|>|\[1,)\D{0,25}?(\d[\d,]{3,})|(\d[\d,]{3,}) tokens/gi,
  );
  const numbers = [...named].map(([, a, b]) => Number((a ?? b)!.replaceAll(",", "")));
  const windows = numbers.filter((number) => number >= SMALLEST_WINDOW);
  return windows.length > 0 ? Math.min(...windows) : undefined;
}
