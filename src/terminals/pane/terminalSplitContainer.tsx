/*
 * Lays out the terminals of one tab as resizable panes and runs each pane's keys, menu and search.
 * The split layout store holds the tree, the active pane and the maximized pane; the container
 * reads them from there and sends changes back through `layouts()`. Each TerminalPane builds one
 * set of commands, which its header, context menu and keyboard handler share. Panes behind a
 * maximized one stay mounted, so their screens and local state are kept.
 */
import { type KeyboardEvent, type MouseEvent, use, useEffect, useState } from "react";
import { closeContextTab } from "#src/shell/closeContextTab.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { PanePlace } from "#src/shell/panePlace.ts";
import { type MovedSizes, SplitDividers } from "#src/shell/splitDividers.tsx";
import { layOutPanes, type Pane, placeOf } from "#src/shell/splitLayout.ts";
import { resize } from "#src/shell/splits.ts";
import { cx } from "#src/ui/className.ts";
import { ContextMenu } from "#src/ui/contextMenu.tsx";
import { matchesKeys } from "#src/ui/keys.tsx";
import { ContextMenuEntries } from "#src/ui/menuEntries.tsx";
import { restartTerminalSession } from "../screen/createTerminal.ts";
import { focusTerminal, getTerminalEntry, getTerminalSelection } from "../screen/terminalCache.ts";
import type { TerminalSplitLayout } from "../splits/terminalSplitLayout.ts";
import { useTerminalSplitLayoutStore } from "../splits/useTerminalSplitLayoutStore.ts";
import { ScrollToBottomButton } from "./scrollToBottomButton.tsx";
import { terminalKeys } from "./terminalKeys.ts";
import { TerminalPaneHeader } from "./terminalPaneHeader.tsx";
import { TerminalSearchBar } from "./terminalSearchBar.tsx";
import { TerminalSessionView } from "./terminalSessionView.tsx";
import { useTerminalCommands, useTerminalMenu } from "./useTerminalMenu.ts";

/**
 * For effects and event handlers, which need the store's actions but no subscription.
 */
const layouts = () => useTerminalSplitLayoutStore.getState();

export interface TerminalSplitContainerProps {
  rootSessionId: string;
  /** The scope of the tab. */
  scopeKey: string;
}

/** The terminals of one tab, side by side. */
export function TerminalSplitContainer({ rootSessionId, scopeKey }: TerminalSplitContainerProps) {
  const layout = useTerminalSplitLayoutStore(({ layouts }) => layouts[rootSessionId]);
  const [moved, setMoved] = useState<MovedSizes | null>(null);
  const isMissing = !layout;
  // The first render of a new tab finds no layout and shows nothing; ensureLayout then puts one in
  // the store, and the subscription above renders again.
  useEffect(() => {
    if (isMissing) layouts().ensureLayout(rootSessionId, scopeKey);
  }, [isMissing, rootSessionId, scopeKey]);
  if (!layout) return null;

  const { maximizedPaneId } = layout;
  // Sizes from a divider being moved are applied to the stored layout for drawing only. The store
  // is written on commit, not at each movement.
  const { panes, dividers } = layOutPanes(
    moved ? resize(layout.layout, moved.path, moved.sizes) : layout.layout,
  );
  return (
    <div className="relative size-full overflow-hidden bg-sunken">
      {/* always in the same order: a screen that moves in the document would lose its place */}
      {panes
        .toSorted((one, other) => one.key.localeCompare(other.key))
        .map((pane) => (
          <TerminalPane key={pane.key} pane={pane} layout={layout} rootSessionId={rootSessionId} />
        ))}
      {!maximizedPaneId && (
        <SplitDividers
          dividers={dividers}
          onMove={setMoved}
          onCommit={({ path, sizes }) => layouts().setSplitSizes(rootSessionId, path, sizes)}
          onEvenOut={(path) => layouts().equalizeSizes(rootSessionId, path)}
        />
      )}
    </div>
  );
}

interface TerminalPaneProps {
  pane: Pane;
  layout: TerminalSplitLayout;
  rootSessionId: string;
}

