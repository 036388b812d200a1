/**
 * How queries call each table: by its name, or by its id where two have the same. Both sides of a query work this out
 * from the same tables, which are all that the person may read.
 */
export function sqlNames(tables: readonly { id: string; name: string }[]): Map<string, string> {
  const byName = Map.groupBy(tables, ({ name }) => name.toLowerCase());
  return new Map(
    tables.map(({ id, name }) => {
      const isOwn = byName.get(name.toLowerCase())!.length === 1;
      return [id, isOwn && !RESERVED.has(name.toLowerCase()) ? name : id];
    }),
  );
}

/** The table of the records that the person has picked out. */
export const SELECTION = "selection";
/** The table of the records that they see. */
export const CURRENT_VIEW = "current_view";
const RESERVED = new Set([SELECTION, CURRENT_VIEW]);
