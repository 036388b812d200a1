/*
 * Explains a failed turn and offers the steps that fit its kind of error. The error info of the
 * message is turned into a set of flags by buildErrorClassInfo, and each flag, together with what
 * this person may do or open, decides on one button. Retrying sends a new message to the same
 * session, so the failed turn stays as it is.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { resolveSessionScopeId } from "#protocol/agent/config.ts";
import { useOrganizationServiceSwitch } from "#src/accounts/organizationServiceSwitch.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { chatActions } from "#src/chat/runtime/chatActions.ts";
import type { ChatMessage } from "#src/chat/runtime/types.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { useAgentSettingsSheetStore } from "#src/spaces/useAgentSettingsSheetStore.ts";
import { Button } from "#src/ui/button.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { formatSmartTime } from "#src/ui/times.ts";
import { useModelSettings, useSettingsPage } from "../settingsPages.ts";
import { useIsOwnSession } from "../useIsOwnSession.ts";
import { buildErrorClassInfo, waitsUntil, wordsOfService } from "../runErrors.ts";

export interface RunErrorProps {
  /** The turn's last message, which holds what went wrong. */
  message: ChatMessage;
  sessionId: string;
}

/** Why the agent stopped, and what helps. */
export function RunError({ message, sessionId }: RunErrorProps) {
  const { t, i18n } = useTranslation("chat");
  const [isSending, setSending] = useState(false);
  // Decides on the retry button alone; the explanation and the other buttons don't ask whose
  // session it is.
  const isOwn = useIsOwnSession(sessionId);
  // This opener and the one for usage may be missing, and their buttons are then left out.
  const openSettings = useModelSettings();
  const openUsage = useSettingsPage("usage");
  const openMembership = useSettingsPage("membership");
  const organizationId = useOrganizationStore((state) => state.selectedOrganization?.id);
  // Splits errors about credits in two: where payments are enabled the button leads to the
  // membership page, otherwise to the usage page. An error about use leads to the usage page in
  // both cases.
  const { enabled: isSelling } = useOrganizationServiceSwitch("payments", organizationId);
  // The limits are opened for this scope, so without one their button isn't drawn.
  const workspaceId = useChatStore((state) => resolveSessionScopeId(state.getSessionById(sessionId)));
  const info = message.error_info_json;
  const error = buildErrorClassInfo(info);
  // Comes after the last hook, because React needs the same hooks on each render, also when the
  // message has no error to show.
  if (!error) return null;
  // A known time takes the place of the general suggestion; the service's own words, if there are
  // some, follow in either case.
  const until = waitsUntil(info);
  // Serves both labels, the one for continuing a task and the one for retrying. It doesn't repeat
  // the earlier question but sends a short translated request to go on, marked as a continuation.
  const goOn = async () => {
    // Set before the call, so that the button shows its loading state while the message is on its
    // way.
    setSending(true);
    const text = t("runError.goOn", "请继续。");
    await chatActions().sendMessage(sessionId, { message: text, triggeredBy: "continuation" });
    setSending(false);
  };
  return (
    <div className="@container/column">
      <StatusNotice
        tone={error.isOnlyInterrupted ? "warning" : "danger"}
        title={t(error.titleKey)}
        description={
          <>
            <p>
              {until
                ? t("runError.until", "内容都已保留。{{time}} 起可以继续。", {
                    time: formatSmartTime(until, i18n.language),
                  })
                : t(error.suggestionKey)}
            </p>
            {wordsOfService(info) && (
              <p className="mt-1 text-sm [overflow-wrap:anywhere] select-text">{wordsOfService(info)}</p>
            )}
          </>
        }
        actions={
          <>
            {error.isInSettings && openSettings && (
              <Button size="small" onClick={openSettings}>
                {t("runError.openSettings", "打开模型设置")}
              </Button>
            )}
            {error.isLimit && workspaceId && (
              <Button
                size="small"
                onClick={() =>
                  useAgentSettingsSheetStore.getState().open("execution-limits", workspaceId, { sessionId })
                }
              >
                {t("runError.openLimits", "更改限制")}
              </Button>
            )}
            {error.isAboutCredits && isSelling && (
              <Button size="small" onClick={openMembership}>
                {t("common:billing.goTeamRecharge")}
              </Button>
            )}
            {(error.isAboutUse || (error.isAboutCredits && !isSelling)) && openUsage && (
              <Button size="small" onClick={openUsage}>
                {t("common:billing.viewUsage")}
              </Button>
            )}
            {error.retryable && isOwn && (
              <Button size="small" loading={isSending} onClick={() => void goOn()}>
                {error.isUnfinished ? t("card.todoContinue", "继续任务") : t("runError.retry", "重试")}
              </Button>
            )}
          </>
        }
      />
    </div>
  );
}
