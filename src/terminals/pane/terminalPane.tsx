import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import { text } from "#src/bridge/values.ts";
import type { ContextTabItem } from "#src/shell/contextRegistry.ts";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { isAgentSessionId } from "../sessions/sessionIds.ts";
import { useTerminalSession, useTerminalSessionsStore } from "../sessions/useTerminalSessionsStore.ts";
import { TerminalSplitContainer } from "./terminalSplitContainer.tsx";

/**
 * What a terminal's tab shows. A shell may run programs of its folder as soon as it begins, so that only people begin
 * one: a tab that an agent or a link has opened offers it to them.
 */
export default function TerminalPane({ tab, scopeKey }: { tab: ContextTabItem; scopeKey: string }) {
  const { id, title, meta } = tab;
  const { t } = useTranslation("terminal");
  const isKnown = useTerminalSession(id) !== undefined;
  const isOfAgent = isAgentSessionId(id);
  const folder = text(meta?.["cwd"]);
  const begin = () =>
    useTerminalSessionsStore
      .getState()
      .addSpaceSession(scopeKey, id, title, isOfAgent ? "agent" : "user", folder);
  useEffect(() => {
    if (!isKnown && isOfAgent) begin();
  });
  if (isKnown) return <TerminalSplitContainer rootSessionId={id} scopeKey={scopeKey} />;
  if (isOfAgent) return null;
  return (
    <div className="flex size-full items-center justify-center">
      <EmptyState
        title={t("offered.title", "在此文件夹中打开终端？")}
        description={folder}
        action={<Button onClick={begin}>{t("offered.start", "打开终端")}</Button>}
      />
    </div>
  );
}
