import { type CellPosition, cellAt } from "./cells.ts";

let [x, y] = [-1, -1];
window.addEventListener("mousedown", (event) => void ([x, y] = [event.clientX, event.clientY]), true);

/** The cell of a table on which the mouse was pressed last; the first one for who came by the keyboard. */
export function lastPressedCell(tableId: string): CellPosition {
  for (const element of document.elementsFromPoint(x, y)) {
    const isOfTable = element.closest<HTMLElement>("[data-element-id]")?.dataset["elementId"] === tableId;
    const place = isOfTable && cellAt(element);
    if (place) return place;
  }
  return [0, 0];
}
