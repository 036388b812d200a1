import { CircleAlert } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { Button } from "#src/ui/button.tsx";
import type { CellAddress, CellError, GridGeometry, ScrollState } from "../engine/types.ts";
import type { GridOverlayState } from "../input/createGrid.ts";

export interface PlacedCellError extends Pick<CellError, "errorMsg" | "onRetry" | "onDismiss"> {
  /** Column and linear row. */
  cellItem: CellAddress;
}

interface ErrorIndicatorProps {
  cellErrors: readonly PlacedCellError[];
  coordInstance: GridGeometry;
  scrollState: Pick<ScrollState, "scrollLeft" | "scrollTop">;
}

/** Errors of cells that show now; those in folded groups and unread pages wait. */
export function CellErrors({ state }: { state: GridOverlayState }) {
  const { rows, columns, cellErrors } = state.props;
  const placed = cellErrors.flatMap(({ recordId, fieldId, ...error }): PlacedCellError[] => {
    const realRow = rows.indexOf(recordId);
    const row = realRow === undefined ? undefined : state.real2RowIndex(realRow);
    const column = columns.findIndex(({ id }) => id === fieldId);
    return row === undefined || column < 0 ? [] : [{ ...error, cellItem: [column, row] }];
  });
  return (
    <ErrorIndicator cellErrors={placed} coordInstance={state.coordInstance} scrollState={state.scrollState} />
  );
}

/** A sign at each cell that something went wrong with; what it was stands behind it. */
export function ErrorIndicator({ cellErrors, coordInstance, scrollState }: ErrorIndicatorProps) {
  const { t } = useTranslation("table");
  const layer = useRef<HTMLDivElement>(null);
  const [openKey, setOpenKey] = useState<string | null>(null);

  useEffect(() => {
    const closeElsewhere = (event: PointerEvent) => {
      if (!layer.current?.contains(event.target as Node)) setOpenKey(null);
    };
    window.addEventListener("pointerdown", closeElsewhere, true);
    return () => window.removeEventListener("pointerdown", closeElsewhere, true);
  }, []);

  if (cellErrors.length === 0) return null;
  const title = t("cellError.title", "错误");
  return (
    <div ref={layer} data-grid-overlay="cell-errors" className="pointer-events-none absolute inset-0">
      {cellErrors.map(({ cellItem, errorMsg, onRetry, onDismiss }) => {
        const box = boxInSight(cellItem, coordInstance, scrollState);
        if (!box) return null;
        const key = `error-${cellItem[0]}-${cellItem[1]}`;
        const isOpen = key === openKey;
        const act = (action: () => void) => () => {
          setOpenKey(null);
          action();
        };
        return (
          <div
            key={key}
            className="absolute"
            style={{ left: box.x, top: box.y, width: box.width, height: box.height }}
          >
            <span
              className="pointer-events-auto absolute top-1 right-1"
              onPointerEnter={() => setOpenKey(key)}
              onPointerLeave={() => setOpenKey((open) => (open === key ? null : open))}
            >
              <button
                type="button"
                aria-label={title}
                aria-expanded={isOpen}
                className="flex size-6 items-center justify-center rounded-full bg-danger-soft text-danger"
                onClick={() => setOpenKey(isOpen ? null : key)}
              >
                <CircleAlert size={14} aria-hidden />
              </button>
              {isOpen && (
                <div
                  role="tooltip"
                  className="absolute top-7 right-0 z-1 w-70 rounded-card border border-line bg-raised p-3 text-base shadow-floating"
                >
                  <div className="font-semibold">{title}</div>
                  <div className="break-words select-text">{errorMsg}</div>
                  {(onRetry || onDismiss) && (
                    <div className="mt-2 flex justify-end gap-2">
                      {onDismiss && (
                        <Button size="small" variant="ghost" onClick={act(onDismiss)}>
                          {t("cellError.dismiss", "关闭")}
                        </Button>
                      )}
                      {onRetry && (
                        <Button size="small" onClick={act(onRetry)}>
                          {t("cellError.retry", "重试")}
                        </Button>
                      )}
                    </div>
                  )}
                </div>
              )}
            </span>
          </div>
        );
      })}
    </div>
  );
}

/** The sign's own size: a cell that shows less of itself has none. */
const SIGN = 24;

/** Nothing for a cell whose upper right corner is out of sight. */
function boxInSight(
  [column, row]: CellAddress,
  geometry: GridGeometry,
  { scrollLeft, scrollTop }: Pick<ScrollState, "scrollLeft" | "scrollTop">,
) {
  const x = geometry.getColumnRelativeOffset(column, scrollLeft);
  const y = geometry.getRowOffset(row) - scrollTop;
  const width = geometry.getColumnWidth(column);
  const isFrozen = column < geometry.freezeColumnCount;
  const isAcross =
    isFrozen || (x + width - SIGN >= geometry.freezeRegionWidth && x <= geometry.containerWidth);
  const isDown = y >= geometry.rowInitSize - 4 && y <= geometry.containerHeight - SIGN;
  return isAcross && isDown ? { x, y, width, height: geometry.getRowHeight(row) } : undefined;
}