function TerminalPane({ pane, layout, rootSessionId }: TerminalPaneProps) {
  // The key names the pane, and what remains is its position and size.
  const { key: paneId, ...box } = pane;
  // Panes come from the layout's tree and sessions from its `panes` map, so each key in the tree
  // must have an entry there.
  const { sessionId } = layout.panes[paneId]!;
  const { spaceId, activePaneId, maximizedPaneId } = layout;
  const [isSearching, setSearching] = useState(false);
  // Both the menu's position and its open state: null means closed.
  const [menuAt, setMenuAt] = useState<{ x: number; y: number } | null>(null);
  const commands = useTerminalCommands({ rootSessionId, paneId, sessionId, spaceId }, () =>
    setSearching(true),
  );
  const paneCount = Object.keys(layout.panes).length;
  const isMaximized = maximizedPaneId === paneId;
  // Opening the menu changes `menuAt` and so renders again, which reads the selection as it is at
  // that moment. While the menu is closed the selection isn't asked for at all. A session without
  // an entry counts as not read-only.
  const entries = useTerminalMenu(commands, {
    paneCount,
    isMaximized,
    isReadOnly: getTerminalEntry(sessionId)?.connection.isReadOnly() ?? false,
    hasSelection: menuAt !== null && getTerminalSelection(sessionId) !== "",
  });
  // True only for the other panes while one is maximized; with none maximized, no pane is hidden.
  const isHidden = maximizedPaneId !== null && !isMaximized;

  const place = use(PanePlace);
  // Does nothing where no PanePlace is provided.
  const closeTab = async () =>
    place && closeContextTab(contextRegistry.buildTabKey("terminal", rootSessionId), place);
  // Runs in the capture phase for presses and focus, so the pane becomes active even when
  // something inside stops the event, as the search bar does with presses.
  const activate = () => layouts().setActivePane(rootSessionId, paneId);
  const runByKey = (event: KeyboardEvent) => {
    const keys = terminalKeys();
    // the browser pastes by itself, and needs no permission for that
    const command = (["copy", "search", "clear", "splitRight", "splitDown", "close"] as const).find((name) =>
      matchesKeys(event.nativeEvent, keys[name]),
    );
    if (!command) return;
    // always: the browser would close the window, or open its own tools
    event.preventDefault();
    // Without a selection the key is still swallowed, but nothing is copied.
    if (command === "copy" && !getTerminalSelection(sessionId)) return;
    // The last pane takes its whole tab along: Ctrl+Shift+W closes one pane of two, but the tab
    // when there is just one.
    if (command === "close" && paneCount === 1) return void closeTab();
    void commands[command]();
  };
  const openMenu = (event: MouseEvent) => {
    event.preventDefault();
    event.stopPropagation();
    setMenuAt({ x: event.clientX, y: event.clientY });
  };
  // The maximized pane is placed with an empty box instead of its share of the split, and needs no
  // borders. Hidden panes are inert as well as invisible, so neither the keyboard nor a screen
  // reader reaches them.
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the screen within it takes keys and presses
    <section
      aria-hidden={isHidden || undefined}
      inert={isHidden}
      onPointerDownCapture={activate}
      onFocusCapture={activate}
      onKeyDown={runByKey}
      onContextMenu={openMenu}
      style={placeOf(isMaximized ? {} : box)}
      className={cx(
        // a screen never gets narrower than a few words, and the keyboard's place would scroll what is merely hidden
        "absolute flex flex-col overflow-clip border-line",
        !isMaximized && box.left > 0 && "border-l",
        !isMaximized && box.top > 0 && "border-t",
        isHidden && "invisible",
      )}
    >
      <TerminalPaneHeader
        sessionId={sessionId}
        isActive={activePaneId === paneId}
        isMaximized={isMaximized}
        paneCount={paneCount}
        commands={commands}
        onRestart={() => void restartTerminalSession(sessionId).then(() => focusTerminal(sessionId))}
      />
      <TerminalSessionView sessionId={sessionId} />
      <ScrollToBottomButton sessionId={sessionId} />
      {isSearching && (
        <TerminalSearchBar
          sessionId={sessionId}
          onClose={() => {
            // The search field is about to go, so the keyboard returns to the terminal.
            setSearching(false);
            focusTerminal(sessionId);
          }}
        />
      )}
      <ContextMenu
        open={menuAt !== null}
        anchorPosition={menuAt}
        onClose={() => {
          setMenuAt(null);
          // Waits a frame, so that the terminal takes the focus after the menu has been told to
          // close.
          requestAnimationFrame(() => focusTerminal(sessionId));
        }}
      >
        <ContextMenuEntries entries={entries} />
      </ContextMenu>
    </section>
  );
}
