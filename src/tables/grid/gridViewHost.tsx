import { useRef, useState } from "react";
import type { FoundCells } from "#src/tables/data/search.ts";
import type { SelectionValue } from "./engine/types.ts";
import { GridToolbarWithFilters } from "./host/gridToolbarWithFilters.tsx";
import { GridViewBody, type GridViewBodyHandle } from "./host/gridViewBody.tsx";
import { UndoKeys } from "./tableToolbar.tsx";

const NOTHING: SelectionValue = { type: "None", ranges: [] };

export interface GridViewHostProps {
  /** Whether the person works in this pane: its keys undo and search here. */
  isPaneActive: boolean;
  /** The record to which a link led. */
  recordId?: string | undefined;
  /** Another value each time that a link leads to the table. */
  openedAt?: string | undefined;
  /** Whether the table shows without its bar. */
  isEmbedded?: boolean;
}

/** A table as a grid, below what its view asks for. */
export function GridViewHost({ isEmbedded = false, ...props }: GridViewHostProps) {
  if (!isEmbedded) return <GridWithBar {...props} />;
  return (
    <>
      <UndoKeys isPaneActive={props.isPaneActive} />
      <GridViewBody found={null} />
    </>
  );
}

function GridWithBar({ isPaneActive, ...led }: GridViewHostProps) {
  const body = useRef<GridViewBodyHandle>(null);
  const [selection, setSelection] = useState(NOTHING);
  const [found, setFound] = useState<FoundCells | null>(null);
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <GridToolbarWithFilters
        isPaneActive={isPaneActive}
        selection={selection}
        bodyRef={body}
        onFound={setFound}
      />
      <GridViewBody ref={body} {...led} found={found} onSelectionChanged={setSelection} />
    </div>
  );
}
