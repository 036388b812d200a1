/*
 * Draws the bar below a block as a slider for mouse, touch and keyboard. It keeps no state:
 * height, drag flag and handlers come from useResizeHandle, and the owner adds only a label.
 */
import { cx } from "#src/ui/className.ts";
import { KIVDATA_MAX_HEIGHT, KIVDATA_MIN_HEIGHT, type useResizeHandle } from "./useResizeHandle.ts";

/**
 * Takes its shape from the hook's result, so an owner can spread that in whole, and a handler
 * renamed there shows up here as a type error.
 */
export interface HeightHandleProps extends ReturnType<typeof useResizeHandle> {
  label: string;
}

/** The line below a block, by which people make it higher or lower. */
export function HeightHandle({
  label,
  currentHeight,
  isDragging,
  handleMouseDown,
  handleTouchStart,
  handleKeyDown,
}: HeightHandleProps) {
  return (
    <div
      role="slider"
      tabIndex={0}
      title={label}
      aria-label={label}
      aria-orientation="vertical"
      aria-valuemin={KIVDATA_MIN_HEIGHT}
      aria-valuemax={KIVDATA_MAX_HEIGHT}
      aria-valuenow={currentHeight}
      onMouseDown={handleMouseDown}
      onTouchStart={handleTouchStart}
      onKeyDown={handleKeyDown}
      className={cx(
        "kivdata-resize-handle group flex h-2 cursor-row-resize touch-none items-center justify-center outline-none",
        isDragging && "is-dragging",
      )}
    >
      <span
        className={cx(
          "h-0.5 w-12 rounded-full transition-colors duration-(--motion-fast) group-hover:bg-line-strong group-focus-visible:bg-ring",
          isDragging && "bg-line-strong",
        )}
      />
    </div>
  );
}
