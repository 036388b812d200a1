import { expect, it } from "vitest";
import { readRefusal, readStreamedError, type ServiceRefusal } from "./serviceRefusal.ts";

const openai = (message: string, code?: string) => ({ error: { message, ...(code && { code }) } });
const google = (quotaId: string) => ({
  error: {
    code: 429,
    status: "RESOURCE_EXHAUSTED",
    message:
      "You exceeded your current quota, please check your plan and billing details. Please retry in 26s.",
    details: [{ violations: [{ quotaId }] }, { retryDelay: "26.5s" }],
  },
});

/** Refusals as the services send them. */
const ANSWERS: [service: string, status: number, body: unknown, expected: Partial<ServiceRefusal>][] = [
  [
    "OpenAI, a small account",
    429,
    openai(
      "Rate limit reached (RPM): Limit 3, Used 3. Please try again in 20s. Add a payment method to increase your rate limit.",
      "rate_limit_exceeded",
    ),
    { kind: "rate", retryAfterMs: 20_000 },
  ],
  [
    "OpenAI, an empty account",
    429,
    openai(
      "You exceeded your current quota, please check your plan and billing details.",
      "insufficient_quota",
    ),
    { kind: "credit" },
  ],
  [
    "the same by a relay that drops codes",
    429,
    openai("You exceeded your current quota, please check your plan and billing details."),
    { kind: "credit" },
  ],
  ["Google, too fast", 429, [google("RequestsPerMinute")], { kind: "rate", retryAfterMs: 26_500 }],
  ["Google, the day’s quota", 429, google("GenerateRequestsPerDayPerProject"), { kind: "credit" }],
  ["Groq", 429, openai("… Please try again in 1m5.5s."), { kind: "rate", retryAfterMs: 65_500 }],
  [
    "Anthropic, overloaded",
    529,
    { error: { type: "overloaded_error", message: "Overloaded" } },
    { kind: "rate" },
  ],
  ["Anthropic, empty", 400, openai("Your credit balance is too low to access the API."), { kind: "credit" }],
  ["GLM, empty", 429, openai("Insufficient balance or no resource package", "1113"), { kind: "credit" }],
  ["Kimi, empty", 403, openai("Insufficient balance"), { kind: "credit" }],
  [
    "Anthropic, a limit of the person's own",
    400,
    openai("You have reached your specified API usage limits. You will regain access on 2026-02-01."),
    { kind: "credit" },
  ],
  [
    "OpenRouter, words that its moderators don't pass on",
    403,
    openai('openai/gpt-5 requires moderation. Your input was flagged for "violence"'),
    { kind: "request" },
  ],
  ["a wrong key", 401, openai("Incorrect API key provided"), { kind: "key" }],
  ["Google, a wrong key", 400, openai("API key not valid. Please pass a valid API key."), { kind: "key" }],
  [
    "Kimi, too long",
    400,
    openai("Invalid request: Your request exceeded model token limit: 8192 (requested: 9030)"),
    { kind: "tooLong", windowTokens: 8192 },
  ],
  [
    "Anthropic, too long",
    400,
    openai("prompt is too long: 208,310 tokens > 200,000 maximum"),
    { kind: "tooLong", windowTokens: 200_000 },
  ],
  [
    "Qwen, too long",
    400,
    openai("Range of input length should be [1, 30720]"),
    { kind: "tooLong", windowTokens: 30_720 },
  ],
  [
    "xAI, too long",
    400,
    {
      code: "Client specified an invalid argument",
      error: "This model's maximum prompt length is 131072 but the request contains 140000 tokens.",
    },
    { kind: "tooLong", windowTokens: 131_072 },
  ],
  ["GLM, too long", 400, openai("Prompt 超长", "1261"), { kind: "tooLong" }],
  [
    "a name that holds a year",
    400,
    openai("The context window of gpt-4o-2024-08-06 is full."),
    { kind: "tooLong" },
  ],
  ["too much to write", 400, openai("max_tokens exceeds the maximum of 8192 tokens"), { kind: "request" }],
  [
    "Mistral",
    422,
    { detail: [{ type: "extra_forbidden", msg: "Extra inputs are not permitted" }] },
    { kind: "request", message: "Extra inputs are not permitted" },
  ],
  [
    "OpenRouter, which passes on what a service has said",
    400,
    {
      error: {
        message: "Provider returned error",
        code: 400,
        metadata: { raw: '{"error":{"message":"prompt is too long: 9,000 tokens > 8,192 maximum"}}' },
      },
    },
    { kind: "tooLong", windowTokens: 8192 },
  ],
  [
    "Groq, a call written wrongly",
    400,
    openai("Failed to call a function.", "tool_use_failed"),
    { kind: "service" },
  ],
  ["a proxy’s page", 502, "<html>Bad gateway</html>", { kind: "service", message: "" }],
  ["plain words", 500, "out of memory", { kind: "service", message: "out of memory" }],
];

it.each(ANSWERS)("understands %s", (_service, status, body, expected) => {
  const refusal = readRefusal({ status, body: typeof body === "string" ? body : JSON.stringify(body) });
  expect(refusal).toMatchObject(expected);
  if (expected.kind === "tooLong") expect(refusal.windowTokens).toBe(expected.windowTokens);
});

it.each([
  [{ "retry-after": "2" }, 2_000],
  [{ "retry-after-ms": "150", "retry-after": "1" }, 150],
  [{ "retry-after": new Date(Date.now() + 60_000).toUTCString() }, expect.closeTo(60_000, -4)],
  [{}, undefined],
])("reads the wait of %j", (headers, expected) =>
  expect(readRefusal({ status: 429, headers, body: "{}" }).retryAfterMs).toEqual(expected),
);

it.each([
  [
    { code: 502, message: "Provider disconnected" },
    { kind: "service", message: "Provider disconnected" },
  ],
  ["out of memory", { kind: "service", message: "out of memory" }],
  [{ type: "overloaded_error", message: "Overloaded" }, { kind: "rate" }],
  [{ code: "context_length_exceeded", message: "Too much context length" }, { kind: "tooLong" }],
])("understands %j in the middle of an answer", (error, expected) =>
  expect(readStreamedError(error)).toMatchObject(expected),
);
