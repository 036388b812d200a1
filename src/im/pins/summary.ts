/*
 * Picks one line of text for a pinned message: the message type decides first, then a resource
 * card, and last the content.
 */
import type { TFunction } from "i18next";
import { MESSAGE_TYPE } from "#protocol/api/im.ts";
import { plainWords } from "#protocol/plainWords.ts";
import { text } from "#src/bridge/values.ts";
import { type IMMessage, summaryOf } from "../model/messages.ts";

const RESOURCES = ["table", "document", "space", "agent_space"];

/** A message in one line. */
export function pinnedMessageSummary(message: IMMessage, t: TFunction): string {
  const { message_type, content, metadata } = message;
  const { card, file_name: fileName } = metadata;
  if (message_type === MESSAGE_TYPE.IMAGE) return t("kivchat:imageMessage", "[图片]");
  // An empty file name gets the placeholder too.
  if (message_type === MESSAGE_TYPE.FILE) return fileName || t("kivchat:fileMessage", "[文件]");
  const name = text(card?.["name"])?.trim() ?? "";
  if (card && RESOURCES.includes(card.type)) return name || t("kivchat:resourceCard", "[资源]");
  // Content that plainWords reduces to nothing is shown raw, and summaryOf steps in when there is
  // no content at all. Cards of other types end here as well, even with a name.
  return plainWords(content) || content || summaryOf(message);
}
