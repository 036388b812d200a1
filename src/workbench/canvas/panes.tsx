import { FileQuestion } from "lucide-react";
import { Activity, type CSSProperties, memo, type PointerEvent, Suspense, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { type ContextTabItem, contextRegistry, type TabContext } from "#src/shell/contextRegistry.ts";
import {
  resize,
  splitOf,
  splitTabKeys,
  type TabScope,
  useSpaceContextTabsStore,
} from "#src/shell/useSpaceContextTabsStore.ts";
import { cx } from "#src/ui/className.ts";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { ErrorBoundary } from "#src/ui/errorBoundary.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { type Box, type Divider, layOutPanes, moveDivider, type PaneLayout } from "./paneLayout.ts";
import { TabDropZone } from "./tabDropZone.tsx";
import { currentItem } from "./tabLook.tsx";
import { useLivePanes } from "./useLivePanes.ts";

export interface PanesProps {
  context: TabContext & { spaceId: string };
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
  const [moved, setMoved] = useState<Pick<Divider, "path" | "sizes"> | null>(null);
  const split =
    activeKey === null || !isInSight ? undefined : (splitOf(scope, activeKey) ?? { tabKey: activeKey });
  const { panes, dividers } = split
    ? layOutPanes(moved ? resize(split, moved.path, moved.sizes) : split)
    : NOTHING_IN_SIGHT;
  const live = useLivePanes(spaceId, scopeKey, split ? splitTabKeys(split) : []);
  return (
    <div
      className={cx(
        "relative min-h-0 flex-1 overflow-hidden",
        activeKey === null && "invisible absolute inset-0",
      )}
    >
      {live.map(({ id, item, ...pane }) => {
        const isOfScope = pane.scopeKey === scopeKey;
        const box = isOfScope ? panes.find(({ tabKey }) => tabKey === pane.tabKey) : undefined;
        return (
          <Pane
            key={id}
            item={item}
            scopeKey={pane.scopeKey}
            spaceId={pane.spaceId}
            isVisible={box !== undefined}
            isActive={isOfScope && pane.tabKey === activeKey}
            left={box?.left}
            top={box?.top}
            width={box?.width}
            height={box?.height}
          />
        );
      })}
      {dividers.map((divider) => (
        <DividerHandle
          key={[...divider.path, divider.index].join()}
          divider={divider}
          onMove={(sizes) => setMoved(sizes && { path: divider.path, sizes })}
          onCommit={(sizes) =>
            activeKey &&
            useSpaceContextTabsStore.getState().resizeSplit(scopeKey, activeKey, divider.path, sizes)
          }
        />
      ))}
      <TabDropZone scopeKey={scopeKey} panes={panes} />
    </div>
  );
}

const NOTHING_IN_SIGHT: PaneLayout = { panes: [], dividers: [] };

interface PaneProps extends Partial<Box> {
  item: ContextTabItem;
  scopeKey: string;
  spaceId: string;
  isVisible: boolean;
  isActive: boolean;
}

const Pane = memo(function Pane({ item, scopeKey, spaceId, isVisible, isActive, ...box }: PaneProps) {
  const { t } = useTranslation("context");
  const handler = contextRegistry.getHandler(item.type);
  const becomeActive = () => {
    if (!isActive) useSpaceContextTabsStore.getState().setActiveKey(scopeKey, item.tabKey);
  };
  const content = handler ? (
    handler.renderPane(currentItem(item, { spaceId, tabScopeKey: scopeKey }), {
      spaceId,
      tabScopeKey: scopeKey,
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
  return (
    <div
      role="tabpanel"
      id={panelIdOf(scopeKey, item.tabKey)}
      onPointerDownCapture={becomeActive}
      onFocusCapture={becomeActive}
      inert={!isVisible}
      style={placeOf(box)}
      className={cx(
        "absolute flex flex-col border-line",
        Boolean(box.left) && "border-l",
        Boolean(box.top) && "border-t",
        !isVisible && "invisible",
      )}
    >
      <Activity mode={isVisible || staysLive ? "visible" : "hidden"}>
        <ErrorBoundary variant="region" resetKeys={[item.tabKey]}>
          <Suspense fallback={<Spinner size={20} className="m-auto text-muted" />}>{content}</Suspense>
        </ErrorBoundary>
      </Activity>
    </div>
  );
});

export const panelIdOf = (scopeKey: string, tabKey: string) => `tab-panel-${scopeKey}-${tabKey}`;

/** What is out of sight keeps the whole room, so that its text doesn't wrap anew. */
function placeOf({ left = 0, top = 0, width = 1, height = 1 }: Partial<Box>): CSSProperties {
  return { left: share(left), top: share(top), width: share(width), height: share(height) };
}

const share = (part: number) => `${part * 100}%`;

interface DividerHandleProps {
  divider: Divider;
  /** Null at the end. */
  onMove: (sizes: readonly number[] | null) => void;
  onCommit: (sizes: readonly number[]) => void;
}

const KEY_STEP = 0.04;

function DividerHandle({ divider, onMove, onCommit }: DividerHandleProps) {
  const { t } = useTranslation("context");
  const drag = useRef<{ from: number; roomPx: number; start: Divider; sizes: readonly number[] }>(null);
  const isRow = divider.direction === "horizontal";
  const { index, sizes } = divider;

  const roomOf = (handle: HTMLElement) => {
    const { width, height } = handle.parentElement!.getBoundingClientRect();
    return (isRow ? width : height) * divider.room;
  };
  const begin = (event: PointerEvent<HTMLDivElement>) => {
    if (event.button !== 0) return;
    // also outside the window, until the button is let go
    event.currentTarget.setPointerCapture(event.pointerId);
    const from = isRow ? event.clientX : event.clientY;
    drag.current = { from, roomPx: roomOf(event.currentTarget), start: divider, sizes };
  };
  const move = (event: PointerEvent) => {
    const current = drag.current;
    if (!current) return;
    const { from, roomPx, start } = current;
    const distance = (isRow ? event.clientX : event.clientY) - from;
    current.sizes = moveDivider(start, distance / roomPx, roomPx);
    onMove(current.sizes);
  };
  const end = () => {
    const current = drag.current;
    drag.current = null;
    if (current) onCommit(current.sizes);
    onMove(null);
  };
  const stepByKey: Record<string, number> = isRow
    ? { ArrowLeft: -KEY_STEP, ArrowRight: KEY_STEP }
    : { ArrowUp: -KEY_STEP, ArrowDown: KEY_STEP };
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- a separator that can be moved is a control
    <div
      role="separator"
      aria-label={t("canvas.divider", "分屏大小")}
      aria-orientation={isRow ? "vertical" : "horizontal"}
      aria-valuenow={Math.round((sizes[index]! / (sizes[index]! + sizes[index + 1]!)) * 100)}
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- as above
      tabIndex={0}
      onPointerDown={begin}
      onPointerMove={move}
      onLostPointerCapture={end}
      onKeyDown={(event) => {
        const step = stepByKey[event.key];
        if (step) onCommit(moveDivider(divider, step, roomOf(event.currentTarget)));
      }}
      style={{
        ...placeOf(divider),
        ...(isRow ? { width: HANDLE_PX, translate: "-50%" } : { height: HANDLE_PX, translate: "0 -50%" }),
      }}
      className={cx(
        "absolute z-(--layer-panel) touch-none outline-none",
        "after:absolute after:transition-colors hover:after:bg-line-strong focus-visible:after:bg-ring active:after:bg-line-strong",
        isRow
          ? "cursor-col-resize after:inset-y-0 after:left-1/2 after:w-0.5 after:-translate-x-1/2"
          : "cursor-row-resize after:inset-x-0 after:top-1/2 after:h-0.5 after:-translate-y-1/2",
      )}
    />
  );
}

const HANDLE_PX = 8;
