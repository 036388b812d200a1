import { isRecord, text } from "#src/bridge/values.ts";
import { guestShareOf } from "#src/chat/runtime/sharedSessionAccess.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { handleWidgetSendPrompt } from "#src/chat/runtime/widgetPrompt.ts";
import { openResourceUrlInSpace } from "#src/opening/resourceRouter.ts";
import i18n from "#src/services/i18n.ts";
import { conversationScopeKey } from "#src/shell/conversationScopes.ts";
import { toast } from "#src/ui/toast.tsx";
import { WIDGET_LINK, WIDGET_PROMPT } from "./widgetDocument.ts";

export interface WidgetPlace {
  widgetId: string;
  sessionId: string;
}

export const isWidgetWish = ({ type }: Readonly<Record<string, unknown>>): boolean =>
  type === WIDGET_PROMPT || type === WIDGET_LINK;

/** What a widget's page wants when the person presses in it: to ask the agent something, or to open an address. */
export function grantWidgetWish(data: unknown, isPressed: boolean, place: WidgetPlace): void {
  if (!isRecord(data)) return;
  if (data["type"] === WIDGET_PROMPT) void handleWidgetSendPrompt(data, { ...place, isPressed });
  if (data["type"] === WIDGET_LINK && isPressed) offerLink(text(data["address"]) ?? "", place);
}

/** An address can carry away what the conversation knows: the person sees it first. */
function offerLink(address: string, { sessionId }: WidgetPlace): void {
  if (!/^https?:/i.test(address)) return;
  // a subagent's has no tabs of its own
  const hasTabs = useChatStore.getState().getSessionById(sessionId) || guestShareOf(sessionId);
  toast.info(address, {
    id: "widget-link",
    title: i18n.t("chat:widgetLink.title", "此图示中的链接指向"),
    action: {
      label: i18n.t("chat:richContent.open", "打开"),
      onClick: () => void openResourceUrlInSpace(address, hasTabs ? conversationScopeKey(sessionId) : null),
    },
  });
}
