/*
 * Opens a tab for one subagent under its run id, and puts the parent conversation into the tab's
 * meta, from which the registered pane reads it back.
 */
import { conversationOf } from "#src/chat/runtime/subagents.ts";
import { openTab } from "#src/shell/openTab.ts";

export const SUBAGENT_TAB = "subagent_session";

interface ShownInTab {
  id: string;
  name: string;
  /** The session in which the subagent was started. */
  sessionId: string;
}

export const openSubagentTab = (tabScopeKey: string, { id, name, sessionId }: ShownInTab) =>
  openTab(tabScopeKey, {
    type: SUBAGENT_TAB,
    id,
    title: name,
    meta: { subagentRunId: id, parentSessionId: conversationOf(sessionId) },
  });
