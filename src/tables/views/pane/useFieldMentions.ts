/*
 * Publishes one mention per field in a shared store, under the table's id, while the table is
 * visible and its name is known.
 */
import { useEffect } from "react";
import { useFurtherMentions } from "#src/chat/runtime/useFurtherMentions.ts";
import { useTable, useTableSurface } from "#src/tables/data/scope.tsx";

/** Lets people point the agent to each field of a table, as long as they look at it. */
export function useFieldMentions(isVisible: boolean): void {
  const { tableId } = useTableSurface().session;
  const name = useTable(({ table }) => table?.name ?? "");
  const spaceId = useTable(({ table }) => table?.space_id);
  const fields = useTable((state) => state.fields);
  useEffect(() => {
    if (!isVisible || !name) return undefined;
    const refs = fields.map((field) => ({
      id: `field:${field.id}`,
      type: "field",
      resourceId: field.id,
      label: `${name} · ${field.name}`,
      ...(spaceId && { spaceId }),
      meta: { tableId },
    }));
    useFurtherMentions.setState({ [tableId]: refs });
    // Runs before each renewed list too, not only at the end. `setState` merges by key, so the
    // mentions of other tables stay.
    return () => useFurtherMentions.setState({ [tableId]: [] });
  }, [tableId, name, spaceId, fields, isVisible]);
}
