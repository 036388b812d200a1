import { Suspense } from "react";
import type { SlideTableElement } from "#protocol/slides/model.ts";
import { late } from "#src/ui/late.ts";
import type { ElementMode } from "../frame.ts";
import { useSettled } from "../useSettled.ts";
// hears the press by which the editor opens
import "./lastPress.ts";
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
  if (!isSettled) return <TableThumbnail element={element} />;
  const still = <TableGrid element={element} />;
  if (!isEditing) return still;
  return (
    <Suspense fallback={still}>
      <TableEditor element={element} />
    </Suspense>
  );
}
