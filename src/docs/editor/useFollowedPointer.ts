import type { Editor } from "@tiptap/core";
import { type RefObject, useEffect, useEffectEvent } from "react";

interface PointerFollower {
  /** Follows the pointer, at most once a frame, and not while something is dragged. */
  follow(x: number, y: number): void;
  /** Lets go, also when somebody types: they don't look for what shows beside the text, and the text moves below it. */
  leave(): void;
}

/** Follows the pointer for controls that show beside the block or table under it. */
export function useFollowedPointer(
  editor: Editor,
  boundaryRef: RefObject<HTMLElement | null>,
  { follow, leave }: PointerFollower,
): void {
  const followLatest = useEffectEvent(follow);
  const leaveLatest = useEffectEvent(leave);
  useEffect(() => {
    const boundary = boundaryRef.current;
    if (!boundary) return undefined;
    let frame = 0;
    const onMove = ({ clientX, clientY, buttons }: PointerEvent) => {
      cancelAnimationFrame(frame);
      if (buttons === 0) frame = requestAnimationFrame(() => followLatest(clientX, clientY));
    };
    const onLeave = () => {
      cancelAnimationFrame(frame);
      leaveLatest();
    };
    const onTransaction = ({ transaction }: { transaction: { docChanged: boolean } }) => {
      if (transaction.docChanged) onLeave();
    };
    boundary.addEventListener("pointermove", onMove);
    boundary.addEventListener("pointerleave", onLeave);
    editor.on("transaction", onTransaction);
    return () => {
      cancelAnimationFrame(frame);
      boundary.removeEventListener("pointermove", onMove);
      boundary.removeEventListener("pointerleave", onLeave);
      editor.off("transaction", onTransaction);
    };
  }, [editor, boundaryRef]);
}
