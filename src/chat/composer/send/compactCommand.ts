/*
 * Recognises the "/compact" command and carries it out for one conversation. focusOfCompact reads
 * the text, and handleManualCompact checks what stands in the way, empties the composer, asks the
 * session's controller and tells the outcome. Most outcomes go to the session's status line;
 * without a session, or while the agent runs, a toast tells it.
 */
import { messageOf } from "#src/bridge/values.ts";
import { changeComposer, composerContent, returnToComposer } from "#src/chat/runtime/composerState.ts";
import { modelIdOf } from "#src/chat/runtime/deviceModels.ts";
import { getSessionController } from "#src/chat/runtime/sessionController.ts";
import { writeStatusLine } from "#src/chat/runtime/statusLine.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { modelFor, useModelStore } from "#src/chat/runtime/useModelStore.ts";
import i18n from "#src/services/i18n.ts";
import { toast } from "#src/ui/toast.tsx";
import { hasNoModel } from "../controls/connectModel.tsx";

/** What follows "/compact", which a summary shall keep above all; null for a text that is no such command. */
export function focusOfCompact(text: string): string | null {
  // "/compact keep the names" gives "keep the names", a bare "/compact" gives "", and "/compactor"
  // gives null. [^] also matches line breaks, so a focus may span several lines.
  const command = /^\s*\/compact(?:\s+(?<focus>[^]*))?$/i.exec(text);
  return command && (command.groups?.focus?.trim() ?? "");
}

/** Has a summary take the place of older messages for the agent. The command leaves the composer while it works. */
export async function handleManualCompact(
  scopeKey: string,
  sessionId: string | null,
  focus: string,
): Promise<void> {
  // Taken before the composer is emptied, as the text is needed again if the command has to come
  // back.
  const { text, attachments, contextRefs } = composerContent(scopeKey);
  const nothingYet = i18n.t("chat:compact.nothingYet", "当前会话历史还不需要压缩");
  const session = useChatStore.getState().getSessionById(sessionId ?? "");
  if (!session) {
    // A bare command has done its part and goes; one with a focus stays, so that its words aren't
    // lost.
    if (!focus) changeComposer(scopeKey, { text: "" });
    return void toast.info(nothingYet);
  }

  const tell = (text: string) => writeStatusLine(session.id, { text });
  if (attachments.length + contextRefs.length > 0)
    return tell(i18n.t("chat:compact.wordsOnly", "/compact 只压缩当前会话历史，请先移除附件和上下文引用"));
  if (hasNoModel(useModelStore.getState()))
    return tell(i18n.t("chat:compact.noModel", "请先选择模型后再压缩上下文"));
  // Attachments and references are known to be absent here, so clearing the text empties the
  // message.
  changeComposer(scopeKey, { text: "" });
  const modelId = modelFor(modelIdOf(session), session.agent_id)?.id;
  // A rejection becomes an answer without a code, and so ends in the general failure text below.
  const answer = await getSessionController(session.id)
    .compact({ organizationId: session.organization_id, focus, ...(modelId && { modelId }) })
    .catch((error) => ({ success: false, error: messageOf(error), code: undefined }));
  if (answer.success) return;
  const isNothingYet = answer.code === "NOTHING_TO_CONDENSE";
  // to be sent once more as it is
  if (focus || !isNothingYet) returnToComposer(scopeKey, { text, attachments: [], contextRefs: [] });
  if (isNothingYet) return tell(nothingYet);
  if (answer.code === "STILL_RUNNING")
    toast.info(i18n.t("chat:compact.stillRunning", "Agent 正在工作，请等它完成后再压缩"));
  else tell(i18n.t("chat:compact.failed", "上下文压缩失败：{{message}}", { message: answer.error }));
}
