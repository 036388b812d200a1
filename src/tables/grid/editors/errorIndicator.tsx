/*
 * Puts a sign on each visible cell that has an error and shows the message, the typed text and the
 * possible actions in a tooltip beside it. CellErrors translates record and field ids into a
 * column and a linear row; ErrorIndicator then places the signs by geometry and scroll state. A
 * single key says which tooltip is open, so opening one closes another. Hovering, clicking the
 * sign, pressing elsewhere and the actions all work through that key.
 */
import { CircleAlert } from "lucide-react";
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { CopyButton } from "#src/ui/copy.tsx";
import type { CellAddress, CellError, GridGeometry, ScrollState } from "../engine/types.ts";
import type { GridOverlayState } from "../input/createGrid.ts";
import { BesideElement } from "./besideElement.tsx";
import { boxInSight } from "./boxInSight.ts";

export interface PlacedCellError extends Pick<CellError, "errorMsg" | "typed" | "onRetry" | "onDismiss"> {
  /** The cell by its column and linear row. */
  cellItem: CellAddress;
  /** Whether the sign stands at the cell's beginning: a number whose last digits are hidden reads as another one. */
  isAtStart?: boolean;
}

/**
 * Marks both the layer of signs and the tooltip, which a portal puts elsewhere in the page. It
 * goes into an attribute selector without quotes, so it has to stay a valid CSS identifier.
 */
const OVERLAY = "cell-errors";

interface ErrorIndicatorProps {
  cellErrors: readonly PlacedCellError[];
  coordInstance: GridGeometry;
  scrollState: Pick<ScrollState, "scrollLeft" | "scrollTop">;
}

/** Errors of cells that show now; those in folded groups and unread pages wait. */
export function CellErrors({ state }: { state: GridOverlayState }) {
  const { rows, columns, cellErrors } = state.props;
  // An empty list drops an error whose record has no row on display or whose field is not among
  // the columns; a list of one keeps it.
  const placed = cellErrors.flatMap(({ recordId, fieldId, ...error }): PlacedCellError[] => {
    const realRow = rows.indexOf(recordId);
    const row = realRow === undefined ? undefined : state.real2RowIndex(realRow);
    const column = columns.findIndex(({ id }) => id === fieldId);
    if (row === undefined || column < 0) return [];
    // Cell content is asked for by the real row, while the sign is placed by the linear one. The
    // two must not be swapped, as they can differ. The real row is known here, because without it
    // there would be no linear row either.
    const isAtStart = state.props.getCellContent([column, realRow!]).type === "Number";
    return [{ ...error, cellItem: [column, row], isAtStart }];
  });
  return (
    <ErrorIndicator cellErrors={placed} coordInstance={state.coordInstance} scrollState={state.scrollState} />
  );
}

/** A sign at each cell that something went wrong with; what it was stands behind it. */
export function ErrorIndicator({ cellErrors, coordInstance, scrollState }: ErrorIndicatorProps) {
  const { t } = useTranslation("table");
  const [openKey, setOpenKey] = useState<string | null>(null);
  // Held as state and not as a plain ref, because the tooltip needs the element to hang on: the
  // button has to be mounted first, and setting it brings the render that shows the tooltip. When
  // the sign closes, React sets it back to null.
  const [sign, setSign] = useState<HTMLElement | null>(null);

  useEffect(() => {
    const closeElsewhere = ({ target }: PointerEvent) => {
      // A press inside the tooltip counts as inside, since it carries the same mark. The target
      // may be something other than an element, such as the document, which has no closest; that
      // counts as elsewhere.
      if (!(target as Element).closest?.(`[data-grid-overlay=${OVERLAY}]`)) setOpenKey(null);
    };
    // Listens in the capture phase, so a handler further down that stops the event cannot keep the
    // tooltip open. Removing the listener needs the same flag.
    window.addEventListener("pointerdown", closeElsewhere, true);
    return () => window.removeEventListener("pointerdown", closeElsewhere, true);
  }, []);

  // Stands after the hooks, which have to run in the same order on every render, also when there
  // are no errors.
  if (cellErrors.length === 0) return null;
  const title = t("cellError.title", "错误");
  return (
    <div data-grid-overlay={OVERLAY} className="pointer-events-none absolute inset-0">
      {cellErrors.map(({ cellItem, isAtStart, errorMsg, typed, onRetry, onDismiss }) => {
        // No box means that the cell's upper right corner is out of sight; the sign and an open
        // tooltip then go with it.
        const box = boxInSight(cellItem, coordInstance, scrollState);
        if (!box) return null;
        const key = `error-${cellItem[0]}-${cellItem[1]}`;
        const isOpen = key === openKey;
        // Closes the tooltip before the action runs, so it is gone even if the action leaves the
        // error in place.
        const act = (action: () => void) => () => {
          setOpenKey(null);
          action();
        };
        // The tooltip is a React child of the span with the pointer handlers, so moving from the
        // sign into it does not count as leaving, although it lies elsewhere in the page. Leaving
        // closes only the span's own key; another sign that has opened meanwhile stays open.
        return (
          <div
            key={key}
            className="absolute bg-danger/10"
            style={{ left: box.x, top: box.y, width: box.width, height: box.height }}
          >
            <span
              className={cx("pointer-events-auto absolute top-1", isAtStart ? "left-1" : "right-1")}
              onPointerEnter={() => setOpenKey(key)}
              onPointerLeave={() => setOpenKey((open) => (open === key ? null : open))}
            >
              <button
                ref={isOpen ? setSign : undefined}
                type="button"
                aria-label={title}
                aria-expanded={isOpen}
                className="flex size-6 items-center justify-center rounded-full text-danger"
                onClick={() => setOpenKey(isOpen ? null : key)}
              >
                <CircleAlert size={14} aria-hidden />
              </button>
              {isOpen && sign && (
                <BesideElement
                  element={sign}
                  placement={isAtStart ? "bottom-start" : "bottom-end"}
                  data-grid-overlay={OVERLAY}
                  role="tooltip"
                  // without a gap that the pointer would have to jump over
                  className="w-70 p-3 before:absolute before:inset-x-0 before:-inset-y-2 before:-z-1"
                >
                  <div className="font-semibold">{title}</div>
                  <div className="break-words select-text">{errorMsg}</div>
                  {typed && (
                    <div className="mt-2 flex items-start gap-1">
                      <div className="max-h-30 min-w-0 flex-1 overflow-y-auto break-words whitespace-pre-wrap text-muted select-text">
                        {typed}
                      </div>
                      <CopyButton text={typed} />
                    </div>
                  )}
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
                </BesideElement>
              )}
            </span>
          </div>
        );
      })}
    </div>
  );
}
