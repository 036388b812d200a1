import { useMemo } from "react";
import type { UndoAnswer } from "#protocol/api/table.ts";
import { useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import type { TableSurface } from "#src/tables/data/types.ts";
import { VersionPanel } from "#src/versions/versionPanel.tsx";
import { perSurface } from "./perSurface.ts";
import { FieldBatchRestoreDialog } from "./versions/fieldBatchRestoreDialog.tsx";
import { tableVersionSource } from "./versions/tableVersionSource.ts";

const histories = perSurface(false);
const stayed = perSurface<Pick<UndoAnswer, "restorable_fields" | "unrestorable_fields"> | null>(null);

export const openTableHistory = (surface: TableSurface): void => histories.write(surface, true);

/** A step back has left some fields as they are: tells which, and where else they may come from. */
export function tellFieldsThatStayed(surface: TableSurface, answer: UndoAnswer): void {
  if (answer.unrestorable_fields.length > 0) stayed.write(surface, answer);
}

/** What the table was. Covers the positioned element in which it stands while somebody looks at it. */
export function TableHistory() {
  const surface = useTableSurface();
  const { session } = surface;
  const name = useTable(({ table }) => table?.name ?? "");
  const mayChange = useTable(({ rights }) => rights.records && rights.fields);
  const source = useMemo(() => tableVersionSource(session, mayChange), [session, mayChange]);
  const isOpen = histories.useValue(surface);
  const fields = stayed.useValue(surface);
  return (
    <>
      {isOpen && <VersionPanel source={source} name={name} onClose={() => histories.write(surface, false)} />}
      {fields && (
        <FieldBatchRestoreDialog
          restorableIds={fields.restorable_fields}
          unrestorableIds={fields.unrestorable_fields}
          onOpenVersionHistory={() => openTableHistory(surface)}
          onClose={() => stayed.write(surface, null)}
        />
      )}
    </>
  );
}
