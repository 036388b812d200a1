/*
 * Marks what is being filled: a progress ring with a stop button at the top of a column, a pulsing
 * dot in a cell. Positions are worked out from geometry and scroll state on each render, and
 * whatever is out of sight is left out. The layer itself lets the pointer through to the grid;
 * only the stop buttons take it.
 */
import { X } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { GridOverlayState } from "../input/createGrid.ts";
import { boxInSight, columnInSight } from "./boxInSight.ts";

/** Cells and columns that somebody else is filling right now, and the way to stop that. */
export function CellLoadingOverlay({ state }: { state: GridOverlayState }) {
  const { t } = useTranslation("table");
  const { coordInstance, scrollState, real2RowIndex } = state;
  const { cellLoadings = [], columnLoadings = [] } = state.props;
  // Keyed by "column,row", so a cell that is reported twice gets one dot and React sees no
  // duplicate keys.
  const cells = new Map(cellLoadings.map((cell) => [cell.join(), cell]));
  return (
    <div className="pointer-events-none absolute inset-0">
      {columnLoadings.map(({ index, progress, onCancel }) => {
        const column = columnInSight(index, coordInstance, scrollState);
        return (
          column && (
            <div key={index} className="absolute top-0 h-6" style={{ left: column.x, width: column.width }}>
              <button
                type="button"
                data-grid-overlay="column-loading"
                aria-label={t("grid.stopFilling", "停止填充")}
                onClick={onCancel}
                className="pointer-events-auto absolute top-0.5 right-1 flex size-5 items-center justify-center rounded-full text-muted hover:text-foreground"
                style={{ background: ringOf(progress) }}
              >
                <span className="flex size-4 items-center justify-center rounded-full bg-sunken">
                  <X size={10} aria-hidden />
                </span>
              </button>
            </div>
          )
        );
      })}
      {[...cells].map(([key, [column, realRow]]) => {
        // Loadings name real rows, whereas geometry counts linear ones. A row without a linear
        // index is not on display and gets no dot.
        const row = real2RowIndex(realRow);
        const box = row === undefined ? undefined : boxInSight([column, row], coordInstance, scrollState);
        return (
          box && (
            <span
              key={key}
              className="absolute size-2 animate-pulse rounded-full bg-warning"
              style={{ left: box.x + box.width - 14, top: box.y + 6 }}
            />
          )
        );
      })}
    </div>
  );
}

/**
 * Progress is a share from 0 to 1 and is clamped to it: 0.25 gives 90deg, 1.5 gives 360deg. The
 * border colour's stop at 0 makes it begin right where the filled part ends, with a hard edge.
 */
const ringOf = (progress: number) =>
  `conic-gradient(currentColor ${Math.min(1, Math.max(0, progress)) * 360}deg, hsl(var(--border)) 0)`;
