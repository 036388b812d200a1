/*
 * Draws the strip of open tabs and joins what can be done with them: choosing, closing, dragging,
 * reordering and the context menu. TabStrip turns the scope into entries, each a single tab or a
 * split drawn as one block, and puts tabs that were just closed back in behind their former
 * neighbours until their animation ends. Tabs out of sight stay in the strip and are also listed
 * in the overflow menu. Changes go to the tab store and the tab commands, and come back as a new
 * scope.
 */
import { Columns2, X } from "lucide-react";
import { Fragment, type MouseEvent, type ReactNode, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { writeContextDragData } from "#src/chat/runtime/dragData.ts";
import { namedSpace, refOfTab } from "#src/opening/injectContext.ts";
import type { ContextTabItem, TabContext } from "#src/shell/contextRegistry.ts";
import { type TabScope, useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { ContextMenu } from "#src/ui/contextMenu.tsx";
import { wasPointerUsedLast } from "#src/ui/lastInput.ts";
import { ContextMenuEntries } from "#src/ui/menuEntries.tsx";
import { onMiddleClick } from "#src/ui/middleClick.ts";
import { moveFocusByArrows } from "#src/ui/rovingFocus.ts";
import { scrollByWheel } from "#src/ui/wheel.ts";
import { type CanvasHome, HomeTab } from "./canvasHome.tsx";
import { NewTabButton, NewTabMenu } from "./newTabMenu.tsx";
import { panelIdOf } from "./panes.tsx";
import { stripEntries } from "./stripEntries.ts";
import { closeTabs, goIntoActiveTab } from "./tabCommands.ts";
import { TabDirtyIndicator } from "./tabDirtyIndicator.tsx";
import { endTabDrag, startTabDrag } from "./tabDrag.ts";
import { currentItem, iconOf, labelOf } from "./tabLook.tsx";
import { useTabMenu } from "./tabMenu.tsx";
import { TabOverflowMenu, useTabOverflow } from "./tabOverflow.tsx";
import { useCloseAnimation } from "./useCloseAnimation.ts";
import { endSplit, useTabReorderDrag } from "./useTabReorderDrag.ts";

export interface TabStripProps {
  context: TabContext;
  scope: TabScope;
  /**
   * Null when no tab is active; the home tab, if there is one, is then marked as active.
   */
  activeKey: string | null;
  home: CanvasHome | undefined;
  /** What stands at the right end. */
  children?: ReactNode;
}

/** The open tabs of a conversation. Those that show side by side stand in it as one. */
export function TabStrip({ context, scope, activeKey, home, children }: TabStripProps) {
  const { t } = useTranslation("context");
  const [menu, setMenu] = useState<{ tabKey: string; x: number; y: number } | null>(null);
  // Looked up at each render, not kept with the menu: if the tab is closed meanwhile, the item is
  // undefined, the entries are empty and the menu shuts.
  const menuItem = menu ? scope.items[menu.tabKey] : undefined;
  const entries = useTabMenu(menuItem, { scope, activeKey, context });
  const strip = useRef<HTMLDivElement>(null);
  // Measures the elements that carry data-tab-key inside the strip, so each tab has to keep that
  // attribute.
  const hidden = useTabOverflow(strip, scope, activeKey);
  // Each place is a list of tab keys: one key is drawn as a plain tab, several as a block of
  // segments. Dragging counts by these places, not by tabs, so a split moves as a whole.
  const places = stripEntries(scope);
  const drag = useTabReorderDrag(strip, context.tabScopeKey, places);
  const leaving = useCloseAnimation(context.tabScopeKey, scope);
  // Null asks for those that had no remaining tab before them, which are drawn ahead of all
  // places. For a split, they come after the whole block and not between its segments.
  const leavingBehind = (key: string | null) =>
    leaving.map(({ item, behind }) => behind === key && <LeavingTab key={item.tabKey} item={item} />);

  // Draws nothing for a key without an item. The tab key enters at the active tab; if none is
  // active, at the first in order, or at none of these when there is a home tab.
  const draw = (tabKey: string, isSegment: boolean) => {
    const item = scope.items[tabKey];
    return (
      item && (
        <ContextTabButton
          key={tabKey}
          item={currentItem(item, context)}
          context={context}
          isActive={tabKey === activeKey}
          isStop={tabKey === (activeKey ?? (home ? null : scope.order[0]))}
          isSegment={isSegment}
          onMenu={(event) => {
            event.preventDefault();
            const { left, bottom } = event.currentTarget.getBoundingClientRect();
            // A menu opened from the keyboard may come with the coordinates 0, 0. It then hangs
            // from the lower left corner of the tab instead of the corner of the window.
            const isAtPointer = event.clientX > 0 || event.clientY > 0;
            setMenu({
              tabKey,
              x: isAtPointer ? event.clientX : left,
              y: isAtPointer ? event.clientY : bottom,
            });
          }}
        />
      )
    );
  };
  return (
    <header className="@container/strip flex h-10 shrink-0 items-center gap-0.5 border-b border-line px-2 select-none">
      <div
        ref={strip}
        role="tablist"
        tabIndex={-1}
        aria-label={t("canvasRail.openTabs")}
        onKeyDown={(event) => moveFocusByArrows(event, "[role=tab]")}
        onWheel={scrollByWheel}
        {...drag.dropProps}
        className={cx(
          "-m-1 flex min-w-0 items-center gap-0.5 overflow-x-auto p-1 [scrollbar-width:none] @md/strip:scroll-px-5",
          // where it is narrow, the active tab needs all of it
          "@md/strip:data-more-left:mask-l-from-[calc(100%-20px)] @md/strip:data-more-right:mask-r-from-[calc(100%-20px)]",
        )}
      >
        {home && <HomeTab home={home} isActive={activeKey === null} scopeKey={context.tabScopeKey} />}
        {leavingBehind(null)}
        {places.map((keys, index) => {
          // Undefined means that the entry has no shift and no transition. A shift of 0 is
          // different: it keeps the transition, so an entry can glide back to its place.
          const shift = drag.shiftOf(index);
          return (
            <Fragment key={keys.join()}>
              <div
                role="presentation"
                data-strip-entry={drag.isDragged(index) ? "dragged" : ""}
                style={{ translate: shift === undefined ? undefined : `${shift}px` }}
                className={cx(
                  "flex shrink-0",
                  shift !== undefined &&
                    "transition-[translate] duration-(--motion-fast) motion-reduce:transition-none",
                  drag.isDragged(index) && "opacity-50",
                )}
              >
                {keys.length === 1 ? (
                  draw(keys[0]!, false)
                ) : (
                  <div
                    role="presentation"
                    className="flex h-7 max-w-110 items-center gap-0.5 rounded-control bg-selected px-0.5"
                  >
                    <IconButton
                      size="small"
                      // a list of tabs holds nothing else for screen readers; the tab's menu does the same
                      aria-hidden
                      tabIndex={-1}
                      label={t("tab.restoreGroup", "还原为独立标签")}
                      onClick={() =>
                        endSplit(
                          context.tabScopeKey,
                          activeKey && keys.includes(activeKey) ? activeKey : keys[0]!,
                        )
                      }
                    >
                      <Columns2 size={16} />
                    </IconButton>
                    {keys.map((key) => draw(key, true))}
                  </div>
                )}
              </div>
              {keys.map(leavingBehind)}
            </Fragment>
          );
        })}
      </div>
      {hidden.length > 0 && <TabOverflowMenu tabKeys={hidden} scope={scope} context={context} />}
      {home ? <NewTabMenu context={context} /> : <NewTabButton context={context} />}
      <span className="flex-1" />
      {children}
      <ContextMenu open={entries.length > 0} anchorPosition={menu} onClose={() => setMenu(null)}>
        <ContextMenuEntries entries={entries} />
      </ContextMenu>
    </header>
  );
}

interface ContextTabButtonProps {
  item: ContextTabItem;
  context: TabContext;
  isActive: boolean;
  /** Whether the tab key enters the strip here. */
  isStop: boolean;
  /**
   * Whether the tab stands in the block of a split, where it is lower and may shrink.
   */
  isSegment: boolean;
  onMenu: (event: MouseEvent<HTMLElement>) => void;
}

/**
 * The outer element carries drag, context menu and middle click, and holds two buttons side by
 * side, as a button can't contain another. The tab's button spreads its press area over the whole
 * element by its `after` layer; the close button lies above that by its z-index, so a press on it
 * doesn't choose the tab.
 */
function ContextTabButton({ item, context, isActive, isStop, isSegment, onMenu }: ContextTabButtonProps) {
  const { t } = useTranslation("context");
  const { tabKey } = item;
  const label = labelOf(item);
  const close = () => void closeTabs([tabKey], context);
  // Takes the strip as an argument because the pressed button may have left the document once the
  // closing is done. The frame's wait lets the strip draw itself anew, so that the focus goes to
  // the tab that is the stop by then.
  const closeByKey = async (strip: Element | null) => {
    await closeTabs([tabKey], context);
    // the next one has taken its place
    requestAnimationFrame(() => strip?.querySelector<HTMLElement>("[role=tab][tabindex='0']")?.focus());
  };
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the menu and the middle button of the whole tab
    <div
      role="presentation"
      draggable
      data-tab-item=""
      data-tab-key={tabKey}
      onDragStart={(event) => {
        // Other places that take text get the tab's name.
        event.dataTransfer.setData("text/plain", label);
        writeContextDragData(event.dataTransfer, refOfTab(item, namedSpace(context.spaceId)));
        // to another place on the canvas, or as a reference to the composer
        event.dataTransfer.effectAllowed = "copyMove";
        // Puts the drag into the store, which is what makes TabDropZone appear over the panes of
        // the same scope. The "move" that the zone sets as its effect is among those allowed
        // above.
        startTabDrag({ scopeKey: context.tabScopeKey, tabKey });
      }}
      onDragEnd={endTabDrag}
      onContextMenu={onMenu}
      {...onMiddleClick(close)}
      className={cx(
        "group/tab relative flex min-w-16 items-center rounded-control text-muted",
        isSegment ? "h-6 max-w-40 rounded-[4px]" : "h-7 max-w-45 shrink-0",
        isActive
          ? cx("text-foreground", isSegment ? "bg-raised shadow-raised" : "bg-selected")
          : "hover:bg-hover",
      )}
    >
      <button
        type="button"
        role="tab"
        aria-selected={isActive}
        aria-controls={isActive ? panelIdOf(context.tabScopeKey, tabKey) : undefined}
        tabIndex={isStop ? 0 : -1}
        title={label}
        onClick={() => {
          // Has to come first: goIntoActiveTab is given only the scope, so the tab must already be
          // the active one.
          useSpaceContextTabsStore.getState().setActiveKey(context.tabScopeKey, tabKey);
          // at the keyboard the arrows lead on from here
          if (wasPointerUsedLast()) goIntoActiveTab(context.tabScopeKey, 0);
        }}
        onKeyDown={({ key, currentTarget }) =>
          key === "Delete" && void closeByKey(currentTarget.closest("[role=tablist]"))
        }
        className="flex h-full min-w-0 flex-1 items-center gap-1.5 pr-2 pl-2 outline-none after:absolute after:inset-0 after:rounded-control focus-visible:after:outline-2 focus-visible:after:outline-ring [&_svg]:size-4 [&_svg]:shrink-0"
      >
        <span className={cx("flex", !isActive && "text-faint")}>{iconOf(item)}</span>
        <span
          className={cx(
            "truncate",
            // the end of the name gives way to the button under the pointer
            isActive
              ? "last:mr-4"
              : "group-hover/tab:mask-r-from-[calc(100%-24px)] group-hover/tab:mask-r-to-[calc(100%-12px)]",
          )}
        >
          {label}
        </span>
        <TabDirtyIndicator tab={item} isActive={isActive} />
      </button>
      <button
        type="button"
        // at the keyboard and for screen readers there are Delete and the tab's menu
        aria-hidden
        tabIndex={-1}
        title={t("tab.menu.close", "关闭标签")}
        onClick={close}
        className={cx(
          "absolute right-1 z-1 flex size-5 items-center justify-center rounded-[4px] hover:bg-hover group-hover/tab:opacity-100",
          !isActive && "opacity-0",
        )}
      >
        <X size={14} aria-hidden />
      </button>
    </div>
  );
}

/** What is left of a tab that was closed, for a moment. */
function LeavingTab({ item }: { item: ContextTabItem }) {
  // Draws from the item that useCloseAnimation kept, as the scope no longer has it. It has no
  // data-tab-key and no tab role, so neither the overflow measuring nor the arrow keys take it for
  // an open tab.
  return (
    <div aria-hidden className="grid h-7 max-w-45 shrink-0 animate-tab-out text-muted motion-reduce:hidden">
      <span className="flex min-w-0 items-center gap-1.5 overflow-hidden [&_svg]:size-4 [&_svg]:shrink-0">
        <span className="ml-2 flex text-faint">{iconOf(item)}</span>
        <span className="mr-2 truncate">{labelOf(item)}</span>
      </span>
    </div>
  );
}
