/*
 * Lays out a header, a sidebar and a content area, and keeps the sidebar's width for the window.
 * Hiding is done with a class, so the hidden side stays mounted with its state. While the content
 * is hidden, the sidebar fills the row and has neither fixed width nor handle. When one side
 * replaces the other, the keyboard focus follows.
 */
import { type ReactNode, type Ref, useLayoutEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { keepInWindow, readFromWindow } from "#src/services/windowMemory.ts";
import { recordRuntimeEvent } from "#src/shell/trace.ts";
import { cx } from "#src/ui/className.ts";
import { tabStopsIn } from "#src/ui/focus.ts";
import { ResizeHandle } from "#src/ui/resizeHandle.tsx";

/**
 * Limits for the handle, in pixels.
 */
const SIDEBAR = { minWidth: 180, maxWidth: 480 };
const DEFAULT_WIDTH = 256;
/**
 * One key for all panes with this frame, so a new pane starts with the width set last.
 */
const KEPT_WIDTH = "workdir/sidebarWidth";

export interface WorkdirPaneShellProps {
  header: ReactNode;
  sidebar: ReactNode;
  isSidebarShown: boolean;
  /** Whether the content is in sight. What isn't stays as it is, and the sidebar has all the room. */
  contentVisible: boolean;
  children: ReactNode;
  ref?: Ref<HTMLDivElement>;
}

/** The frame of panes that show a folder: its files on the left, one of them beside. */
export function WorkdirPaneShell({
  header,
  sidebar,
  isSidebarShown,
  contentVisible,
  children,
  ref,
}: WorkdirPaneShellProps) {
  const { t } = useTranslation("context");
  // A kept "300" gives 300; nothing kept, zero or text that isn't a number falls back to 256.
  const [width, setWidth] = useState(() => Number(readFromWindow(KEPT_WIDTH)) || DEFAULT_WIDTH);
  // While it isn't null it wins over `width`, so dragging redraws without writing to the window's
  // memory.
  const [dragged, setDragged] = useState<number | null>(null);
  const [files, content] = [useRef<HTMLDivElement>(null), useRef<HTMLDivElement>(null)];
  // Runs before the browser paints, while the element that was just hidden still counts as the
  // active one; a later effect could find the focus already lost.
  useLayoutEffect(() => {
    // Equal flags mean that neither side replaced the other.
    if (isSidebarShown === contentVisible) return;
    const [shown, hidden] = isSidebarShown ? [files, content] : [content, files];
    // what takes the other's place takes the keyboard, too
    if (!hidden.current?.contains(document.activeElement)) return;
    const stops = tabStopsIn(shown.current!);
    // The tree or the editor is preferred to whatever control comes first; with no tab stop at
    // all, nothing is focused.
    (stops.find((stop) => stop.matches("[role=tree], .cm-content")) ?? stops[0])?.focus();
  }, [isSidebarShown, contentVisible, files, content]);
  const commit = (next: number) => {
    setWidth(next);
    keepInWindow(KEPT_WIDTH, next);
    recordRuntimeEvent({ system: "file-explorer", type: "resize_end", detail: { finalWidth: next } });
  };
  // The sidebar also gets at most half the row: in one of 700 px, a width of 480 is drawn as 350.
  return (
    <div ref={ref} className="flex min-h-0 flex-1 flex-col">
      {header}
      <div className="flex min-h-0 flex-1">
        <div
          ref={files}
          style={contentVisible ? { width: dragged ?? width } : undefined}
          className={cx(
            "relative min-w-0 flex-col",
            isSidebarShown ? "flex" : "hidden",
            contentVisible ? "max-w-1/2 shrink-0 border-r border-line" : "flex-1",
          )}
        >
          {sidebar}
          {contentVisible && (
            <ResizeHandle
              {...SIDEBAR}
              aria-label={t("folder.labels.sidebarWidth", "侧栏宽度")}
              edge="right"
              width={dragged ?? width}
              onDrag={setDragged}
              onCommit={commit}
            />
          )}
        </div>
        <div ref={content} className={cx("min-w-0 flex-1 flex-col", contentVisible ? "flex" : "hidden")}>
          {children}
        </div>
      </div>
    </div>
  );
}
