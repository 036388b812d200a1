import type { Figures } from "../billing/use.ts";

export type Tokens = Omit<Figures, "isEstimated">;

/** What a service says of an answer's size, wherever it puts it; nothing where it doesn't count. */
export function readFigures(answer: unknown): Tokens | null {
  const { usage, usageMetadata, response, message, choices } = (answer ?? {}) as ServiceAnswer;
  const told = usage ?? usageMetadata ?? response?.usage ?? message?.usage ?? choices?.[0]?.usage;
  if (!told || typeof told !== "object") return null;
  const input = count(told.prompt_tokens ?? told.input_tokens ?? told.promptTokenCount);
  const details = told.prompt_tokens_details ?? told.input_tokens_details;
  // only Anthropic leaves out of the first figure what the cache holds
  const again = count(told.cache_read_input_tokens);
  const read = input + again + count(told.cache_creation_input_tokens);
  return {
    read,
    cached: Math.min(read, again || count(details?.cached_tokens ?? told.cachedContentTokenCount)),
    written:
      count(told.completion_tokens ?? told.output_tokens) ||
      count(told.candidatesTokenCount) + count(told.thoughtsTokenCount),
  };
}

/** About as many tokens as these words have, of which only the bytes are known. */
export const tokensOf = (bytes: number): number => Math.ceil(bytes / 3.3);

/** About how much a model reads for this request. */
export function estimateRead(body: unknown): number {
  if (typeof body === "string")
    return PICTURE.test(body) ? PICTURE_TOKENS : tokensOf(Buffer.byteLength(body));
  if (typeof body !== "object" || body === null) return 0;
  return Object.values(body).reduce((sum: number, value) => sum + estimateRead(value), 0);
}

const PICTURE_TOKENS = 1_500;
/** Finds pictures in a request, also without their address, as some services want them. */
const PICTURE = /^(data:[\w/+.-]+;base64,|[A-Za-z0-9+/]{2000})/;

type Told = Record<string, unknown> & {
  prompt_tokens_details?: { cached_tokens?: unknown } | null;
  input_tokens_details?: { cached_tokens?: unknown } | null;
};

interface ServiceAnswer {
  usage?: Told;
  usageMetadata?: Told;
  response?: { usage?: Told };
  message?: { usage?: Told };
  choices?: { usage?: Told }[];
}

const MOST = 100_000_000;

const count = (value: unknown): number =>
  typeof value === "number" && value > 0 && value <= MOST ? Math.round(value) : 0;
