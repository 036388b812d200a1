/*
 * Turns a conversation's details into a labelled text block, and finds such blocks in a text
 * again. Writer and reader share no table of labels: what buildConversationReference writes must
 * match the patterns and label names that readLines looks up, so both have to change together. On
 * the way back, parseConversationReference takes the first block, takeOutReferences repeats that
 * until none is found, and extractConversationReference turns the results into message blocks by
 * way of contextRefFromReference. Nothing is kept between calls.
 */
import type { ContentBlock, StoredMessage } from "#protocol/agent/messages.ts";
import type { ChatSession } from "#protocol/api/chat.ts";
import { shorten } from "#protocol/shorten.ts";
import i18n from "#src/services/i18n.ts";
import { blockFromContextRef } from "./contextReferences.ts";
import type { ComposerContextRef } from "./types.ts";

/**
 * What points to another conversation, as a text that can be carried anywhere: copied from its menu, pasted into a
 * composer. The labels are the same in every language, and no path of this computer is in it.
 */

export interface ConversationReferenceInput {
  /**
   * The one detail that is required; when it is blank, no reference is written at all.
   */
  threadId: string;
  title?: string | undefined;
  preview?: string | null | undefined;
  organizationId?: string | undefined;
  organizationName?: string | undefined;
  spaceId?: string | undefined;
  spaceName?: string | undefined;
  lastMessageAt?: string | null | undefined;
  createdAt?: string | undefined;
  messageCount?: number | undefined;
  timeZone?: string | undefined;
}

const PREVIEW_LENGTH = 300;

export function buildConversationReference(input: ConversationReferenceInput): string {
  const { title, preview, messageCount, lastMessageAt, createdAt, timeZone } = input;
  const threadId = input.threadId.trim();
  if (!threadId) return "";
  const words = preview?.trim() ?? "";
  // The label follows the time that is used: without a last message it is the time of creation,
  // and the line says so.
  const since = lastMessageAt ? "最后活动：" : "创建时间：";
  const time = lastMessageAt || createdAt;
  // The filter drops undefined and false but keeps empty strings, which are the blank lines of the
  // layout. The preview has to stand last in its section, as the reader takes everything up to the
  // next "## " for a part of it.
  return [
    "<conversation_reference>",
    "[系统说明] 用户从另一段对话复制了这段引用，希望你了解那边发生了什么。把 archive 当隐式记忆，按需读取以恢复细节；不要复述读取动作，也不要在面向用户的回复里暴露 archive 绝对路径（输出纪律同 `<platform_data>`）。",
    "",
    "## 对话概要",
    title?.trim() && `标题：       ${title.trim()}`,
    messageCount !== undefined && `消息数：     ${messageCount}`,
    time && `${since}   ${formatReferenceTimestamp(time, timeZone)}`,
    words && `预览：       ${shorten(words, PREVIEW_LENGTH)}`,
    "",
    "## 定位（源对话运行时）",
    `组织：       ${named(input.organizationName, input.organizationId)}`,
    `工作空间：  ${named(input.spaceName, input.spaceId)}`,
    `会话：       ${threadId}`,
    "",
    "## Archive（源对话隐式记忆）",
    `    archive/${threadId}/`,
    "      ├── messages.jsonl   完整对话记录",
    `    tool-logs/${threadId}/   每次工具调用的完整输出`,
    "",
    "需要回忆源对话细节时，使用当前实际可用的本地读取能力访问上述文件。",
    "</conversation_reference>",
  ]
    .filter((line) => typeof line === "string")
    .join("\n");
}

export const conversationReferenceForSession = (
  session: ChatSession,
  place: Pick<ConversationReferenceInput, "organizationId" | "organizationName" | "spaceId" | "spaceName">,
): string =>
  buildConversationReference({
    ...place,
    threadId: session.id,
    title: session.title,
    preview: session.last_message_preview,
    lastMessageAt: session.last_message_at,
    messageCount: session.message_count,
    createdAt: session.created_at,
    timeZone: Intl.DateTimeFormat().resolvedOptions().timeZone,
  });

