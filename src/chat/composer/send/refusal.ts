import type { PendingAskUser, SendRoute } from "#src/chat/runtime/types.ts";
import i18n from "#src/services/i18n.ts";
import { toast } from "#src/ui/toast.tsx";

export type Refusal = "no_session" | "awaiting_approval" | "awaiting_ask_user" | "no_runtime";

interface Circumstances {
  isKnown: boolean;
  /** Whether an approval waits without which the agent can't go on. */
  isHeldUp: boolean;
  question: PendingAskUser | undefined;
  route: SendRoute;
}

/** Why a message can't go now. A soft question is no reason: the agent goes on with the message instead. */
export function refusalOf({ isKnown, isHeldUp, question, route }: Circumstances): Refusal | null {
  if (!isKnown) return "no_session";
  if (isHeldUp) return "awaiting_approval";
  if (question && question.blockingPolicy !== "soft") return "awaiting_ask_user";
  return route === "unavailable" ? "no_runtime" : null;
}

/** Says why a message can't be sent. Whoever presses Enter again and again reads it once. */
export function notifySendBlocked(refusal: Refusal): void {
  const id = `chat-refusal:${refusal}`;
  if (refusal === "awaiting_approval")
    toast.info(i18n.t("chat:input.placeholderPending", "请先处理待审批的操作"), { id });
  else if (refusal === "awaiting_ask_user")
    toast.info(i18n.t("chat:input.placeholderAskUserPending", "Agent 正在等待你的回答"), { id });
  else if (refusal === "no_session") tellSendFailed(i18n.t("chat:messages.unknownError", "未知错误"));
  else
    toast.warning(i18n.t("chat:messages.deviceRequiredHint"), {
      id,
      title: i18n.t("chat:messages.deviceRequiredTitle", "请先为该 Agent 绑定一台设备"),
    });
}

export const tellSendFailed = (message: string) =>
  toast.error(i18n.t("chat:messages.sendFailed", "发送失败：{{message}}", { message }));
