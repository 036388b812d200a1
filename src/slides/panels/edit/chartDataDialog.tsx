/*
 * Lets people edit the numbers of a chart as a sheet of text cells. The data are turned into a
 * grid of strings once, when the dialog opens; typing, pasting, adding and deleting each put a new
 * grid in its place, and only saving reads numbers out of it again. Until then a cell may hold any
 * text, so half-typed figures are not lost. Scatter charts whose series have their own places use
 * a second layout, with a column of places before each series.
 */
import { Plus, X } from "lucide-react";
import { type ClipboardEvent, type KeyboardEvent, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { SlideChartData, SlideChartType } from "#protocol/slides/model.ts";
import { figureIn } from "#protocol/tables/numberText.ts";
import { WritingDialog } from "#src/shell/writingDialog.tsx";
import { labelled } from "#src/services/phrases.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import {
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogScrollBody,
  DialogTitle,
} from "#src/ui/dialog.tsx";
import { typedKey } from "#src/ui/ime.ts";
import {
  type DataGrid,
  dataOf,
  gridOf,
  hasOwnPlaces,
  pairedDataOf,
  pairedGridOf,
  pasteInto,
  withoutRow,
  withoutSeries,
} from "./chartGrid.ts";

/**
 * `onSave` receives data already fitted to `type`, and `onClose` follows it at once; cancelling
 * calls `onClose` alone.
 */
export interface ChartDataDialogProps {
  type: SlideChartType;
  data: SlideChartData;
  onSave: (data: SlideChartData) => void;
  onClose: () => void;
}

