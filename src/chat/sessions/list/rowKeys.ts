import type { FocusEvent, KeyboardEvent, RefObject } from "react";
import { isFocusLost, tabStopsIn } from "#src/ui/focus.ts";
import type { VirtualListHandle } from "#src/ui/virtualList.tsx";

/** What the button of each row has, with `tabIndex={-1}`. */
export const LIST_ROW = { "data-list-row": "", tabIndex: -1 } as const;
const ROWS = "[data-list-row]";

interface RowKeysInput {
  listRef: RefObject<VirtualListHandle | null>;
  /** How many rows the list has, drawn or not. */
  count: number;
  /** The row at which the keyboard enters the list; -1 while there is none. */
  entry: number;
}

/**
 * A long list is one stop for the tab key, and the arrow keys go through it. Only the rows in sight are drawn, so
 * that the list itself is the stop and hands the focus on.
 */
export function useRowKeys({ listRef, count, entry }: RowKeysInput) {
  const indexOf = (element: Element) =>
    Number(element.closest<HTMLElement>("[data-index]")?.dataset["index"] ?? -1);
  const focusRow = (list: HTMLElement, index: number) => {
    listRef.current?.scrollTo(index);
    // a row that was out of sight is drawn with the next frame
    requestAnimationFrame(() => {
      // whoever is quick has gone on meanwhile, and would press their next key on a task
      if (!list.contains(document.activeElement) && !isFocusLost()) return;
      const row = list.querySelector<HTMLElement>(`[data-index="${index}"] ${ROWS}`);
      (row ?? list.querySelector<HTMLElement>(ROWS))?.focus({ preventScroll: true });
    });
  };
  return {
    tabIndex: 0,
    onFocus({ target, currentTarget, relatedTarget }: FocusEvent<HTMLElement>) {
      if (target.matches(ROWS)) target.tabIndex = 0;
      else if (target === currentTarget && target.matches(":focus-visible")) {
        // the buttons of a heading come before the rows, but not for whoever comes back from a row that has gone
        const [first] = tabStopsIn(currentTarget);
        if (relatedTarget && first && (entry < 0 || indexOf(first) < entry)) first.focus();
        else focusRow(currentTarget, entry);
      }
    },
    onBlur({ target }: FocusEvent<HTMLElement>) {
      if (target.matches(ROWS)) target.tabIndex = -1;
    },
    onKeyDown(event: KeyboardEvent<HTMLElement>) {
      const list = event.currentTarget;
      const isInRow = event.target instanceof HTMLElement && event.target.matches(ROWS);
      if (event.key === "Tab") {
        const at = event.target as HTMLElement;
        const stops = tabStopsIn(list);
        const next = stops[stops.indexOf(at) + 1];
        const isLastBeforeRow = !isInRow && indexOf(at) < entry && (!next || indexOf(next) > entry);
        if (isLastBeforeRow && !event.shiftKey) {
          event.preventDefault();
          return focusRow(list, entry);
        }
        // the way out leads past the list itself
        list.tabIndex = -1;
        setTimeout(() => (list.tabIndex = 0));
        return;
      }
      if (!isInRow || event.ctrlKey || event.metaKey || event.altKey) return;
      const rows = [...list.querySelectorAll<HTMLElement>(ROWS)];
      const at = rows.indexOf(event.target as HTMLElement);
      if (event.key === "ArrowDown") rows[at + 1]?.focus();
      else if (event.key === "ArrowUp") rows[at - 1]?.focus();
      else if (event.key === "Home") focusRow(list, 0);
      else if (event.key === "End") focusRow(list, count - 1);
      else return;
      event.preventDefault();
    },
  };
}

/** Gives the keyboard to a neighbour before a row goes, so that it stays in the list. */
export function focusNeighbour(row: Element): void {
  const rows = [...(row.closest("[role=group]")?.querySelectorAll<HTMLElement>(ROWS) ?? [])];
  const at = rows.indexOf(row as HTMLElement);
  (rows[at + 1] ?? rows[at - 1])?.focus();
}
