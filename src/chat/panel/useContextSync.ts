import { useEffect } from "react";
import { syncContext } from "#src/chat/composer/syncContext.ts";
import { useTabScope } from "#src/shell/useSpaceContextTabsStore.ts";

/** People open several tabs in one go. */
const SETTLED_MS = 220;

/** Keeps the conversation's agent informed of the tabs that the person opens. */
export function useContextSync(sessionId: string | null, spaceId: string, scopeKey: string): void {
  const tabs = useTabScope(scopeKey);
  useEffect(() => {
    if (!sessionId) return undefined;
    const timer = setTimeout(() => void syncContext(sessionId, spaceId, tabs), SETTLED_MS);
    return () => clearTimeout(timer);
  }, [sessionId, spaceId, tabs]);
}
