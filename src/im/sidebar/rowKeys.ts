import { type FocusEvent, type KeyboardEvent, useState } from "react";
import { moveFocusByArrows } from "#src/ui/rovingFocus.ts";

/** Marks the rows that the arrow keys go through, with their ids. */
const ROW = "[data-row]";

/**
 * A list of rows is one stop for the tab key, however long it is: `stopId`. From there the arrows lead to the others.
 * `list` goes on the list, `onSight` where rows beyond its edges aren't drawn. Rows that can't be pressed have no id.
 */
export function useRowKeys(ids: readonly string[], currentId?: string | null) {
  const [visitedId, setVisitedId] = useState<string>();
  const stopId = [visitedId, currentId].find((id) => id && ids.includes(id)) ?? ids.find(Boolean);
  return {
    stopId,
    list: {
      onKeyDown: (event: KeyboardEvent<HTMLElement>) => moveFocusByArrows(event, ROW),
      onFocus: ({ target }: FocusEvent<HTMLElement>) => {
        if (target.dataset["row"]) setVisitedId(target.dataset["row"]);
      },
    },
    onSight(first: number, last: number) {
      const at = ids.indexOf(stopId ?? "");
      if (at < first || at > last) setVisitedId(ids.slice(first).find(Boolean));
    },
  };
}

/** Goes to the first row from a search field above. */
export function focusFirstRow(event: KeyboardEvent<HTMLElement>): void {
  if (event.key !== "ArrowDown") return;
  const first = event.currentTarget.closest("[data-rows]")?.querySelector<HTMLElement>(ROW);
  if (!first) return;
  event.preventDefault();
  first.focus();
}
