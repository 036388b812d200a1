import type { TableView } from "#protocol/tables/model.ts";
import type { Backend } from "../../core/backend.ts";
import { fieldsOf, maySee } from "../fields.ts";
import type { Admitted } from "../rights.ts";
import { type ViewSettings, viewsOf } from "./viewRows.ts";

/**
 * Rules on fields that somebody may not see go on counting for them, but tell nothing of what these hold: they are
 * missing in what this person gets, and stay when this person changes the others.
 */

type Reader = Pick<Admitted, "table" | "role">;
type Rules = Partial<Pick<ViewSettings, "filters" | "sorts" | "groups">>;

export const viewsFor = (backend: Pick<Backend, "db">, reader: Reader): TableView[] =>
  viewsOf(backend.db, reader.table.id).map((view) => viewFor(backend, reader, view));

export function viewFor(backend: Pick<Backend, "db">, reader: Reader, view: TableView): TableView {
  const hidden = hiddenFrom(backend, reader);
  return hidden.size === 0 ? view : { ...view, ...choose(view, ({ field_id }) => !hidden.has(field_id)) };
}

/** The changes of somebody who may not see all rules. */
export function withHiddenRules<Changes extends Rules>(
  backend: Pick<Backend, "db">,
  reader: Reader,
  view: TableView,
  changes: Changes,
): Changes {
  const hidden = hiddenFrom(backend, reader);
  if (hidden.size === 0) return changes;
  const kept = choose(view, ({ field_id }) => hidden.has(field_id));
  const given = choose(changes, ({ field_id }) => !hidden.has(field_id));
  return {
    ...changes,
    ...(given.filters && { filters: [...kept.filters!, ...given.filters] }),
    ...(given.sorts && { sorts: [...kept.sorts!, ...given.sorts] }),
    ...(given.groups && { groups: [...kept.groups!, ...given.groups] }),
  };
}

const hiddenFrom = ({ db }: Pick<Backend, "db">, { table, role }: Reader) =>
  new Set(
    fieldsOf(db, table.id)
      .filter((field) => !maySee(field, role))
      .map(({ id }) => id),
  );

const choose = (
  { filters, sorts, groups }: Rules,
  which: (rule: { field_id: string }) => boolean,
): Rules => ({
  ...(filters && { filters: filters.filter(which) }),
  ...(sorts && { sorts: sorts.filter(which) }),
  ...(groups && { groups: groups.filter(which) }),
});
