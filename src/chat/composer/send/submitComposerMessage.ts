import { closeAttempt, composerContent, isBlank, openAttempt } from "#src/chat/runtime/composerState.ts";
import { blockFromContextRef } from "#src/chat/runtime/contextReferences.ts";
import { buildExpertSessionPresetBlock, isExpertComing } from "#src/chat/runtime/experts.ts";
import { useSlashCommandStore } from "#src/chat/runtime/slashCommands.ts";
import type { SendResult, Turn } from "#src/chat/runtime/types.ts";
import { useModelStore } from "#src/chat/runtime/useModelStore.ts";
import { useConnectionStateStore } from "#src/realtime/connectionState.ts";
import i18n from "#src/services/i18n.ts";
import { toast } from "#src/ui/toast.tsx";
import { DOUBLE_PRESS_MS } from "../constants.ts";
import { focusOfCompact, handleManualCompact } from "./compactCommand.ts";
import { hasNoModel } from "../controls/connectModel.tsx";
import { obstacleTo, tellObstacle } from "./obstacle.ts";

/** Brings a message to its session, which a new task gets first. What stops it is told in words. */
export type SendTurn = (turn: Turn) => Promise<SendResult>;

let sentAt = -Infinity;

/** Whether a message has just gone: whoever presses Enter twice means that one, and doesn't stop the agent for it. */
export const hasJustSent = (): boolean => performance.now() - sentAt < DOUBLE_PRESS_MS;

/** Sends what stands in a composer. It stays there until an agent has it. */
export async function submitComposerMessage(
  scopeKey: string,
  sessionId: string | null,
  send: SendTurn,
): Promise<void> {
  // only who fills in a form needs what forms are made of
  const forms = composerContent(scopeKey).preset && (await import("../presets/sendPreset.ts"));
  const content = composerContent(scopeKey);
  if (isBlank(content)) return;
  if (isExpertComing(scopeKey))
    return void toast.info(i18n.t("context:experts.switching", "正在切换专家，请稍候再发送"));
  const focus = focusOfCompact(content.text);
  if (focus !== null) return handleManualCompact(scopeKey, sessionId, focus);
  const switchedOff =
    findSwitchedOff(content.text) ?? findSwitchedOff(content.preset?.form.promptTemplate ?? "");
  if (switchedOff)
    return void toast.warning(i18n.t("chat:input.unrecognizedSkillSlash", { token: switchedOff }));
  const obstacle =
    (content.preset && forms?.obstacleInPreset(content.preset)) ||
    obstacleTo(content, {
      connection: useConnectionStateStore.getState().phase,
      hasNoModel: hasNoModel(useModelStore.getState()),
    });
  if (obstacle) {
    if (typeof obstacle === "object" && content.preset) forms?.showProblems(scopeKey, content.preset);
    return tellObstacle(obstacle);
  }
  const attempt = openAttempt(scopeKey);
  if (!attempt) return;

  const form = content.preset && forms?.buildPresetPayload(content.preset);
  const references = content.contextRefs.flatMap((ref) => blockFromContextRef(ref) ?? []);
  const contextBlocks = [
    ...references,
    ...(content.expert ? [buildExpertSessionPresetBlock(content.expert)] : []),
    ...(form ? [form.block] : []),
  ];
  const attachments = form ? [...content.attachments, ...form.files] : content.attachments;
  const { replyTo, rewrites } = content;
  const turn: Turn = {
    message: content.text.trim(),
    attachments,
    contextBlocks,
    existingClientMessageId: attempt.messageId,
    ...(replyTo && { replyTo }),
    ...(rewrites && { rewrites }),
  };
  let isAccepted = false;
  try {
    isAccepted = (await send(turn)).accepted;
  } finally {
    closeAttempt(attempt.messageId, isAccepted);
    sentAt = performance.now();
  }
}

/** A skill that the message asks for, and that this agent doesn't have. Whatever else begins so is the agent's to read. */
function findSwitchedOff(text: string): string | undefined {
  const [first] = text.trim().split(/\s/);
  const commands = Object.values(useSlashCommandStore.getState()).flat();
  return commands.find(({ token, isOff }) => isOff && token === first)?.token;
}
