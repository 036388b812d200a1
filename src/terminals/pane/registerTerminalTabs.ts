/*
 * Registers the "terminal" tab type, tying the shell's tab events to the session, pane status and
 * split layout stores. A tab's id is also the id of its root session, and the split layout is
 * stored under it, so sessionsOf can find the sessions of the other panes. Closing takes two
 * steps: beforeClose puts these sessions to mayEndPrograms, then onAfterClose drops the layout and
 * ends them. The ids kept in `begun` later decide whether a reopened tab gets its session back at
 * once.
 */
import { SquareTerminal } from "lucide-react";
import { createElement } from "react";
import { messageOf, text } from "#src/bridge/values.ts";
import { resolveTabScopeSpaceId } from "#src/opening/tabScopes.ts";
import i18n from "#src/services/i18n.ts";
import { type ContextTabItem, contextRegistry } from "#src/shell/contextRegistry.ts";
import { late } from "#src/ui/late.ts";
import { toast } from "#src/ui/toast.tsx";
import { endTerminals } from "../sessions/endTerminals.ts";
import { mayEndPrograms } from "../guardPrograms.ts";
import { clearTerminal } from "../screen/terminalCache.ts";
import {
  createTerminalSessionTab,
  NOT_ON_THIS_DEVICE,
  openTerminalTab,
} from "../sessions/createTerminalSessionTab.ts";
import { isAgentSessionId } from "../sessions/sessionIds.ts";
import { useTerminalPaneStatusStore } from "../sessions/useTerminalPaneStatusStore.ts";
import { defaultTerminalTitle, useTerminalSessionsStore } from "../sessions/useTerminalSessionsStore.ts";
import { saveAgentCommandSnapshot } from "../sessions/snapshotManager.ts";
import { useTerminalSplitLayoutStore } from "../splits/useTerminalSplitLayoutStore.ts";
import { TerminalTabIcon } from "./terminalTabIcon.tsx";

/**
 * Shared by late and prefetch: a module is evaluated once, so a prefetch and the first render get
 * the same one.
 */
const load = () => import("./terminalPane.tsx");
const TerminalPane = late(load);

const sessions = () => useTerminalSessionsStore.getState();
/** Terminals of this window that were closed. */
const begun = new Set<string>();
const entryOf = (id: string) => sessions().getSessionEntry(id)?.session;

export function registerTerminalTabs(): void {
  contextRegistry.register({
    type: "terminal",
    appId: "terminal",
    displayLabel: "Terminal",
    displayEmoji: "💻",
    renderMode: "persistent",
    keepAlive: true,
    prefetch: load,
    async create({ spaceId, tabScopeKey }) {
      try {
        const { sessionId, title } = createTerminalSessionTab({ spaceId, storageKey: tabScopeKey });
        return { id: sessionId, title };
      } catch (error) {
        // Only this one failure becomes a toast and an undefined result; any other error goes on
        // to the caller.
        if (messageOf(error) !== NOT_ON_THIS_DEVICE) throw error;
        toast.error(
          i18n.t(
            "terminal:errors.notOnControlDevice",
            "当前设备不是 Agent 的控制设备，无法打开应用内终端。请切换到控制设备后重试。",
          ),
        );
        return undefined;
      }
    },
    quickAction: {
      icon: createElement(SquareTerminal, { size: 16 }),
      labelKey: "context:home.quickActions.newTerminal",
      shortLabelKey: "context:home.quickActions.shortTerminal",
      keys: "Ctrl+`",
    },
    renderPane: (tab, { tabScopeKey }) => createElement(TerminalPane, { tab, scopeKey: tabScopeKey }),

    /** An agent's command, which the person wants to see as a terminal. */
    async onSelect(tab, { tabScopeKey, spaceId }) {
      const { id, title, meta = {} } = tab;
      const [cwd, command] = [text(meta["cwd"]), text(meta["command"])];
      if (isAgentSessionId(id)) {
        const printed = { stdout: text(meta["stdout"]) ?? "", stderr: text(meta["stderr"]) ?? "" };
        // Awaited, so the output is saved before the session is added and the tab opened. Missing
        // command, folder or output is saved as an empty string.
        await saveAgentCommandSnapshot({ sessionId: id, command: command ?? "", cwd: cwd ?? "", ...printed });
        sessions().addSpaceSession(tabScopeKey, id, title ?? command, "agent", cwd, spaceId ?? undefined);
      }
      openTerminalTab(tabScopeKey, id, title ? { title } : {});
    },
    onRefresh({ id }) {
      // a program that runs draws its own screen
      if (useTerminalPaneStatusStore.getState().getStatus(id) === "idle") clearTerminal(id);
    },

    beforeClose: ({ id }) => mayEndPrograms(sessionsOf(id)),
    // not before the tab has gone: its pane would begin anew
    onAfterClose({ id }) {
      // Noted while the session entry can still be looked up; a tab whose terminal was merely
      // offered has no entry and is not remembered.
      if (entryOf(id)) begun.add(id);
      // Must come before removeLayout, because sessionsOf reads the panes from that layout;
      // afterwards only the root session would be found and the others would not be ended.
      const all = sessionsOf(id);
      useTerminalSplitLayoutStore.getState().removeLayout(id);
      endTerminals(all);
    },
    /**
     * Prepares a terminal that is opened again. It begins anew, in its old folder; one that was only offered to the
     * person still is.
     */
    beforeReopen({ id, title, meta = {} }, tabScopeKey) {
      // A user's tab that was not closed in this window gets no session here, so its pane goes on
      // offering a button. Agent sessions always pass.
      if (!begun.has(id) && !isAgentSessionId(id)) return;
      const spaceId = resolveTabScopeSpaceId(tabScopeKey) ?? undefined;
      const source = isAgentSessionId(id) ? "agent" : "user";
      sessions().addSpaceSession(tabScopeKey, id, title, source, text(meta["cwd"]), spaceId);
    },

    resolveTabItem(id, { tabKey, persistedItem }) {
      const entry = entryOf(id);
      // Without a live session the saved item is used unchanged.
      if (!entry) return persistedItem;
      const { title, source, status, cwd, createdAt } = entry;
      return {
        tabKey,
        type: "terminal",
        id,
        title: title || defaultTerminalTitle(),
        meta: { source, status, createdAt, ...(cwd && { cwd }) },
      };
    },
    getTabLabel(tab) {
      const title = tab.title || defaultTerminalTitle();
      return tab.meta?.["status"] === "closed"
        ? `${title} (${i18n.t("context:label.closed", "已关闭")})`
        : title;
    },
    getTabIcon: (item) => createElement(TerminalTabIcon, { item }),
    appMeta: {
      idField: "",
      resolve: ({ id }) => {
        const cwd = entryOf(id)?.cwd;
        return cwd ? { current_terminal_cwd: cwd } : {};
      },
    },
    attachToChat: {
      refType: "terminal_session",
      buildRef: ({ id, title }: ContextTabItem) => {
        const cwd = entryOf(id)?.cwd;
        return { resourceId: id, label: title || defaultTerminalTitle(), ...(cwd && { meta: { cwd } }) };
      },
    },
  });
}

/** The terminals of the tab. */
function sessionsOf(rootSessionId: string): string[] {
  // A tab without a layout still gives its root session. With root "a" and panes holding "a" and
  // "b" the result is ["a", "b"], as the Set drops the repeated root.
  const layout = useTerminalSplitLayoutStore.getState().getLayout(rootSessionId);
  const inPanes = Object.values(layout?.panes ?? {}).map(({ sessionId }) => sessionId);
  return [...new Set([rootSessionId, ...inPanes])];
}
