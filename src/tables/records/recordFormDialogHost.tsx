/*
 * Maps the open records of the surface in scope to dialogs: a new record gets one kind, an
 * existing record the other, and both come from one module through a dynamic import. A record with
 * another table's id is drawn inside that table's own scope and is read-only. Closing and moving
 * on go back to the shared list with the surface and the very record object that was drawn here.
 */
import { Fragment, type ReactNode } from "react";
import { TableScope, useTableSurface } from "#src/tables/data/scope.tsx";
import { useOpenTable } from "#src/tables/data/useOpenTable.ts";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { closeRecord, goToRecord, RecordHost, useOpenRecords } from "./openRecord.ts";

const load = () => import("./panel/recordFormDialog.tsx");
const RecordFormDialog = late(async () => ({ default: (await load()).RecordFormDialog }));
const NewRecordDialog = late(async () => ({ default: (await load()).NewRecordDialog }));

/** Draws what `openRecord()` opens. Stands once in each place that shows a table. */
export function RecordFormDialogHost() {
  const surface = useTableSurface();
  const records = useOpenRecords(surface);
  return (
    <RecordHost value={surface}>
      <LateParts>
        {records.map((record, index) => {
          const close = () => closeRecord(surface, record);
          const { otherTableId } = record;
          const dialog =
            record.kind === "new" ? (
              <NewRecordDialog {...record} onClose={close} />
            ) : (
              <RecordFormDialog
                {...record}
                onClose={close}
                {...(otherTableId
                  ? // the person works in this table, and only looks something up in the other one
                    { isReadOnly: true }
                  : { onGo: (recordId: string) => goToRecord(surface, record, recordId) })}
              />
            );
          // The place in the list is the key, so a dialog can stay mounted when another record
          // takes the same place.
          return otherTableId ? (
            <OtherTable key={index} tableId={otherTableId}>
              {dialog}
            </OtherTable>
          ) : (
            <Fragment key={index}>{dialog}</Fragment>
          );
        })}
      </LateParts>
    </RecordHost>
  );
}

function OtherTable({ tableId, children }: { tableId: string; children: ReactNode }) {
  const surface = useOpenTable(tableId, LINKED);
  // Without a surface nothing is drawn, so the dialog never mounts outside the scope of its own
  // table.
  return surface && <TableScope surface={surface}>{children}</TableScope>;
}

/**
 * Made once, so that the hook gets the same object at each render.
 */
const LINKED = { surfaceId: "linked" };
