/*
 * Chooses how a table is shown: as a sketch of its lines until `useSettled` says otherwise, then
 * as the full grid, and with the editor while somebody edits it. The same grid is the fallback
 * while the editor's parts are still on their way.
 */
import type { SlideTableElement } from "#protocol/slides/model.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import type { ElementMode } from "../frame.ts";
import { useSettled } from "../useSettled.ts";
// hears the press by which the editor opens
import "./lastPress.ts";
import { TableGrid } from "./tableGrid.tsx";
import { TableThumbnail } from "./tableThumbnail.tsx";
import { TableEditor } from "../writing.ts";

export interface TableElementViewProps {
  element: SlideTableElement;
  mode: ElementMode;
  isEditing?: boolean;
}

export function TableElementView({ element, mode, isEditing = false }: TableElementViewProps) {
  const isSettled = useSettled(mode);
  if (!isSettled) return <TableThumbnail element={element} />;
  const still = <TableGrid element={element} />;
  if (!isEditing) return still;
  return (
    <LateParts fallback={still}>
      <TableEditor element={element} />
    </LateParts>
  );
}
