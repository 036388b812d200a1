import type { RefObject } from "react";
import type { SlideTableElement } from "#protocol/slides/model.ts";
import type { CellPosition } from "./cells.ts";
import { TableGrid } from "./tableGrid.tsx";

export interface TableEditorProps {
  element: SlideTableElement;
  startRef: RefObject<CellPosition>;
}

export const TableEditor = ({ element }: TableEditorProps) => <TableGrid element={element} />;
