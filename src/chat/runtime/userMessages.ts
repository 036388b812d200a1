import type { ContentBlock, MessageAttachment } from "#protocol/agent/messages.ts";
import type { ChatAttachment } from "./types.ts";

/** What a person's message consists of: their words, then what they point to. */
export function buildUserContentBlocks(
  text: string,
  contextBlocks: readonly ContentBlock[] = [],
): ContentBlock[] {
  const words = text.trim();
  return [...(words ? [{ type: "text", text: words } as const] : []), ...contextBlocks];
}

/** An uploaded file as a message carries it. */
export const messageAttachment = (attachment: ChatAttachment): MessageAttachment => ({
  type: attachment.type ?? "file",
  filename: attachment.filename,
  mime_type: attachment.mimeType,
  size: attachment.size,
  ...(attachment.fileId && { file_id: attachment.fileId }),
  ...(attachment.remoteUrl && { url: attachment.remoteUrl }),
});
