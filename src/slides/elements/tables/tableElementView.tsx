import { type MouseEvent, Suspense, useRef } from "react";
import type { SlideTableElement } from "#protocol/slides/model.ts";
import { late } from "#src/ui/late.ts";
import type { ElementMode } from "../frame.ts";
import { useSettled } from "../useSettled.ts";
import type { CellPosition } from "./cells.ts";
import { TableGrid } from "./tableGrid.tsx";
import { TableThumbnail } from "./tableThumbnail.tsx";

export interface TableElementViewProps {
  element: SlideTableElement;
  mode: ElementMode;
  isEditing?: boolean;
}

const TableEditor = late(async () => ({ default: (await import("./tableEditor.tsx")).TableEditor }));

export function TableElementView({ element, mode, isEditing = false }: TableElementViewProps) {
  const isSettled = useSettled(mode);
  const pressed = useRef<CellPosition>([0, 0]);
  if (!isSettled) return <TableThumbnail element={element} />;
  const still = <TableGrid element={element} />;
  if (mode !== "edit") return still;
  const remember = ({ target }: MouseEvent) => {
    const place = cellAt(target);
    if (place) pressed.current = place;
  };
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- only notes where the press was
    <div style={{ height: "100%" }} onMouseDownCapture={remember}>
      {isEditing ? (
        <Suspense fallback={still}>
          <TableEditor element={element} startRef={pressed} />
        </Suspense>
      ) : (
        still
      )}
    </div>
  );
}

export function cellAt(target: EventTarget): CellPosition | undefined {
  const cell = target instanceof Element ? target.closest<HTMLElement>("td[data-row]") : null;
  return cell ? [Number(cell.dataset["row"]), Number(cell.dataset["column"])] : undefined;
}
