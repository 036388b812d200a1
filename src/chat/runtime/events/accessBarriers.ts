/*
 * Turns an agent's report of a blocked web page into a question with choices, and the choice back
 * into the answer for the agent. What is offered depends on where the agent works: on another
 * device the page can't be continued from here, so its link and the option to resume are left out.
 * The ids of the actions tie both directions together.
 */
import type { AccessBarrierRequest } from "#protocol/agent/interactions.ts";
import i18n from "#src/services/i18n.ts";
import { labelled } from "#src/services/phrases.ts";
import { createLogger } from "#src/services/log.ts";
import { worksElsewhere } from "../elsewhere.ts";
import { showQuestion } from "../sessionQuestions.ts";
import type { AccessBarrier } from "../types.ts";

/** A web page doesn't let an agent in: the person says how it goes on. */

const log = createLogger("AccessBarriers");
/**
 * Serves twice: as the options when a request names none, and as the list of choices that
 * `barrierAnswer` passes on.
 */
const ACTIONS = ["resume_same_tab", "alternate_source", "abort_this_target"];

export function handleAccessBarrierRequired(sessionId: string, request: AccessBarrierRequest): void {
  const { request_id: requestId, barrier, expires_at: expiresAt } = request;
  // The request id becomes the question's `interruptId`, and also its `toolCallId` when the
  // request has none.
  if (!requestId || !barrier) return log.warn("a barrier without a name or a reason", sessionId.slice(0, 8));
  const { kind = "unknown_wall", domain = "unknown", tabId } = barrier;
  // it reads on in a tab of its own device alone
  const isElsewhere = worksElsewhere(sessionId);
  const url = isElsewhere ? undefined : barrier.url;
  // With the default list, an agent elsewhere leaves two options: `alternate_source` and
  // `abort_this_target`.
  const actions = (barrier.actions ?? ACTIONS).filter((one) => !isElsewhere || one !== "resume_same_tab");
  const reason = isElsewhere
    ? i18n.t("chat:accessBarrier.elsewhere", "只有在 Agent 工作的设备上处理好，它才能继续访问这个网页。")
    : (barrier.reason ?? "");
  const title = titleOf(kind);
  const place = domain === "unknown" ? "" : domain;
  // The message is never empty: with domain "unknown" and no reason it falls back to the title,
  // which is also the prompt's header.
  const message = place && reason ? labelled(place, reason) : place || reason || title;
  showQuestion({
    kind: "choice",
    sessionId,
    interruptId: requestId,
    toolCallId: request.tool_call_id ?? requestId,
    blockingPolicy: "hard",
    title,
    message,
    questions: [
      { id: "access_barrier_action", prompt: message, header: title, options: actions.map(optionOf) },
    ],
    accessBarrierMeta: { kind, domain, ...(url && { url }), ...(tabId && { tabId }) },
    ...(expiresAt !== undefined && { expiresAt }),
  });
}

/** What the agent is told of the person's choice. */
export function barrierAnswer({ tabId }: AccessBarrier, chosen = ""): Record<string, unknown> {
  // No choice, or one outside the list, is told as `host_unavailable`. The tab goes along only
  // with `resume_same_tab`, and only if the barrier named one.
  const action = ACTIONS.includes(chosen) ? chosen : "host_unavailable";
  return { action, ...(action === "resume_same_tab" && tabId && { tabId }) };
}

function titleOf(kind: string): string {
  if (kind === "login_wall") return i18n.t("chat:accessBarrier.login", "这个网页需要登录");
  if (kind === "captcha") return i18n.t("chat:accessBarrier.captcha", "这个网页需要人工验证");
  if (kind === "paywall") return i18n.t("chat:accessBarrier.paywall", "这个网页需要付费");
  return i18n.t("chat:accessBarrier.unknown", "Agent 无法访问这个网页");
}

function optionOf(id: string) {
  if (id === "resume_same_tab")
    return {
      id,
      label: i18n.t("chat:accessBarrier.resume", "继续访问"),
      description: i18n.t("chat:accessBarrier.resumeHint", "我已在网页中处理好"),
    };
  if (id === "alternate_source")
    return {
      id,
      label: i18n.t("chat:accessBarrier.alternate", "换一个来源"),
      description: i18n.t("chat:accessBarrier.alternateHint", "在其他网页查找同样的内容"),
    };
  if (id === "abort_this_target")
    return {
      id,
      label: i18n.t("chat:accessBarrier.abort", "跳过这个网页"),
      description: i18n.t("chat:accessBarrier.abortHint", "不使用它的内容，继续任务"),
    };
  // An action without wording of its own is shown by its bare id.
  return { id, label: id, description: id };
}
