import { regionInSight } from "../engine/geometry.ts";
import type { GridCell } from "../engine/types.ts";
import type { GridCore } from "./core.ts";

/** What somebody hears who doesn't see the canvas. */

export interface ScreenReaderTexts {
  /** The grid's name, and that of its text area. */
  grid: string;
  /** What is read of the active cell: column, value and row, and whether it can be changed. */
  cell(cell: { column: string; value: string; row: number; isReadonly: boolean }): string;
  selected(rows: number, columns: number): string;
  empty: string;
  /** Instead of cells: that there are none, and which key begins the first row. */
  noRows: string;
  checked: string;
  unchecked: string;
}

/** How long after the last movement something is read out. */
const QUIET_MS = 250;
/** How long it takes until a screen reader has taken the words. */
const SAID_MS = 2000;

export function createScreenReaderGrid(
  core: GridCore,
  { canvas, textarea, live }: { canvas: HTMLElement; textarea: HTMLElement; live: HTMLElement },
  texts: () => ScreenReaderTexts,
) {
  const table: HTMLElement = document.createElement("div");
  table.setAttribute("role", "grid");
  canvas.append(table);
  let timer: ReturnType<typeof setTimeout> | undefined;
  let telling: ReturnType<typeof setTimeout> | undefined;

  const element = (role: string, attributes: Record<string, string | number>, text = "") => {
    const made = document.createElement("div");
    made.setAttribute("role", role);
    for (const [name, value] of Object.entries(attributes)) made.setAttribute(name, String(value));
    made.textContent = text;
    return made;
  };

  /** Writes the cells in sight into a table; a screen reader learns their places among all. */
  function write() {
    const { coordInstance: geometry, props, rows, scrollState, activeCell } = core;
    const { columns } = props;
    const words = texts();
    const sight = regionInSight(geometry, scrollState);
    const shown = columns.flatMap((column, index) =>
      index < geometry.freezeColumnCount ||
      (index >= sight.startColumnIndex && index <= sight.stopColumnIndex)
        ? [{ column, index }]
        : [],
    );
    table.setAttribute("aria-label", words.grid);
    textarea.ariaDescription = core.offersFirstRow ? words.noRows : null;
    table.setAttribute("aria-rowcount", String(geometry.rowCount + 1));
    table.setAttribute("aria-colcount", String(columns.length));

    const header = element("row", { "aria-rowindex": 1 });
    header.append(
      ...shown.map(({ column: { name, description }, index }) =>
        element(
          "columnheader",
          { "aria-colindex": index + 1, ...(description && { "aria-description": description }) },
          name,
        ),
      ),
    );
    const lines = [header];
    for (let at = sight.startRowIndex; at <= sight.stopRowIndex && at < geometry.rowCount; at++) {
      const row = rows.getLinearRow(at);
      if (!row || row.kind === "Append") continue;
      const line = element("row", { "aria-rowindex": at + 2 });
      if (row.kind === "Group") {
        line.setAttribute("aria-expanded", String(!row.isCollapsed));
        const cell = props.groupCollection?.getGroupCell(row.value, row.depth);
        const name = cell ? cellText(cell, words) : String(row.value ?? "");
        const count = row.countLabel ?? row.count ?? "";
        line.append(element("gridcell", { "aria-colindex": 1 }, `${name || words.empty} ${count}`.trim()));
      } else
        line.append(
          ...shown.map(({ index }) => {
            const cell = props.getCellContent([index, row.realIndex]);
            const made = element("gridcell", { "aria-colindex": index + 1 }, cellText(cell, words));
            if (core.editorOf([index, row.realIndex]) === null) made.setAttribute("aria-readonly", "true");
            if (activeCell?.[0] === index && activeCell[1] === row.realIndex)
              made.setAttribute("aria-selected", "true");
            return made;
          }),
        );
      lines.push(line);
    }
    table.replaceChildren(...lines);
  }

  function tell() {
    const { activeCell, props, selection } = core;
    const column = activeCell && props.columns[activeCell[0]];
    if (!activeCell || !column || document.activeElement !== textarea) return;
    const words = texts();
    const cell = props.getCellContent(activeCell);
    const said = words.cell({
      column: column.name,
      value: cellText(cell, words) || words.empty,
      row: activeCell[1] + 1,
      isReadonly: core.editorOf(activeCell) === null,
    });
    const [first, last] = selection.isCellSelection ? selection.serialize() : [];
    const isMany = first && last && (first[0] !== last[0] || first[1] !== last[1]);
    live.textContent = isMany
      ? `${said} ${words.selected(last[1] - first[1] + 1, last[0] - first[0] + 1)}`
      : said;
    // what still stood there when a dialog closes would be said once more, wherever people are by then
    telling = setTimeout(() => (live.textContent = ""), SAID_MS);
  }

  /** What is written belongs to a column; else the keys are the grid's. */
  function label(columnId?: string) {
    const column = core.props.columns.find(({ id }) => id === columnId);
    textarea.setAttribute("aria-label", column?.name ?? texts().grid);
  }
  label();

  return {
    label,
    /**
     * Writes the cells for screen readers once the grid stands still; those that others change all the time don't put
     * it off.
     */
    writeSoon(isMoving: boolean) {
      if (timer !== undefined && !isMoving) return;
      clearTimeout(timer);
      timer = setTimeout(() => {
        timer = undefined;
        write();
      }, QUIET_MS);
    },
    /** Reads the active cell out, but not each one on the way of a held arrow key. */
    announce() {
      clearTimeout(telling);
      telling = setTimeout(tell, 60);
    },
    end() {
      clearTimeout(timer);
      clearTimeout(telling);
    },
  };
}

function cellText(cell: GridCell, words: Pick<ScreenReaderTexts, "checked" | "unchecked">): string {
  switch (cell.type) {
    case "Boolean":
      return [cell.data]
        .flat()
        .map((isOn) => (isOn ? words.checked : words.unchecked))
        .join(", ");
    case "Rating":
      return cell.data > 0 ? `${cell.data} / ${cell.max}` : "";
    case "Attachment":
      return cell.data.map(({ name }) => name).join(", ");
    case "Chart":
      return cell.data.join(", ");
    default:
      return [cell.displayData].flat().join(", ");
  }
}
