/*
 * Lays out a column of tool buttons with a panel beside it, and lets lower panels be resized. The
 * caller owns the active tab: a press only reports through onTabChange, and the new activeTab
 * comes back as a prop. FloatingPanel puts the tab's content in a Panel and each secondary panel
 * in a LowerPanel, which wraps the same Panel. A LowerPanel keeps the height somebody chose in its
 * own state, and ResizeEdge turns pointer moves and arrow keys into new values for it.
 */
import { X } from "lucide-react";
import { type KeyboardEvent, type PointerEvent, type ReactNode, useId, useRef, useState } from "react";
import { IconButton } from "./button.tsx";
import { CapsuleButton } from "./capsules.tsx";
import { cx } from "./className.ts";
import { useKitTexts } from "./kitTexts.ts";
import { Tooltip } from "./tooltip.tsx";

interface FloatingPanelTab<Id extends string> {
  id: Id;
  label: string;
  icon: ReactNode;
}

/** A panel that stands below the content of the tabs and has a life of its own. */
export interface SecondaryPanel {
  /**
   * Serves as the React key, so it must be unique among the secondary panels and stay the same
   * between renders, or the panel loses the height somebody gave it.
   */
  id: string;
  title: string;
  content: ReactNode;
  onClose?: () => void;
  /**
   * Takes effect only together with height: a panel that fills the room gets no edge to drag.
   */
  resizable?: boolean;
  minHeight?: number;
  /** Pixels; without it the panel takes all the room there is. */
  height?: number;
}

interface FloatingPanelProps<Id extends string> {
  tabs: readonly FloatingPanelTab<Id>[];
  activeTab: Id | null;
  /** Receives null when the active tab is pressed again. */
  onTabChange: (tab: Id | null) => void;
  title?: string;
  /** At the capsule's end: zoom controls, for example. */
  capsuleFooter?: ReactNode;
  /** Between the tabs and the footer. */
  capsuleBeforeFooter?: ReactNode;
  secondaryPanels?: readonly SecondaryPanel[];
  /**
   * When left out, the panel is open while a tab is active or a secondary panel exists. False
   * hides both kinds, and the capsule stays.
   */
  panelOpen?: boolean;
  /** Draws the tab's content and the secondary panels on one surface. */
  unifyPanelSurface?: boolean;
  className?: string;
  /** The active tab's content. */
  children?: ReactNode;
}

/** Tools beside a canvas: a capsule of buttons at the edge, and the panel that the pressed one opens. */
export function FloatingPanel<Id extends string>({
  tabs,
  activeTab,
  onTabChange,
  title,
  capsuleFooter,
  capsuleBeforeFooter,
  secondaryPanels = [],
  panelOpen = activeTab !== null || secondaryPanels.length > 0,
  unifyPanelSurface = false,
  className,
  children,
}: FloatingPanelProps<Id>) {
  const t = useKitTexts();
  // Ties the active button to the panel it controls through aria-controls.
  const panelId = useId();
  return (
    <div className={cx("flex h-full min-h-0 items-start justify-end gap-2", className)}>
      {panelOpen && (
        <div
          id={panelId}
          className={cx(
            "flex h-full min-h-0 w-[264px] animate-fade-in flex-col",
            unifyPanelSurface ? cx(SURFACE, "divide-y divide-line overflow-hidden") : "gap-2",
          )}
        >
          {activeTab !== null && (
            <Panel title={title} isOwnSurface={!unifyPanelSurface} className="min-h-0 flex-1">
              {children}
            </Panel>
          )}
          {secondaryPanels.map((panel) => (
            <LowerPanel key={panel.id} {...panel} isOwnSurface={!unifyPanelSurface} />
          ))}
        </div>
      )}
      <div
        className={cx(SURFACE, "flex max-h-full shrink-0 flex-col items-center gap-1 overflow-y-auto p-1")}
      >
        <div role="group" aria-label={t("floatingPanel.tools")} className="flex flex-col gap-1">
          {tabs.map(({ id, label, icon }) => (
            <Tooltip key={id} content={label} side="left">
              <CapsuleButton
                aria-label={label}
                isActive={id === activeTab}
                aria-controls={id === activeTab ? panelId : undefined}
                onClick={() => onTabChange(id === activeTab ? null : id)}
              >
                {icon}
              </CapsuleButton>
            </Tooltip>
          ))}
        </div>
        {(capsuleBeforeFooter || capsuleFooter) && <div className="my-0.5 h-px w-5 shrink-0 bg-line" />}
        {capsuleBeforeFooter}
        {capsuleFooter}
      </div>
    </div>
  );
}

const SURFACE = "rounded-card border border-line bg-raised shadow-raised";

