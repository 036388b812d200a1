/*
 * Decides whether a composer's content can be sent and turns the reason against it into a toast.
 * obstacleTo gives only the first obstacle it meets, or null; tellObstacle words any obstacle,
 * also one in a form, which obstacleTo itself doesn't look for.
 */
import type { MessageContent } from "#src/chat/runtime/composerState.ts";
import type { ConnectionPhase } from "#src/realtime/connectionState.ts";
import i18n, { getCurrentLanguage } from "#src/services/i18n.ts";
import { toast } from "#src/ui/toast.tsx";
import { MAX_MESSAGE_LENGTH } from "../constants.ts";

export type Obstacle =
  | "uploading"
  | "upload-failed"
  | "too-long"
  | "no-model"
  | "disconnected"
  /** The form above the words isn't ready; what is wrong with it, where that is known. */
  | { inForm: string | undefined };

interface Surroundings {
  connection: ConnectionPhase;
  hasNoModel: boolean;
}

/** Why what stands in a composer can't go yet. */
export function obstacleTo(
  { text, attachments }: MessageContent,
  { connection, hasNoModel }: Surroundings,
): Obstacle | null {
  // Must come before the next check: a failed attachment isn't "ready" either and would pass for
  // one still uploading.
  if (attachments.some(({ status }) => status === "error")) return "upload-failed";
  // "ready" isn't enough, as an attachment without a fileId still counts as uploading.
  if (attachments.some(({ status, fileId }) => status !== "ready" || !fileId)) return "uploading";
  // A text of exactly MAX_MESSAGE_LENGTH passes. The length is in UTF-16 units, so many emoji
  // count as two.
  if (text.length > MAX_MESSAGE_LENGTH) return "too-long";
  if (hasNoModel) return "no-model";
  return LOST.includes(connection) ? "disconnected" : null;
}

/**
 * Phases not listed here, whatever they are, don't hold a message back.
 */
const LOST: readonly ConnectionPhase[] = ["disconnected", "reconnecting", "auth-failed"];

export function tellObstacle(obstacle: Obstacle): void {
  // The form's obstacle is the one member that is an object; without a known reason a general
  // sentence stands in.
  if (typeof obstacle === "object")
    toast.warning(
      obstacle.inForm ?? i18n.t("chat:input.presetCannotSubmit", "当前参数不满足提交条件，请检查后重试"),
    );
  else if (obstacle === "uploading")
    toast.warning(i18n.t("chat:input.attachmentUploading", "附件上传中，请稍候"));
  else if (obstacle === "upload-failed")
    toast.warning(i18n.t("chat:input.attachmentUploadFailed", "有附件上传失败，请移除后重试"));
  else if (obstacle === "too-long")
    toast.error(
      i18n.t("chat:message_too_long", { max: MAX_MESSAGE_LENGTH.toLocaleString(getCurrentLanguage()) }),
    );
  else if (obstacle === "no-model")
    toast.error(
      i18n.t("chat:errors.communityModelNotConfigured", "还没有设置 AI，请前往「设置 → 模型」连接模型"),
    );
  else toast.error(i18n.t("chat:input.wsDisconnectedSendBlocked", "连接已断开，请恢复连接后再发送"));
}
