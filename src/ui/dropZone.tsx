/*
 * Wraps content in an area that accepts drags and lays a hint over it meanwhile. `hintOf` is asked
 * at each step: a text means the drag is taken, nothing leaves the event as it is.
 */
import { type DragEvent, type ReactNode, useState } from "react";
import { cx } from "./className.ts";

export interface DropZoneProps {
  /** Says what happens when something is dropped here; nothing for what isn't taken. */
  hintOf: (dragged: DataTransfer) => string | undefined;
  /**
   * Has to read the data before any await: the browser empties it once the drop event is over.
   */
  onTake: (dropped: DataTransfer) => void;
  className?: string | undefined;
  children: ReactNode;
}

/** Takes what is dropped anywhere on it, and says so before. */
export function DropZone({ hintOf, onTake, className, children }: DropZoneProps) {
  const [hint, setHint] = useState<string>();
  // Cancelling the event is what makes the browser allow a drop here. During a drag it reveals
  // types but not contents, so `hintOf` must judge by those.
  const follow = (event: DragEvent) => {
    const next = hintOf(event.dataTransfer);
    if (!next) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = "copy";
    setHint(next);
  };
  return (
    <div
      className={cx("relative flex min-h-0 flex-1 flex-col", className)}
      onDragEnter={follow}
      onDragOver={follow}
      onDragLeave={({ currentTarget, relatedTarget }) => {
        // This event also comes when the pointer passes onto a child; `relatedTarget` then lies
        // inside and the hint stays. Outside the window it is null, which clears the hint.
        if (!currentTarget.contains(relatedTarget as Node | null)) setHint(undefined);
      }}
      onDrop={(event) => {
        if (!hintOf(event.dataTransfer)) return;
        event.preventDefault();
        setHint(undefined);
        onTake(event.dataTransfer);
      }}
    >
      {children}
      {hint && (
        <div className="pointer-events-none absolute inset-2 flex items-center justify-center rounded-sheet border border-dashed border-line-strong bg-surface/90 text-muted">
          {hint}
        </div>
      )}
    </div>
  );
}