interface PanelProps {
  /**
   * Names the section for screen readers as well as filling the header. The header is left out
   * when there is neither a title nor onClose.
   */
  title?: string;
  isOwnSurface: boolean;
  onClose?: () => void;
  /** On the panel's upper edge. */
  edge?: ReactNode;
  height?: number;
  minHeight?: number;
  className?: string;
  children: ReactNode;
}

function Panel({ title, isOwnSurface, onClose, edge, height, minHeight, className, children }: PanelProps) {
  const t = useKitTexts();
  return (
    <section
      aria-label={title}
      style={{ height, minHeight }}
      className={cx("relative flex flex-col", isOwnSurface && cx(SURFACE, "overflow-hidden"), className)}
    >
      {edge}
      {(title || onClose) && (
        <header className="flex h-9 shrink-0 items-center gap-2 pr-1.5 pl-3">
          <h3 className="min-w-0 flex-1 truncate font-semibold">{title}</h3>
          {onClose && (
            <IconButton label={t("common.close")} size="small" onClick={onClose}>
              <X size={14} />
            </IconButton>
          )}
        </header>
      )}
      <div className="min-h-0 flex-1 overflow-y-auto">{children}</div>
    </section>
  );
}

const SMALLEST_PANEL_PX = 96;

/** For panels that stand below others without floating. */
export function LowerPanel({
  title,
  content,
  onClose,
  resizable = false,
  minHeight = SMALLEST_PANEL_PX,
  height,
  isOwnSurface = false,
}: Omit<SecondaryPanel, "id"> & { isOwnSurface?: boolean }) {
  // Undefined until the first resize. From then on it wins over the height prop, even if that
  // changes later.
  const [chosenHeight, setChosenHeight] = useState<number>();
  // The minimum wins over both heights: a height of 80 with the default minimum shows as 96.
  // Without a height the result stays undefined, and the panel grows by flex-1 instead.
  const shownHeight = height === undefined ? undefined : Math.max(minHeight, chosenHeight ?? height);
  return (
    <Panel
      title={title}
      isOwnSurface={isOwnSurface}
      onClose={onClose}
      height={shownHeight}
      minHeight={minHeight}
      className={shownHeight === undefined ? "flex-1" : "max-h-4/5 shrink"}
      edge={
        resizable &&
        shownHeight !== undefined && (
          <ResizeEdge title={title} height={shownHeight} minHeight={minHeight} onResize={setChosenHeight} />
        )
      }
    >
      {content}
    </Panel>
  );
}

const KEY_STEP_PX = 16;

interface ResizeEdgeProps {
  title: string;
  height: number;
  minHeight: number;
  onResize: (height: number) => void;
}

/** The upper edge of a panel, moved by the pointer or the arrow keys. */
function ResizeEdge({ title, height, minHeight, onResize }: ResizeEdgeProps) {
  const t = useKitTexts();
  // Where the pointer went down and how tall the panel was then. A ref will do, since nothing
  // drawn depends on it.
  const start = useRef({ y: 0, height });
  // Keeps only the lower bound; what is drawn is also limited by the max-h-4/5 class that
  // LowerPanel sets.
  const resize = (next: number) => onResize(Math.max(minHeight, next));
  const resizeByKey = (event: KeyboardEvent) => {
    // The edge is the panel's upper one, so moving it up makes the panel taller. Other keys give
    // undefined and return before preventDefault, which leaves them their usual effect.
    const direction = { ArrowUp: 1, ArrowDown: -1 }[event.key];
    if (!direction) return;
    event.preventDefault();
    resize(height + direction * KEY_STEP_PX);
  };
  const resizeByPointer = (event: PointerEvent) => {
    // Moves without a captured pointer are mere hovering and change nothing. The height is counted
    // from the start of the drag and not from the last move: pressed at y 500 with a height of
    // 200, a move to 460 gives 240. So the edge meets the pointer again after a drag beyond the
    // minimum.
    if (event.currentTarget.hasPointerCapture(event.pointerId))
      resize(start.current.height + start.current.y - event.clientY);
  };
  return (
    <div
      role="separator"
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- a separator that moves takes the focus
      tabIndex={0}
      aria-orientation="horizontal"
      aria-label={t("floatingPanel.resize", { name: title })}
      aria-valuenow={height}
      aria-valuemin={minHeight}
      onKeyDown={resizeByKey}
      onPointerDown={(event) => {
        // The edge is a thin strip that the pointer soon leaves; capture keeps the moves coming
        // here. The browser releases it when the pointer goes up, which ends the drag without a
        // handler of its own.
        event.currentTarget.setPointerCapture(event.pointerId);
        start.current = { y: event.clientY, height };
      }}
      onPointerMove={resizeByPointer}
      className="absolute inset-x-0 top-0 z-1 h-1.5 cursor-row-resize touch-none transition-colors hover:bg-line-strong focus-visible:bg-mark"
    />
  );
}
