/*
 * Stores how the panes of each terminal tab are divided, by the root session for which the tab was
 * opened. ensureLayout begins with one pane that shows the root session, splitPane and closePane
 * change the tree, and the last close removes the layout. The keys of the split tree and those of
 * panes must stay the same set, so both are changed in one write. Sessions themselves are filed
 * elsewhere; a pane merely refers to one by its id. What comes from storage is repaired before it
 * is used.
 */
import { create } from "zustand";
import { persist } from "zustand/middleware";
import { isRecord } from "#src/bridge/values.ts";
import { type ById, keepEntries, mapValues, without } from "#src/services/byId.ts";
import { PERSIST_KEYS, shareBetweenWindows, withPersistSafety } from "#src/services/persist.ts";
import { evenOut, insertBeside, keepParts, resize, splitKeys, type SplitSide } from "#src/shell/splits.ts";
import { onScopeMoved } from "#src/shell/useSpaceContextTabsStore.ts";
import { keepForOwner } from "../sessions/keepForOwner.ts";
import { fixTerminalSplitLayout, type TerminalSplitLayout } from "./terminalSplitLayout.ts";

/** More terminals than that leave no room to read in any of them. */
export const MAX_TERMINAL_PANES = 6;

interface TerminalSplitLayoutState {
  /** The layouts by the session for which the tab was opened. */
  layouts: ById<TerminalSplitLayout>;
  getLayout(root: string): TerminalSplitLayout | null;
  getPaneCount(root: string): number;
  ensureLayout(root: string, scopeKey: string): void;
  /** Divides a pane. Answers the new one; nothing where there is no room for it. */
  splitPane(root: string, paneId: string, side: SplitSide, sessionId: string): string | undefined;
  closePane(root: string, paneId: string): void;
  setSplitSizes(root: string, path: readonly number[], sizes: readonly number[]): void;
  equalizeSizes(root: string, path: readonly number[]): void;
  equalizeAllSizes(root: string): void;
  setActivePane(root: string, paneId: string): void;
  toggleMaximize(root: string, paneId: string): void;
  removeLayout(root: string): void;
  clearSpaceLayouts(scopeKey: string): void;
  /** Answers how many moved. */
  rehomeScopeLayouts(fromScopeKey: string, toScopeKey: string): number;
}

