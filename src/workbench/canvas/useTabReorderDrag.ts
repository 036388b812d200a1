import { type DragEvent, type RefObject, useState } from "react";
import { splitKeys } from "#src/shell/splits.ts";
import { splitOf, tabScope, useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { moveTabBlock, placeFor, shiftsFor, type Slot } from "./stripOrder.ts";
import { endTabDrag, useTabDragStore } from "./tabDrag.ts";

interface Preview {
  /** The tabs' places as they lay when the drag came into the strip: what shows it moves them. */
  slots: readonly Slot[];
  dragged: number;
  place: number;
}

/**
 * What happens to a tab that is dragged along its strip: the others make room for it. A pane that comes from the canvas
 * leaves its split there.
 */
export function useTabReorderDrag(
  strip: RefObject<HTMLElement | null>,
  scopeKey: string,
  entries: readonly (readonly string[])[],
) {
  const drag = useTabDragStore((state) => (state.drag?.scopeKey === scopeKey ? state.drag : null));
  const [preview, setPreview] = useState<Preview | null>(null);
  if (!drag && preview) setPreview(null);
  const dragged = drag ? entries.findIndex((keys) => keys.includes(drag.tabKey)) : -1;

  const look = ({ clientX }: DragEvent): Preview => {
    const { left } = strip.current!.getBoundingClientRect();
    const x = clientX - left + strip.current!.scrollLeft;
    // an agent may open and close tabs meanwhile
    const isKnown = preview?.slots.length === entries.length;
    const slots = isKnown ? preview.slots : slotsOf(strip.current!);
    return { slots, dragged, place: placeFor(slots, dragged, x) };
  };
  const leave = () => {
    setPreview(null);
    if (drag?.isOverStrip) useTabDragStore.setState({ drag: { ...drag, isOverStrip: false } });
  };

  return {
    /** How far the entry stands from its place; nothing while nobody drags one here. */
    shiftOf: (index: number) =>
      preview ? shiftsFor(preview.slots, preview.dragged, preview.place)[index] : undefined,
    isDragged: (index: number) => preview?.dragged === index,
    dropProps: {
      onDragOver(event: DragEvent) {
        if (!drag || dragged < 0) return;
        event.preventDefault();
        event.dataTransfer.dropEffect = "move";
        if (drag.isPane) {
          if (!drag.isOverStrip) useTabDragStore.setState({ drag: { ...drag, isOverStrip: true } });
          return;
        }
        const next = look(event);
        if (next.place !== preview?.place) setPreview(next);
      },
      onDragLeave(event: DragEvent) {
        if (!event.currentTarget.contains(event.relatedTarget as Node | null)) leave();
      },
      onDrop(event: DragEvent) {
        if (!drag || dragged < 0) return;
        event.preventDefault();
        event.stopPropagation();
        const { place } = look(event);
        leave();
        endTabDrag();
        if (drag.isPane) endSplit(scopeKey, drag.tabKey);
        else if (place !== dragged)
          useSpaceContextTabsStore.getState().setTabOrder(scopeKey, moveTabBlock(entries, dragged, place));
      },
    },
  };
}

/** Ends a split. Its tabs show alone again, and the one in which the person was last is in sight. */
export function endSplit(scopeKey: string, tabKey: string): void {
  const { leaveSplit, setActiveKey } = useSpaceContextTabsStore.getState();
  const split = splitOf(tabScope(scopeKey), tabKey);
  for (const key of split ? splitKeys(split) : []) leaveSplit(scopeKey, key);
  setActiveKey(scopeKey, tabKey);
}

function slotsOf(strip: HTMLElement): Slot[] {
  const { left: start } = strip.getBoundingClientRect();
  return [...strip.querySelectorAll("[data-strip-entry]")].map((entry) => {
    const { left, width } = entry.getBoundingClientRect();
    return { left: left - start + strip.scrollLeft, width };
  });
}
