import type { LanguageModelV4Message } from "@ai-sdk/provider";
import type { ModelFailure } from "./failures.ts";

/** What a request can do without where a model's service refuses it. Which ones do stands in no list. */
export type Part = "system" | "tools" | "pictures" | "effort";

/** Refusals in the services' own words, the surest first. */
const REFUSALS: [Part, RegExp][] = [
  [
    "system",
    /\b(system|developer)\b['"`]? ?(role|message|prompt|instruction)s?\b.{0,30}\b(not|unsupported)\b|not support ['"`]?system|roles must alternate/i,
  ],
  [
    "tools",
    /tool.choice|support.{0,12}\b(tool|function)|\b(tool|function)s?( use| calling| calls?)?['"`]?( is| are)? not (supported|enabled|allowed)|tools param requires|parse grammar|roles must alternate/i,
  ],
  [
    "pictures",
    /image_url|support.{0,12}\b(image|vision|multimodal)|\b(image|vision|multimodal)( input| content)?s?['"`]?( is| are)? (not|only) supported/i,
  ],
  ["effort", /reason|effort|think/i],
];

/**
 * Which part of a refused request to leave out before the model is asked again; none where that would change nothing.
 */
export function refusedPart(
  { isRefusal, isTooLong, category, message }: ModelFailure,
  sent: ReadonlySet<Part>,
): Part | undefined {
  if (isTooLong || category !== "upstream_error") return undefined;
  return REFUSALS.find(
    ([part, words]) => sent.has(part) && words.test(message) && (isRefusal || part !== "effort"),
  )?.[0];
}

export const hasPicture = (messages: readonly LanguageModelV4Message[]): boolean =>
  messages.some(({ content }) => Array.isArray(content) && content.some(({ type }) => type === "file"));
