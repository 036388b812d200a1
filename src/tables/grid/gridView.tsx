import { useRef, useState } from "react";
import type { FoundCells } from "#src/tables/data/search.ts";
import type { SelectionValue } from "./engine/types.ts";
import { GridBar } from "./host/gridBar.tsx";
import { GridBody, type GridBodyHandle } from "./host/gridBody.tsx";
import { UndoKeys } from "./viewBar.tsx";

const NOTHING: SelectionValue = { type: "None", ranges: [] };

export interface GridViewProps {
  /** The person works in this pane: its keys undo and search here. */
  isPaneActive: boolean;
  /** To which a link led. */
  recordId?: string | undefined;
  /** Another one each time that a link leads here. */
  openedAt?: string | undefined;
  /** Without its bar. */
  isEmbedded?: boolean;
}

/** A table as a grid, below what its view asks for. */
export function GridView({ isEmbedded = false, ...props }: GridViewProps) {
  if (!isEmbedded) return <GridWithBar {...props} />;
  return (
    <>
      <UndoKeys isPaneActive={props.isPaneActive} />
      <GridBody found={null} />
    </>
  );
}

function GridWithBar({ isPaneActive, ...led }: GridViewProps) {
  const body = useRef<GridBodyHandle>(null);
  const [selection, setSelection] = useState(NOTHING);
  const [found, setFound] = useState<FoundCells | null>(null);
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <GridBar isPaneActive={isPaneActive} selection={selection} bodyRef={body} onFound={setFound} />
      <GridBody ref={body} {...led} found={found} onSelectionChanged={setSelection} />
    </div>
  );
}
