/*
 * Turns a stored message back into composer content, so that it can be edited or sent again. The
 * conversation reference is split off first, and the blocks left over then yield the preset, the
 * expert and the context references, while the file entries become attachments that count as
 * uploaded.
 */
import { isBlock, type MessageAttachment, type StoredMessage } from "#protocol/agent/messages.ts";
import { contextRefFromBlock } from "../contextReferences.ts";
import { extractConversationReference } from "../conversationReference.ts";
import { expertOfBlock } from "../experts.ts";
import { presetOfBlock } from "../presets.ts";
import type { ChatAttachment } from "../types.ts";
import type { MessageContent } from "./content.ts";

/** A message that was sent once, to be written anew: its words, files, references and what it answers. */
export function contentOfMessage(message: StoredMessage): MessageContent {
  const {
    attachments_json: attachments = [],
    reply_to_message_id: repliesTo,
    reply_to_preview: preview = "",
  } = message;
  const { words, blocks } = extractConversationReference(message);
  const preset = blocks.flatMap((block) => presetOfBlock(block) ?? [])[0];
  // the files of a form went along as the message's own
  const formFiles = preset ? JSON.stringify(preset.state) : "";
  // A file whose id occurs in the preset's state is left out, or it would come back twice, in the
  // form and beside it. Entries without an id go too, and `asAttachment` relies on that with its
  // `file_id!`.
  return {
    text: words,
    attachments: attachments
      .filter(({ file_id }) => file_id && !formFiles.includes(file_id))
      .map(asAttachment),
    contextRefs: blocks.flatMap((block) =>
      isBlock(block, "text") ? [] : (contextRefFromBlock(block) ?? []),
    ),
    ...(repliesTo && { replyTo: { messageId: repliesTo, preview } }),
    preset,
    expert: blocks.flatMap((block) => expertOfBlock(block) ?? [])[0],
  };
}

const asAttachment = ({
  type,
  filename,
  mime_type,
  size,
  file_id,
  url,
}: MessageAttachment): ChatAttachment => ({
  id: file_id!,
  fileId: file_id!,
  filename,
  mimeType: mime_type,
  size,
  type,
  status: "ready",
  ...(url && { remoteUrl: url }),
});
