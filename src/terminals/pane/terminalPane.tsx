import { useEffect } from "react";
import { text } from "#src/bridge/values.ts";
import type { ContextTabItem } from "#src/shell/contextRegistry.ts";
import { isAgentSessionId } from "../sessions/sessionIds.ts";
import { useTerminalSession, useTerminalSessionsStore } from "../sessions/useTerminalSessionsStore.ts";
import { TerminalSplitContainer } from "./terminalSplitContainer.tsx";

/** What a terminal's tab shows. One that comes back after it was closed begins anew, in its old folder. */
export default function TerminalPane({ tab, scopeKey }: { tab: ContextTabItem; scopeKey: string }) {
  const { id, title, meta } = tab;
  const isKnown = useTerminalSession(id) !== undefined;
  useEffect(() => {
    if (isKnown) return;
    const source = isAgentSessionId(id) ? "agent" : "user";
    useTerminalSessionsStore.getState().addSpaceSession(scopeKey, id, title, source, text(meta?.["cwd"]));
  }, [isKnown, id, title, meta, scopeKey]);
  return isKnown && <TerminalSplitContainer rootSessionId={id} scopeKey={scopeKey} />;
}