/** A time as "2027-01-01 16:20 (UTC+8)", by the person's own clock. */
export function formatReferenceTimestamp(value: string | undefined, timeZone?: string): string {
  if (!value) return "";
  const instant = Date.parse(value);
  if (Number.isNaN(instant)) return value;
  // Stays the instant itself if the zone is refused below, which gives an offset of 0 and so a
  // time in UTC.
  let wallClock = instant;
  try {
    const formatter = new Intl.DateTimeFormat("en-US", {
      timeZone,
      hourCycle: "h23",
      year: "numeric",
      month: "2-digit",
      day: "2-digit",
      hour: "2-digit",
      minute: "2-digit",
      second: "2-digit",
    });
    const parts = Object.fromEntries(
      formatter.formatToParts(instant).map((part) => [part.type, +part.value]),
    );
    const { year, month, day, hour, minute, second } = parts;
    // The zone's clock is read as though it were UTC, so that its distance from the instant is the
    // offset. An hour given as 24 counts as 0.
    wallClock = Date.UTC(year!, month! - 1, day, hour! % 24, minute, second);
  } catch {
    // a zone that this browser doesn't know
  }
  // For 16:20 UTC in Kolkata the clock says 21:50, so the offset is 330 minutes and the zone reads
  // UTC+5:30. Rounding removes the milliseconds, which the formatted parts don't have.
  const offset = Math.round((wallClock - instant) / 60_000);
  // Split without the sign, since rounding down a negative offset would give an hour too many:
  // -210 minutes are 3 hours and 30, not 4.
  const [hours, minutes] = [Math.floor(Math.abs(offset) / 60), Math.abs(offset) % 60];
  const zone = `UTC${offset < 0 ? "-" : "+"}${hours}${minutes ? `:${String(minutes).padStart(2, "0")}` : ""}`;
  // toISOString prints in UTC, which shows the shifted time as the zone's own clock; 16 characters
  // reach to the minute.
  return `${new Date(wallClock).toISOString().slice(0, 16).replace("T", " ")} (${zone})`;
}

/**
 * A line that is absent or can't be read leaves its field out.
 */
interface ConversationReference {
  title?: string;
  sessionId?: string;
  spaceId?: string;
  organizationId?: string;
  messageCount?: number;
  lastActivityLabel?: string;
  preview?: string;
}

export interface ParsedConversationReference {
  reference: ConversationReference;
  /** The words that stand around the reference. */
  remainderText: string;
  rawBlock: string;
}

/**
 * The opening tag must end its line and the closing tag must start one, so a tag merely mentioned
 * in a sentence doesn't count. The match is the shortest, which keeps two blocks in one text
 * apart. Without the global flag, each search starts at the beginning.
 */
const BLOCK = /<conversation_reference>[ \t]*\r?\n[\s\S]*?\r?\n[ \t]*<\/conversation_reference>/;

export function parseConversationReference(text: string): ParsedConversationReference | null {
  const found = BLOCK.exec(text);
  if (!found) return null;
  const [rawBlock] = found;
  const reference = readLines(rawBlock.split(/\r?\n/).slice(1, -1));
  const { sessionId, title, preview, messageCount } = reference;
  // Organisation, space or time alone don't identify a conversation. A count of 0 does count,
  // hence the comparison with undefined.
  if (!sessionId && !title && !preview && messageCount === undefined) return null;
  const around = [text.slice(0, found.index), text.slice(found.index + rawBlock.length)];
  return {
    reference,
    rawBlock,
    remainderText: around
      .map((part) => part.trim())
      .filter(Boolean)
      .join("\n\n"),
  };
}

/** Takes all references to conversations out of a text, and gives the words around them. */
export function takeOutReferences(text: string): { words: string; found: ParsedConversationReference[] } {
  const found: ParsedConversationReference[] = [];
  let words = text;
  // Each round continues with the text without the block just found, so the text gets shorter and
  // the loop ends.
  for (let next = parseConversationReference(words); next; next = parseConversationReference(words)) {
    found.push(next);
    words = next.remainderText;
  }
  return { words, found };
}