/** What a chart shows, as a small sheet: series beside each other, what they are measured at in the first column. */
export function ChartDataDialog({ type, data, onSave, onClose }: ChartDataDialogProps) {
  const { t } = useTranslation("kivslide");
  // Settled once for the life of the dialog: the grid is built in this layout and must be read
  // back in the same one, even if `data` change meanwhile.
  const [isPaired] = useState(() => hasOwnPlaces(type, data));
  // The first grid is kept as it was, because comparing with it tells whether anything has been
  // written.
  const [begun] = useState<DataGrid>(() => (isPaired ? pairedGridOf(data) : gridOf(data)));
  const [grid, setGrid] = useState(begun);
  const sheet = useRef<HTMLTableElement>(null);
  const isRound = type === "pie" || type === "ring";
  // Rows are taken to be as wide as the header, so a new row gets this many empty cells.
  const columns = grid[0]!.length;

  // Paired sheets run place, values, place, values, so the even columns hold places; otherwise the
  // first column alone does.
  const isPlace = (column: number) => (isPaired ? column % 2 === 0 : column === 0);

  // `with` copies the row and the grid instead of changing them. Writing in place would alter
  // `begun` too and hide the edit from React.
  const write = (row: number, column: number, text: string) =>
    setGrid(grid.with(row, grid[row]!.with(column, text)));
  const paste = (event: ClipboardEvent, row: number, column: number) => {
    const text = event.clipboardData.getData("text/plain");
    // A single value is left to the browser, which inserts it at the cursor. Trimming first lets
    // "5" with a line break after it, as one copied cell may come, count as a single value; "5,
    // tab, 6" is spread over cells instead.
    if (!/[\t\n]/.test(text.trim())) return;
    event.preventDefault();
    setGrid(pasteInto(grid, row, column, text));
  };
  const move = (event: KeyboardEvent, row: number, column: number) => {
    // Other keys find no step and keep their usual effect in the input, such as moving the cursor
    // left or right.
    const step = { Enter: 1, ArrowDown: 1, ArrowUp: -1 }[typedKey(event) ?? ""];
    if (!step) return;
    event.preventDefault();
    // Past the last row, or above a column of places, there is no such input: nothing is found and
    // the focus stays where it is.
    sheet.current?.querySelector<HTMLElement>(`[data-cell="${row + step} ${column}"]`)?.focus();
  };
  const save = () => {
    // An unpaired sheet doesn't show where each series is measured, so `dataOf` also needs the
    // former data to keep those places for labels that weren't changed.
    onSave(isPaired ? pairedDataOf(grid) : dataOf(type, grid, data));
    onClose();
  };

  // `isWritten` compares identity, so text typed and then taken back still counts as written.
  // Deleting stops at the header with one row, and at one series: two columns are a label column
  // or a column of places with its values. A new paired series starts with the places of the first
  // one. Text marked invalid doesn't prevent saving; it is read as 0.
  return (
    <WritingDialog onClose={onClose} isWritten={grid !== begun} className="max-w-[720px]">
      <DialogHeader>
        <DialogTitle>{t("property.chart.editData", "编辑数据")}</DialogTitle>
        <DialogDescription>
          {t("property.chart.editHint", "可直接从表格软件中复制并粘贴到任意单元格。")}
        </DialogDescription>
      </DialogHeader>
      <DialogScrollBody className="overflow-x-auto">
        <table ref={sheet} className="border-separate border-spacing-1">
          <tbody>
            {grid.map((cells, row) => (
              <tr key={row}>
                {cells.map((text, column) => (
                  <td key={column} className="group/cell relative p-0">
                    {row === 0 && isPlace(column) ? (
                      type === "scatter" && <span className="px-2 text-sm text-muted">X</span>
                    ) : (
                      <input
                        data-cell={`${row} ${column}`}
                        value={text}
                        inputMode={row > 0 && !isPlace(column) ? "decimal" : undefined}
                        aria-invalid={
                          row > 0 && !isPlace(column) && text.trim() !== "" && figureIn(text) === undefined
                        }
                        aria-label={`${row + 1}, ${column + 1}`}
                        className={`h-7 w-28 rounded-control border border-line bg-control px-2 aria-invalid:border-danger ${row === 0 || isPlace(column) ? "font-semibold" : "text-right tabular-nums"}`}
                        onChange={({ target }) => write(row, column, target.value)}
                        onPaste={(event) => paste(event, row, column)}
                        onKeyDown={(event) => move(event, row, column)}
                      />
                    )}
                    {row === 0 && !isPlace(column) && columns > 2 && (
                      <IconButton
                        size="small"
                        label={labelled(t("common.delete", "删除"), text || String(column + 1))}
                        className="absolute top-0.5 right-0.5 opacity-0 group-hover/cell:opacity-100 focus-visible:opacity-100"
                        onClick={() => setGrid(withoutSeries(grid, column, isPaired))}
                      >
                        <X size={12} />
                      </IconButton>
                    )}
                  </td>
                ))}
                <td className="p-0">
                  {row === 0
                    ? !isRound && (
                        <IconButton
                          size="small"
                          label={t("property.chart.addSeries", "添加系列")}
                          onClick={() =>
                            setGrid(grid.map((each) => [...each, ...(isPaired ? [each[0]!] : []), ""]))
                          }
                        >
                          <Plus size={14} />
                        </IconButton>
                      )
                    : grid.length > 2 && (
                        <IconButton
                          size="small"
                          label={labelled(t("common.delete", "删除"), cells[0] || String(row + 1))}
                          onClick={() => setGrid(withoutRow(grid, row))}
                        >
                          <X size={12} />
                        </IconButton>
                      )}
                </td>
              </tr>
            ))}
          </tbody>
        </table>
        <Button
          variant="quiet"
          size="small"
          icon={<Plus size={14} />}
          onClick={() => setGrid([...grid, Array<string>(columns).fill("")])}
        >
          {t("property.chart.addRow", "添加一行")}
        </Button>
      </DialogScrollBody>
      <DialogFooter>
        <Button onClick={onClose}>{t("common.cancel", "取消")}</Button>
        <Button variant="primary" onClick={save}>
          {t("property.apply", "应用")}
        </Button>
      </DialogFooter>
    </WritingDialog>
  );
}
