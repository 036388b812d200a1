import type { Prompt } from "../contracts.ts";
import type { OtherBlock, StoredMessage, TokenUsage } from "#protocol/agent/messages.ts";
import { isPicture } from "./attachments.ts";
import { showsPicture } from "../tools/result.ts";

/** Four letters of English or one Chinese character are about a token; this errs to the safe side for both. */
const BYTES_PER_TOKEN = 3.3;
/** What a picture costs, about, whatever its file weighs. */
const PICTURE_TOKENS = 1_500;
/** The system's words and the tools' descriptions, until a service has counted them; small models get fewer. */
const FRAME_TOKENS = 6_000;

/**
 * How many tokens the model will read. What a service has counted for the newest answer holds, and only what came
 * after it is estimated; after a condensation that count is too old.
 */
export function sizeOf(view: readonly StoredMessage[], countedSince: number, contextWindow: number): number {
  const last = view.findLastIndex(
    ({ usage_json: usage, created_at }) => readBy(usage) > 0 && Date.parse(created_at) > countedSince,
  );
  const answer = view[last];
  if (!answer) return Math.min(FRAME_TOKENS, contextWindow / 4) + sum(view.map(estimate));
  const results = {
    ...answer,
    content: "",
    content_blocks_json: answer.content_blocks_json?.filter(isResult) ?? [],
  };
  const counted = readBy(answer.usage_json) + (answer.usage_json?.output_tokens ?? 0);
  return counted + estimate(results) + sum(view.slice(last + 1).map(estimate));
}

/** What a whole request comes to, whatever a service counts. */
export function estimatePrompt({ system, messages, tools }: Prompt): number {
  return tokensIn(system) + tokensIn(JSON.stringify(tools)) + sum(messages.map(estimate));
}

export function estimate(message: StoredMessage): number {
  const { content = "", content_blocks_json: blocks, attachments_json: attachments = [], metadata } = message;
  const text = metadata?.model_text ?? (blocks?.length ? "" : content);
  const pictures = attachments.filter(isPicture).length * PICTURE_TOKENS;
  return pictures + tokensIn(String(text)) + sum(((blocks ?? []) as OtherBlock[]).map(estimateBlock));
}

function estimateBlock({ type, model_text, content, input, text }: OtherBlock): number {
  if (type === "image") return PICTURE_TOKENS;
  if (type === "tool_use") return tokensIn(JSON.stringify(input));
  if (type !== "tool_result") return tokensIn(String(text ?? ""));
  if (model_text === undefined && showsPicture(String(content))) return PICTURE_TOKENS;
  return tokensIn(String(model_text ?? content));
}

const isResult = ({ type }: { type: string }) => type === "tool_result";
const tokensIn = (text: string) => Math.ceil(Buffer.byteLength(text) / BYTES_PER_TOKEN);
const sum = (numbers: number[]) => numbers.reduce((total, number) => total + number, 0);

export const readBy = (usage: TokenUsage = {}) =>
  (usage.input_tokens ?? 0) + (usage.cache_read_input_tokens ?? 0) + (usage.cache_creation_input_tokens ?? 0);
