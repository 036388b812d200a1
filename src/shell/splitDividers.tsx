import { type PointerEvent, useRef } from "react";
import { useTranslation } from "react-i18next";
import { cx } from "#src/ui/className.ts";
import { type Divider, moveDivider, placeOf } from "./splitLayout.ts";

/** The sizes of the row or column to which `path` leads, as `resize` takes them. */
export type MovedSizes = Pick<Divider, "path" | "sizes">;

export interface SplitDividersProps {
  dividers: readonly Divider[];
  /** Called while a line is dragged; null at the end. */
  onMove: (moved: MovedSizes | null) => void;
  onCommit: (moved: MovedSizes) => void;
  /** Called at a double click: the parts of that row or column get the same room. */
  onEvenOut?: (path: readonly number[]) => void;
}

/** The lines between what shows side by side, over an element that the panes fill. */
export function SplitDividers({ dividers, onMove, onCommit, onEvenOut }: SplitDividersProps) {
  return dividers.map((divider) => {
    const { path } = divider;
    return (
      <DividerHandle
        key={[...path, divider.index].join()}
        divider={divider}
        onMove={(sizes) => onMove(sizes && { path, sizes })}
        onCommit={(sizes) => onCommit({ path, sizes })}
        onEvenOut={onEvenOut && (() => onEvenOut(path))}
      />
    );
  });
}

interface DividerHandleProps {
  divider: Divider;
  /** The divider has moved; null at the end. */
  onMove: (sizes: readonly number[] | null) => void;
  onCommit: (sizes: readonly number[]) => void;
  onEvenOut?: () => void;
}

const KEY_STEP = 0.04;

function DividerHandle({ divider, onMove, onCommit, onEvenOut }: DividerHandleProps) {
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
      onDoubleClick={onEvenOut}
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
