import type { CompactionStats } from "./compaction.ts";
import type { OtherBlock, StoredMessage, TokenUsage } from "./messages.ts";
import { isPicture, pictureIn, snapshotIn } from "./pictures.ts";

/** How many tokens a model reads, as host and windows count them until its service has. */

/** Four letters of English or one Chinese character are about a token; this errs to the safe side for both. */
const BYTES_PER_TOKEN = 3.3;
/** The system's words and the tools' descriptions, until a service has counted them; small models get fewer. */
export const FRAME_TOKENS = 9_700;

/**
 * How many tokens the model will read. What a service has counted for the newest answer holds, and only what came
 * after it is estimated; after a condensation that count is too old.
 */
export function sizeOf(view: readonly StoredMessage[], countedSince: number, contextWindow: number): number {
  const last = view.findLastIndex(
    ({ usage_json: usage, created_at }) => readBy(usage) > 0 && Date.parse(created_at) > countedSince,
  );
  if (last < 0) return Math.min(FRAME_TOKENS, contextWindow / 4) + sum(view.map(estimate));
  return countedFor(view[last]!) + sum(view.slice(last + 1).map(estimate));
}

/** The same for a window, which holds the end of a conversation. 0 when nothing has been counted in it. */
export function estimateContextTokens(messages: readonly StoredMessage[] = []): number {
  const last = messages.findLastIndex(
    ({ usage_json, message_kind }) => readBy(usage_json) > 0 || message_kind === "compaction_summary",
  );
  const message = messages[last];
  if (!message) return 0;
  const { stats } = (message.metadata ?? {}) as { stats?: CompactionStats };
  const counted = readBy(message.usage_json) > 0 ? countedFor(message) : (stats?.tokens_after ?? 0);
  return counted && counted + sum(messages.slice(last + 1).map(estimate));
}

/** What an answer counts, with the answers of its tools, which came afterwards. */
function countedFor(answer: StoredMessage): number {
  const results = answer.content_blocks_json?.filter(({ type }) => type === "tool_result") ?? [];
  return (
    readBy(answer.usage_json) +
    (answer.usage_json?.output_tokens ?? 0) +
    estimate({ ...answer, content: "", content_blocks_json: results })
  );
}

/** What a whole request comes to, whatever a service counts. */
export const estimatePrompt = ({
  system,
  messages,
  tools,
}: {
  system: string;
  messages: readonly StoredMessage[];
  tools: readonly object[];
}): number => tokensIn(system) + tokensIn(JSON.stringify(tools)) + sum(messages.map(estimate));

export function estimate(message: StoredMessage): number {
  const { content = "", content_blocks_json: blocks, attachments_json: attachments = [], metadata } = message;
  const text = metadata?.model_text ?? (blocks?.length ? "" : content);
  const pictures = attachments.filter(isPicture).length * estimatePicture({});
  return pictures + tokensIn(String(text)) + sum(((blocks ?? []) as OtherBlock[]).map(estimateBlockTokens));
}

function estimateBlockTokens(block: OtherBlock): number {
  const { type, model_text, content, input, text } = block;
  if (type === "image" || snapshotIn(block)) return estimatePicture({});
  if (type === "tool_use") return tokensIn(JSON.stringify(input));
  if (type !== "tool_result") return tokensIn(String(text ?? ""));
  const picture = model_text === undefined && pictureIn(String(content));
  return picture ? estimatePicture(picture) : tokensIn(String(model_text ?? content));
}

interface Size {
  width?: number;
  height?: number;
}

/** Services count pictures in two ways, and many don't say in which. */
const estimatePicture = (size: Size): number =>
  Math.max(estimateImageTokensTiled(size), estimateImageTokensByArea(size));

/** What a picture costs a model that counts squares of 512 px, once it has been scaled down to 768 px. */
export function estimateImageTokensTiled({ width, height, detail }: Size & { detail?: string }): number {
  if (detail === "low") return 85;
  if (!width || !height) return 765;
  const fitting = scaled({ width, height }, Math.min(2_048 / Math.max(width, height), 1));
  const small = scaled(fitting, Math.min(768 / Math.min(fitting.width, fitting.height), 1));
  return 85 + Math.ceil(small.width / 512) * Math.ceil(small.height / 512) * 170;
}

const MAX_SIDE = 1_568;
const MAX_AREA = 1_150_000;

export function estimateImageTokensByArea({ width, height }: Size): number {
  if (!width || !height) return 1_600;
  let size = scaled({ width, height }, Math.min(MAX_SIDE / width, MAX_SIDE / height, 1));
  const area = size.width * size.height;
  if (area > MAX_AREA) size = scaled(size, Math.sqrt(MAX_AREA / area));
  return Math.max(100, Math.ceil((size.width * size.height) / 750));
}

const scaled = ({ width, height }: Required<Size>, scale: number): Required<Size> => ({
  width: Math.max(1, Math.round(width * scale)),
  height: Math.max(1, Math.round(height * scale)),
});

export const tokensIn = (text: string) => Math.ceil(bytesIn(text) / BYTES_PER_TOKEN);

/** The length of a text in UTF-8. Nothing is written for it: conversations have millions of letters. */
function bytesIn(text: string): number {
  let bytes = text.length;
  for (let at = 0; at < text.length; at++) {
    const code = text.charCodeAt(at);
    if (code < 0x80) continue;
    // of a sign beyond the first 65,536, each half counts two
    bytes += code < 0x800 || (code >= 0xd800 && code < 0xe000) ? 1 : 2;
  }
  return bytes;
}

const sum = (numbers: number[]) => numbers.reduce((total, number) => total + number, 0);

export const readBy = (usage: TokenUsage = {}) =>
  (usage.input_tokens ?? 0) + (usage.cache_read_input_tokens ?? 0) + (usage.cache_creation_input_tokens ?? 0);
