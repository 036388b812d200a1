/*
 * Lays invisible strips over the ends of columns and rows and turns dragging them into new sizes.
 * Each move gives a draft reckoned from the stored table, and the release hands over the last one.
 * The strips are placed by the table as drawn, so they go along with the gesture.
 */
import type { MouseEvent } from "react";
import type { SlideTableElement } from "#protocol/slides/model.ts";
import { useDeck } from "../../store/deckScope.tsx";
import { followMouse } from "../followMouse.ts";
import { heightsOf, resizeColumn, resizeRow, type TableChange, widthsOf } from "./structure.ts";

export interface TableLinesProps {
  /** The table as it is drawn, also in the middle of a gesture. */
  table: SlideTableElement;
  /**
   * The table without the draft. Each move is reckoned from it afresh; reckoning from the drawn
   * table would add earlier moves once more.
   */
  stored: SlideTableElement;
  onDraft: (change: TableChange) => void;
  /**
   * Gets undefined if the mouse was released without a move.
   */
  onEnd: (change: TableChange | undefined) => void;
}

/**
 * Half of it lies on each side of a line: at 100, the strip reaches from 96 to 104.
 */
const CATCHES_PX = 8;

/** The lines after columns and below rows, by which they get another size. */
export function TableLines({ table, stored, onDraft, onEnd }: TableLinesProps) {
  const { store } = useDeck();
  const drag = (event: MouseEvent, change: (dx: number, dy: number) => TableChange) => {
    event.preventDefault();
    event.stopPropagation();
    const { zoom } = store.getState();
    // Kept between the calls because the release brings no distances of its own.
    let last: TableChange | undefined;
    followMouse(
      event,
      stored,
      zoom,
      (dx, dy) => {
        last = change(dx, dy);
        onDraft(last);
      },
      () => onEnd(last),
    );
  };
  const line = { position: "absolute", zIndex: 1 } as const;
  return (
    <>
      {endsOf(widthsOf(table)).map((left, column) => (
        <div
          key={`column ${column}`}
          aria-hidden
          onMouseDown={(event) => drag(event, (dx) => resizeColumn(stored, column, dx))}
          style={{
            ...line,
            left: left - CATCHES_PX / 2,
            top: 0,
            width: CATCHES_PX,
            height: "100%",
            cursor: "col-resize",
          }}
        />
      ))}
      {endsOf(heightsOf(table)).map((top, row) => (
        <div
          key={`row ${row}`}
          aria-hidden
          onMouseDown={(event) => drag(event, (_dx, dy) => resizeRow(stored, row, dy))}
          style={{
            ...line,
            top: top - CATCHES_PX / 2,
            left: 0,
            height: CATCHES_PX,
            width: "100%",
            cursor: "row-resize",
          }}
        />
      ))}
    </>
  );
}

/**
 * Running sums: sizes of 100, 50 and 80 end at 100, 150 and 230.
 */
const endsOf = (sizes: readonly number[]): number[] =>
  sizes.map((_, at) => sizes.slice(0, at + 1).reduce((all, size) => all + size, 0));
