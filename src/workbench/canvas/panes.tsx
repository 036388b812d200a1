/*
 * Lays out the active tab and those split with it, and keeps other live panes mounted but out of
 * sight. Panes turns the split into boxes, asks useLivePanes what to keep, and gives a box to the
 * panes of its own scope that belong to the split; a pane without a box is hidden. Divider moves
 * stay in local state until they are committed to the tabs store. Each Pane renders through the
 * handler of its type and makes itself active in the store when somebody presses or focuses inside
 * it.
 */
import { FileQuestion } from "lucide-react";
import { Activity, memo, useEffect, useEffectEvent, useMemo, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { recordResourceVisit } from "#src/resources/visits.ts";
import { type ContextTabItem, contextRegistry, type TabContext } from "#src/shell/contextRegistry.ts";
import { PanePlace } from "#src/shell/panePlace.ts";
import { type MovedSizes, SplitDividers } from "#src/shell/splitDividers.tsx";
import { type Box, layOutPanes, type PaneLayout, placeOf } from "#src/shell/splitLayout.ts";
import { resize, splitKeys } from "#src/shell/splits.ts";
import { splitOf, type TabScope, useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { behind } from "#src/ui/behind.ts";
import { cx } from "#src/ui/className.ts";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { ErrorBoundary } from "#src/ui/errorBoundary.tsx";
import { LateParts } from "#src/ui/lateParts.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { endTabDrag, startTabDrag } from "./tabDrag.ts";
import { TabDropZone } from "./tabDropZone.tsx";
import { currentItem } from "./tabLook.tsx";
import { useKeptSelection } from "./useKeptSelection.ts";
import { useLivePanes } from "./useLivePanes.ts";

export interface PanesProps {
  context: TabContext;
  scope: TabScope;
  /** The tab that the person works in; others may stand beside it. Nothing without tabs. */
  activeKey: string | null;
  isInSight: boolean;
}

/**
 * What the open tabs show: the active one, with those that stand beside it. Behind them the last panes of all tasks
 * stay as they are.
 */
export function Panes({ context, scope, activeKey, isInSight }: PanesProps) {
  const { spaceId, tabScopeKey: scopeKey } = context;
  const [moved, setMoved] = useState<MovedSizes | null>(null);
  // A tab without a split becomes a split of one, so both cases take the same way through the
  // layout. Undefined means that no pane gets a box and all are hidden.
  const split =
    activeKey === null || !isInSight ? undefined : (splitOf(scope, activeKey) ?? { key: activeKey });
  // Sizes of a divider that is being moved are laid over the stored split, so the panes follow
  // without a write to the store for each step.
  const { panes, dividers } = split
    ? layOutPanes(moved ? resize(split, moved.path, moved.sizes) : split)
    : NOTHING_IN_SIGHT;
  const live = useLivePanes(spaceId, scopeKey, split ? splitKeys(split) : []);
  return (
    <div
      {...behind(activeKey === null)}
      className={cx("relative min-h-0 flex-1 overflow-hidden", activeKey === null && "absolute inset-0")}
    >
      {live.map(({ id, item, ...pane }) => {
        // Live panes can belong to other tasks, and the same tabKey may be open in two of them.
        // Without this check a pane of another task could be drawn in this one's box.
        const isOfScope = pane.scopeKey === scopeKey;
        const box = isOfScope ? panes.find(({ key }) => key === pane.tabKey) : undefined;
        return (
          <Pane
            key={id}
            item={item}
            scopeKey={pane.scopeKey}
            spaceId={pane.spaceId}
            isVisible={box !== undefined}
            isActive={isOfScope && pane.tabKey === activeKey}
            isBesideOthers={box !== undefined && panes.length > 1}
            left={box?.left}
            top={box?.top}
            width={box?.width}
            height={box?.height}
          />
        );
      })}
      <SplitDividers
        dividers={dividers}
        onMove={setMoved}
        onCommit={({ path, sizes }) =>
          activeKey && useSpaceContextTabsStore.getState().resizeSplit(scopeKey, activeKey, path, sizes)
        }
      />
      <TabDropZone scopeKey={scopeKey} panes={panes} />
    </div>
  );
}

/**
 * Defined once, so its arrays stay the same objects from render to render.
 */
const NOTHING_IN_SIGHT: PaneLayout = { panes: [], dividers: [] };

/**
 * The box is partial because a hidden pane has none.
 */
interface PaneProps extends Partial<Box> {
  item: ContextTabItem;
  scopeKey: string;
  spaceId: string | null;
  isVisible: boolean;
  isActive: boolean;
  isBesideOthers: boolean;
}

/**
 * The box arrives as four plain numbers rather than as an object: memo compares props shallowly,
 * so a pane whose place is unchanged isn't rendered again when the layout is computed anew.
 */
const Pane = memo(function Pane({
  item,
  scopeKey,
  spaceId,
  isVisible,
  isActive,
  isBesideOthers,
  ...box
}: PaneProps) {
  const { t } = useTranslation("context");
  const handler = contextRegistry.getHandler(item.type);
  const panel = useRef<HTMLDivElement>(null);
  useKeptSelection(panel, isVisible);
  const becomeActive = () => {
    // One click can bring both a pointer press and a focus event; once the pane is active, the
    // store isn't written again.
    if (!isActive) useSpaceContextTabsStore.getState().setActiveKey(scopeKey, item.tabKey);
  };
  // Keeps its identity while both keys stay the same, so what reads it through PanePlace isn't
  // rendered again for nothing.
  const place = useMemo(() => ({ spaceId, tabScopeKey: scopeKey }), [spaceId, scopeKey]);
  // An effect event sees the latest item without making the effect depend on it: a changed item
  // under the same tabKey doesn't count as another visit.
  const noteVisit = useEffectEvent(() => isVisible && recordResourceVisit(item));
  // Runs again when the pane comes into sight or shows another tab; going out of sight records
  // nothing. The void keeps the result from reaching React as a cleanup.
  useEffect(() => void noteVisit(), [isVisible, item.tabKey]);
  // In a split of two, both panes get isVisible and isGroupActive, but only one gets isPaneActive.
  // A tab whose type has no handler still gets a pane, with a notice in it.
  const content = handler ? (
    handler.renderPane(currentItem(item, place), {
      ...place,
      isGroupActive: isVisible,
      isPaneActive: isActive,
      isVisible,
      onPaneInteraction: becomeActive,
    })
  ) : (
    <EmptyState
      className="m-auto"
      icon={<FileQuestion size={28} strokeWidth={1.5} aria-hidden />}
      title={t("tab.cannotShow", "这个标签现在无法显示")}
      description={t("tab.cannotShowHint", "它属于这里没有的应用")}
    />
  );
  // some panes must go on while nobody sees them, and then only get out of sight
  const staysLive = handler?.keepAliveSuspendMode === "visibility";
  // Both capture handlers run before those of the content, so the pane is active by the time the
  // content handles the press.
  return (
    <div
      ref={panel}
      role="tabpanel"
      id={panelIdOf(scopeKey, item.tabKey)}
      onPointerDownCapture={becomeActive}
      onFocusCapture={becomeActive}
      {...behind(!isVisible)}
      style={placeOf(box)}
      className={cx(
        "group/pane absolute flex flex-col border-line",
        Boolean(box.left) && "border-l",
        Boolean(box.top) && "border-t",
      )}
    >
      {isBesideOthers && <PaneGrip scopeKey={scopeKey} tabKey={item.tabKey} />}
      <Activity mode={isVisible || staysLive ? "visible" : "hidden"}>
        <ErrorBoundary variant="region" resetKeys={[item.tabKey]}>
          <LateParts fallback={<Spinner late size={20} className="m-auto text-muted" />}>
            <PanePlace value={place}>{content}</PanePlace>
          </LateParts>
        </ErrorBoundary>
      </Activity>
    </div>
  );
});

/** The grip by which somebody takes a pane elsewhere on the canvas, or out of its split into the strip. */
function PaneGrip({ scopeKey, tabKey }: { scopeKey: string; tabKey: string }) {
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- at the keyboard the tab's menu does the same
    <div
      aria-hidden
      draggable
      data-pane-grip=""
      onDragStart={(event) => {
        // The grip must stay a direct child of the panel: its parent serves as the drag image, so
        // the whole pane is seen moving.
        const pane = event.currentTarget.parentElement!;
        event.dataTransfer.setData("text/plain", "");
        // Holds the image at the middle of its top edge, where the grip sits: a pane 600 px wide
        // is held at 300, 8.
        event.dataTransfer.setDragImage(pane, pane.clientWidth / 2, 8);
        event.dataTransfer.effectAllowed = "move";
        startTabDrag({ scopeKey, tabKey, isPane: true });
      }}
      onDragEnd={endTabDrag}
      className="absolute top-0 left-1/2 z-(--layer-panel) flex h-2.5 w-12 -translate-x-1/2 cursor-grab items-center justify-center rounded-b-control opacity-0 transition-opacity group-hover/pane:opacity-100 hover:bg-hover"
    >
      <span className="h-0.5 w-5 rounded-full bg-line-strong" />
    </div>
  );
}

/**
 * Names the scope too, since panes of several tasks are in the page at once. Tab commands and the
 * spoken words find panels by this id, so build it only here.
 */
export const panelIdOf = (scopeKey: string, tabKey: string) => `tab-panel-${scopeKey}-${tabKey}`;