/** A preview goes on until the next heading. */
function readLines(lines: readonly string[]): ConversationReference {
  const fields = new Map<string, string>();
  let isPreview = false;
  for (const line of lines) {
    // A label is two to four characters before a full-width colon; a new one must fit that. Other
    // lines give an empty label and value, and set nothing.
    const [, label = "", value = ""] = /^(\S{2,4})：\s*(.*)$/.exec(line) ?? [];
    // The order matters: within a preview, a line that looks like a label is still preview text.
    // Outside it, the first line with a label wins. Trimming after each added line drops blank
    // ones, so "a", "", "b" becomes "a\nb".
    if (line.startsWith("## ")) isPreview = false;
    else if (isPreview) fields.set("预览", `${fields.get("预览")}\n${line}`.trimEnd());
    else if (value && !fields.has(label)) fields.set(label, value.trim());
    if (label === "预览") isPreview = true;
  }
  const count = Number.parseInt(fields.get("消息数") ?? "", 10);
  // The second label in a pair is read only when the first is absent.
  const found: Record<keyof ConversationReference, string | number | undefined> = {
    title: fields.get("标题"),
    sessionId: fields.get("会话"),
    spaceId: idIn(fields.get("工作空间") ?? fields.get("空间")),
    organizationId: idIn(fields.get("组织")),
    messageCount: Number.isFinite(count) ? count : undefined,
    lastActivityLabel: fields.get("最后活动") ?? fields.get("创建时间"),
    preview: fields.get("预览"),
  };
  return Object.fromEntries(Object.entries(found).filter(([, value]) => value !== undefined));
}

/**
 * The person's own words in a message, with its blocks. Plain fields, as colleagues have, and earlier versions send a
 * copied conversation as part of the text: it becomes a block like any other reference.
 */
export function extractConversationReference({
  content = "",
  content_blocks_json: blocks = [],
}: Pick<StoredMessage, "content" | "content_blocks_json">): { words: string; blocks: ContentBlock[] } {
  const { words, found } = takeOutReferences(content);
  // The references leave the words in either case, but become blocks only if the message has no
  // such block yet; otherwise the conversation could be attached twice.
  if (found.length === 0 || blocks.some(({ type }) => type === "conversation_reference"))
    return { words, blocks };
  const references = found.flatMap((each) => blockFromContextRef(contextRefFromReference(each)) ?? []);
  return { words, blocks: [...blocks, ...references] };
}

/** A reference to a conversation as it stands in a composer. */
export function contextRefFromReference({
  reference,
  rawBlock,
}: ParsedConversationReference): ComposerContextRef {
  const { sessionId, title, spaceId, preview, messageCount, lastActivityLabel, organizationId } = reference;
  // A block needs an id to refer to anything, so a reference without a session gets one made from
  // the current time. It leads to no conversation.
  const resourceId = sessionId ?? `ref-${Date.now()}`;
  return {
    id: `conversation_reference:${resourceId}`,
    type: "conversation_reference",
    resourceId,
    label: title ?? i18n.t("chat:session.conversationReference.untitled", "未命名对话"),
    ...(spaceId && { spaceId }),
    ...(preview && { preview }),
    meta: { rawBlock, messageCount, lastActivityLabel, organizationId },
  };
}

/** "Shop (4f1c…)". */
const named = (name: string | undefined, id: string | undefined) =>
  name && id ? `${name} (${id})` : (id ?? name ?? "");

/**
 * Takes the last parentheses: "Acme (Berlin) (org-1)" gives "org-1". A value without them is taken
 * as the id itself, unless it contains a space, as "Billing service" does.
 */
const idIn = (value: string | undefined) =>
  value && (/\(([^()]+)\)$/.exec(value)?.[1] ?? (/\s/.test(value) ? undefined : value));
