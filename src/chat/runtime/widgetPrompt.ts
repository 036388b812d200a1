import { FROM_WIDGET } from "#protocol/agent/widgets.ts";
import { isRecord } from "#src/bridge/values.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { toast } from "#src/ui/toast.tsx";
import { conversationScopeKey } from "#src/shell/conversationScopes.ts";
import { chatActions } from "./chatActions.ts";
import { takeIntoComposer } from "./composerState.ts";
import { isSessionBusy } from "./runState.ts";
import { guestShareOf } from "./sharedSessionAccess.ts";
import { useChatStore } from "./useChatStore.ts";
import { useSessionShareStore } from "./useSessionShareStore.ts";

/** What a press in a widget asks the agent. The widget, and so these words, may be anybody's. */
export interface WidgetPrompt {
  text: string;
  /** Whatever the widget wants the agent to know of it, as JSON. */
  meta: string | undefined;
}

/** The moments at which widgets have sent something, by widget and conversation. */
export type SentPrompts = readonly { widgetId: string; sessionId: string; at: number }[];

const LONGEST_TEXT = 4_000;
const LONGEST_META = 16_000;
const PER_WIDGET = { most: 3, within: 10_000 };
const PER_SESSION = { most: 10, within: 60_000 };
/** How long a press counts as one: it asks one thing, however often the widget says it. */
const ONE_PRESS_MS = 500;

type Refusal = "notHere" | "invalidText" | "invalidMeta" | "rateLimited" | "sessionRateLimited";

export function readWidgetPrompt(data: unknown): WidgetPrompt | Refusal {
  const { text, meta } = isRecord(data) ? data : {};
  if (typeof text !== "string" || !text.trim() || text.length > LONGEST_TEXT) return "invalidText";
  const written = meta === undefined ? undefined : JSON.stringify(meta);
  if (written && written.length > LONGEST_META) return "invalidMeta";
  return { text: text.trim(), meta: written };
}

export function findLimit(
  sent: SentPrompts,
  { widgetId, sessionId, at }: SentPrompts[number],
): Refusal | null {
  const isFull = (own: SentPrompts, { most, within }: typeof PER_WIDGET) =>
    own.filter((before) => at - before.at < within).length >= most;
  const ofSession = sent.filter((before) => before.sessionId === sessionId);
  if (
    isFull(
      ofSession.filter((before) => before.widgetId === widgetId),
      PER_WIDGET,
    )
  )
    return "rateLimited";
  return isFull(ofSession, PER_SESSION) ? "sessionRateLimited" : null;
}

const log = createLogger("WidgetPrompt");
let sent: SentPrompts = [];

/**
 * Sends it as a message that says where it comes from. A widget can't do so by itself: without a press of the person in
 * it nothing happens.
 */
export async function handleWidgetSendPrompt(
  data: unknown,
  { widgetId, sessionId, isPressed }: { widgetId: string; sessionId: string; isPressed: boolean },
): Promise<void> {
  if (!isPressed) return noteUnpressed(widgetId);
  const now = { widgetId, sessionId, at: Date.now() };
  if (sent.some((before) => before.widgetId === widgetId && now.at - before.at < ONE_PRESS_MS)) return;
  const prompt = readWidgetPrompt(data);
  if (typeof prompt === "string") return tell(prompt);
  const shareId = guestShareOf(sessionId);
  if (shareId && useSessionShareStore.getState().sessionShares[shareId]?.detail?.can_chat)
    // only the owner's own widgets are told apart from people there: the colleague reads the words, and sends them
    return takeIntoComposer(conversationScopeKey(sessionId), {
      text: prompt.text,
      attachments: [],
      contextRefs: [],
    });
  if (shareId || !useChatStore.getState().getSessionById(sessionId)) return tell("notHere");
  if (isSessionBusy(sessionId))
    return void toast.info(
      i18n.t("chat:widgetSendPrompt.sessionBusy", "当前对话正在发送中，请稍后再试"),
      NOTICE,
    );
  const limit = findLimit(sent, now);
  if (limit) return tell(limit);
  sent = [...sent.filter(({ at }) => now.at - at < PER_SESSION.within), now];
  const { text, meta } = prompt;
  const contextBlocks = meta ? [{ type: "widget", meta }] : [];
  // whatever stops it is told there
  await chatActions().sendMessage(sessionId, { message: text, contextBlocks, triggeredBy: FROM_WIDGET });
}

/** Widgets that asked without a press, each noted once: one that never tires must not fill the log. */
const unpressed = new Set<string>();
function noteUnpressed(widgetId: string): void {
  if (!unpressed.has(widgetId)) log.warn("a widget wanted to send something by itself");
  unpressed.add(widgetId);
}

/** The notice about a widget's words; each takes the place of the last one. */
const NOTICE = { id: "widget-prompt" };

function tell(refusal: Refusal): void {
  const { t } = i18n;
  const words = {
    notHere: t("chat:widgetSendPrompt.notHere", "在这里不能给 Agent 发消息"),
    invalidText: t("chat:widgetSendPrompt.invalidText", "Widget 触发内容无效"),
    invalidMeta: t("chat:widgetSendPrompt.invalidMeta", "Widget 附加信息过大，已拒绝发送"),
    rateLimited: t("chat:widgetSendPrompt.rateLimited", "Widget 触发过于频繁，已限流"),
    sessionRateLimited: t("chat:widgetSendPrompt.sessionRateLimited", "本轮 widget 操作过于频繁，请稍后再试"),
  };
  toast.warning(words[refusal], NOTICE);
}
