import { type DragEvent, useState } from "react";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { useSpaceViewPrefsStore } from "#src/shell/useSpaceViewPrefsStore.ts";

/** The type of what is dragged, which nobody else takes. */
const DRAGGED = "application/x-norvane-domain";

/** The parts of the window in the order that the person has given them, by dragging or by the menu of each. */
export function useRailOrder(ids: readonly string[]) {
  const userId = useAuthStore((state) => state.user?.id ?? "");
  const kept = useSpaceViewPrefsStore((state) => state.railOrders[userId]);
  const save = useSpaceViewPrefsStore((state) => state.setRailOrder);
  const [drag, setDrag] = useState<{ id: string; order: readonly string[] } | null>(null);
  const order = inOrder(ids, kept);
  const end = () => setDrag(null);
  return {
    order,
    /** Moves an entry by one step; nothing for the first one's way up and the last one's way down. */
    mover(id: string, step: 1 | -1): (() => void) | undefined {
      const place = order.indexOf(id) + step;
      return order[place] === undefined ? undefined : () => save(moved(order, id, place));
    },
    dragOf: (id: string) => ({
      isDragged: drag?.id === id,
      /**
       * The place of a domain in the rail. In the document nothing moves before it is let go: the browser would lose
       * what it carries.
       */
      place: (drag?.order ?? order).indexOf(id),
      events: {
        draggable: true,
        onDragStart({ dataTransfer }: DragEvent) {
          dataTransfer.setData(DRAGGED, id);
          dataTransfer.effectAllowed = "move";
          // first the browser takes its picture of it
          setTimeout(() => setDrag({ id, order }));
        },
        onDragOver(event: DragEvent) {
          if (!drag) return;
          event.preventDefault();
          event.dataTransfer.dropEffect = "move";
          if (id !== drag.id) setDrag({ ...drag, order: moved(drag.order, drag.id, drag.order.indexOf(id)) });
        },
        onDrop(event: DragEvent) {
          if (!drag) return;
          event.preventDefault();
          save(drag.order);
          end();
        },
        onDragEnd: end,
      },
    }),
  };
}

/** What the person has never moved stands behind the rest. */
export const inOrder = (ids: readonly string[], kept: readonly string[] = []): string[] => [
  ...kept.filter((id) => ids.includes(id)),
  ...ids.filter((id) => !kept.includes(id)),
];

const moved = (order: readonly string[], id: string, place: number): string[] =>
  order.filter((other) => other !== id).toSpliced(place, 0, id);