export const useTerminalSplitLayoutStore = create<TerminalSplitLayoutState>()(
  persist(
    (set, get) => {
      // Merges a partial update into the layout of a root. For an unknown root it does nothing, so
      // the actions built on it need no check of their own.
      function change(root: string, update: (layout: TerminalSplitLayout) => Partial<TerminalSplitLayout>) {
        const layout = get().layouts[root];
        if (layout) put(root, { ...layout, ...update(layout) });
      }
      const put = (root: string, layout: TerminalSplitLayout) =>
        set(({ layouts }) => ({ layouts: { ...layouts, [root]: layout } }));

      return {
        layouts: {},
        getLayout: (root) => get().layouts[root] ?? null,
        getPaneCount: (root) => Object.keys(get().layouts[root]?.panes ?? {}).length,

        ensureLayout(root, spaceId) {
          // A layout that exists stays as it is, with its panes and its scope, so this may be
          // called again for the same tab.
          if (get().layouts[root]) return;
          const id = newPaneId();
          put(root, {
            spaceId,
            layout: { key: id },
            panes: { [id]: { id, sessionId: root } },
            activePaneId: id,
            maximizedPaneId: null,
          });
        },

        splitPane(root, paneId, side, sessionId) {
          const layout = get().layouts[root];
          // The count is taken before the split: five panes may still become six, six are refused.
          // An unknown root or pane is refused in the same way, and the state stays untouched.
          if (!layout?.panes[paneId] || get().getPaneCount(root) >= MAX_TERMINAL_PANES) return undefined;
          const id = newPaneId();
          // The new pane becomes the active one, and a maximized pane gives up its place, since
          // the new one would otherwise be hidden behind it.
          put(root, {
            ...layout,
            layout: insertBeside(layout.layout, paneId, id, side),
            panes: { ...layout.panes, [id]: { id, sessionId } },
            activePaneId: id,
            maximizedPaneId: null,
          });
          return id;
        },

        closePane(root, paneId) {
          const layout = get().layouts[root];
          const rest = layout && keepParts(layout.layout, (id) => id !== paneId);
          // Nothing is left of the tree once its last pane is taken out, and then the whole layout
          // goes.
          if (!layout || !rest) return get().removeLayout(root);
          // Only the loss of the active pane moves the activity, to the first pane of what
          // remains. The tree is not empty at this point, so there is a first key.
          const activePaneId = layout.activePaneId === paneId ? splitKeys(rest)[0]! : layout.activePaneId;
          put(root, {
            ...layout,
            layout: rest,
            panes: without(layout.panes, paneId),
            activePaneId,
            // the one that gets the keyboard is the one that shows
            maximizedPaneId: layout.maximizedPaneId === paneId ? activePaneId : layout.maximizedPaneId,
          });
        },

        setSplitSizes: (root, path, sizes) =>
          change(root, ({ layout }) => ({ layout: resize(layout, path, sizes) })),
        // no sizes are equal ones
        equalizeSizes: (root, path) => get().setSplitSizes(root, path, []),
        equalizeAllSizes: (root) => change(root, ({ layout }) => ({ layout: evenOut(layout) })),
        setActivePane(root, activePaneId) {
          // Activating the pane that is active already writes nothing. With an unknown root the
          // comparison passes, but change then finds no layout.
          if (get().layouts[root]?.activePaneId !== activePaneId) change(root, () => ({ activePaneId }));
        },
        // Naming the maximized pane restores the split; naming another one while a pane is
        // maximized switches straight to that one.
        toggleMaximize: (root, paneId) =>
          change(root, ({ maximizedPaneId }) => ({
            maximizedPaneId: maximizedPaneId === paneId ? null : paneId,
          })),

        removeLayout: (root) => set(({ layouts }) => ({ layouts: without(layouts, root) })),
        clearSpaceLayouts: (scopeKey) =>
          set(({ layouts }) => ({
            layouts: keepEntries(layouts, (_root, { spaceId }) => spaceId !== scopeKey),
          })),
        rehomeScopeLayouts(from, to) {
          // Layouts are found by their spaceId, because their keys are root sessions and say
          // nothing about the scope.
          const moving = Object.values(get().layouts).filter(({ spaceId }) => spaceId === from);
          if (!from || !to || from === to || moving.length === 0) return 0;
          // The keys stay, so layouts of the old scope cannot collide with those of the new one;
          // only spaceId changes.
          set(({ layouts }) => ({
            layouts: mapValues(layouts, (layout) =>
              layout.spaceId === from ? { ...layout, spaceId: to } : layout,
            ),
          }));
          return moving.length;
        },
      };
    },
    withPersistSafety<TerminalSplitLayoutState, Pick<TerminalSplitLayoutState, "layouts">>({
      name: PERSIST_KEYS.terminalSplit,
      version: 1,
      partialize: ({ layouts }) => ({ layouts }),
      merge(stored, initial) {
        const kept = isRecord(stored) && isRecord(stored["layouts"]) ? stored["layouts"] : {};
        // Each layout is repaired by itself. One that cannot be shown yields an empty list and
        // drops out, while the others survive.
        const layouts = Object.entries(kept).flatMap(([root, layout]) => {
          const fixed = fixTerminalSplitLayout(layout);
          return fixed ? [[root, fixed]] : [];
        });
        return { ...initial, layouts: Object.fromEntries(layouts) };
      },
    }),
  ),
);

/**
 * Takes the first group of a random UUID, eight hexadecimal digits.
 */
const newPaneId = () => `pane-${crypto.randomUUID().slice(0, 8)}`;

shareBetweenWindows(useTerminalSplitLayoutStore);
keepForOwner(PERSIST_KEYS.terminalSplit, useTerminalSplitLayoutStore, ({ layouts }) => ({ layouts }));
// The session store follows the same signal, so a layout and the entries of its sessions end up
// under the same scope.
onScopeMoved((from, to) => useTerminalSplitLayoutStore.getState().rehomeScopeLayouts(from, to));
