import { isBlock } from "#protocol/agent/messages.ts";
import { FROM_WIDGET } from "#protocol/agent/widgets.ts";
import { chatActions } from "#src/chat/runtime/chatActions.ts";
import { contentOfMessage, returnToComposer } from "#src/chat/runtime/composerState.ts";
import type { ChatMessage } from "#src/chat/runtime/types.ts";
import i18n from "#src/services/i18n.ts";
import { conversationScopeKey } from "#src/shell/conversationScopes.ts";
import { toast } from "#src/ui/toast.tsx";
import { requestRewindPreview } from "./rewind.ts";

/** Sends the same message once more, in its own place: what came after it goes back first. */
export async function resendMessage(sessionId: string, message: ChatMessage): Promise<void> {
  const { id: targetMessageId, content_blocks_json: blocks = [], metadata } = message;
  const request = { sessionId, targetMessageId, keep: "before", intent: "resend" } as const;
  if (!(await requestRewindPreview(request))) return;
  const words = contentOfMessage(message);
  // read without the form that some of its files stand in: all of them go again
  const { attachments } = contentOfMessage({ ...message, content_blocks_json: [] });
  const contextBlocks = blocks.filter((block) => !isBlock(block, "text"));
  const { triggered_by: triggeredBy, asker } = metadata ?? {};
  // a widget's words stay the widget's, and a colleague's their own
  const sender = {
    ...(triggeredBy && (asker || triggeredBy === FROM_WIDGET) && { triggeredBy }),
    ...(asker && { asker }),
    ...(words.replyTo && { replyTo: words.replyTo }),
  };
  // under a new id: the old one belongs to what was taken back
  const sent = await chatActions().sendMessage(sessionId, {
    message: words.text,
    attachments,
    contextBlocks,
    ...sender,
  });
  if (sent.accepted) return;
  if (!asker) returnToComposer(conversationScopeKey(sessionId), words);
  toast.warning(
    i18n.t(
      "chat:checkpoint.editResendPausedSendRejected",
      "对话已回退，但编辑内容未能发送；草稿已保留，请重试",
    ),
  );
}
