/*
 * Serves the routes with which people list, create, change, order and delete a table's views. A
 * request body is parsed by one of the schemas in requests, the caller is admitted to the table,
 * and names of fields are turned into ids before anything is stored. Writes go through changed,
 * which holds the transaction and queues the event for open windows. Views sent back pass through
 * viewFor or viewsFor, as the rows themselves also carry rules on fields that this person may not
 * see.
 */
import type { Context } from "hono";
import { z } from "zod";
import type { ResourceRole } from "#protocol/api/resource.ts";
import { TABLE_EVENT, VIEW } from "#protocol/api/table.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import { type TableView, VIEW_TYPES } from "#protocol/tables/model.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import { answer, pathId, readBody, route } from "../../core/http.ts";
import { oneLine } from "../../core/titles.ts";
import { tellTable } from "../events.ts";
import { tableFailure } from "../failures.ts";
import { type Admitted, admitReader, admitToTable, fieldsFor } from "../rights.ts";
import { claimFormPictures } from "../forms/pictures.ts";
import { withFieldIds } from "./namedFields.ts";
import { viewFor, viewsFor, withHiddenRules } from "./viewRights.ts";
import { findView, insertView, viewsOf, writeSettings } from "./viewRows.ts";

const MAX_CONFIG = 100_000;

/**
 * The length is checked after oneLine has run, so a name that comes out of it empty is refused.
 */
const name = z.string().transform(oneLine).pipe(z.string().min(1).max(100));
const fieldIds = z.array(z.string()).max(TABLE_LIMITS.fields);
const small = (value: unknown) => JSON.stringify(value).length <= MAX_CONFIG;
/**
 * Lenient on purpose of sorting at all: a missing direction, or one spelled otherwise such as
 * "DESC", becomes "asc" instead of failing the request.
 */
const direction = z
  .string()
  .optional()
  .transform((value) => (value === "desc" ? ("desc" as const) : ("asc" as const)));
/**
 * Takes the field under either key; field_id wins where both are given. Only field_id goes on, so
 * later steps have one key to look at.
 */
const order = z
  .object({ field_id: z.string().optional(), field: z.string().optional(), direction })
  .transform(({ field_id, field, direction }) => ({ field_id: field_id ?? field ?? "", direction }));
const columnMeta = z.record(z.string(), z.looseObject({})).refine(small);

/**
 * With partial, a key that wasn't sent stays absent, and an update leaves that setting as it was.
 * An empty list is different: it replaces what was stored.
 */
const settings = z
  .object({
    name,
    view_type: z.enum(VIEW_TYPES),
    description: z.string().max(500),
    filters: z
      .array(
        z.object({
          id: z.string().max(100),
          field_id: z.string(),
          operator: z.string().max(50),
          value: z.unknown(),
          enabled: z.boolean().optional(),
        }),
      )
      .max(TABLE_LIMITS.rules)
      .refine(small),
    filter_logic: z.enum(["and", "or"]),
    sorts: z.array(order).max(TABLE_LIMITS.sorts),
    groups: z.array(order).max(TABLE_LIMITS.sorts),
    visible_fields: fieldIds,
    field_order: fieldIds,
    column_meta: columnMeta,
    config: z.looseObject({}).refine(small),
    is_shared: z.boolean(),
    is_locked: z.boolean(),
  })
  .partial();

/**
 * For create, name is set again because partial has made it optional in settings.
 */
const requests = {
  create: settings.extend({ table_id: z.string(), name }),
  update: settings,
  columns: z.object({ column_meta: columnMeta }),
  reorder: z.object({ view_orders: z.array(z.object({ view_id: z.string(), order: z.number() })) }),
};

export function viewRoutes(backend: Backend) {
  const { api, db } = backend;

  // The id in this path is the table's, as in REORDER; UPDATE, COLUMN_META and DELETE take the id
  // of a view.
  api.get(route(VIEW.LIST, "id"), (c) => {
    const admitted = admitReader(backend, c, pathId(c, "id"));
    return answer<typeof VIEW.LIST>(c, { views: viewsFor(backend, admitted) });
  });

  api.post(VIEW.CREATE, async (c) => {
    // insertView writes all that it doesn't know as a column into the settings JSON, so table_id
    // has to be split off here.
    const { table_id, ...given } = await readBody(c, requests.create);
    const admitted = admitToTable(backend, c, table_id, "editor");
    const view = withFieldIds(given, fieldsFor(backend, admitted));
    const id = changed(admitted, () => {
      claimFormPictures(backend, admitted, view.config);
      return insertView(backend, admitted.table, view);
    });
    return answer<typeof VIEW.CREATE>(c, viewFor(backend, admitted, findView(db, id)!));
  });

  api.patch(route(VIEW.UPDATE, "id"), async (c) => {
    // The body is read before the view. From there on nothing awaits, so no other request handled
    // by this process can lock or change the view between the check and the write.
    const given = await readBody(c, requests.update);
    const { admitted, view } = admitToView(c, "editor");
    const changes = withFieldIds(given, fieldsFor(backend, admitted));
    // What boardColumns answers comes last and so replaces the config of the request. The three
    // named values have columns of their own; rest goes into the settings JSON.
    const { name, view_type, is_locked, ...rest } = { ...changes, ...boardColumns(view, changes) };
    // A locked view accepts is_locked alone. Unlocking and renaming in one request, { is_locked:
    // false, name: "x" }, is refused; it takes two.
    if (view.is_locked && Object.keys(changes).some((key) => key !== "is_locked"))
      throw tableFailure("VIEW_LOCKED");
    changed(admitted, () => {
      claimFormPictures(backend, admitted, rest.config);
      // A null keeps the column's value. That is why a missing is_locked must become null, while
      // false becomes 0 and does unlock.
      db.run`UPDATE table_views SET name = coalesce(${name ?? null}, name), type = coalesce(${view_type ?? null}, type),
        is_locked = coalesce(${is_locked === undefined ? null : Number(is_locked)}, is_locked) WHERE id = ${view.id}`;
      // Runs even if only the name changes, since writeSettings is what moves updated_at and
      // config_rev. The hidden rules are put back first: with a hidden filter h and visible a and
      // b, somebody who sends only b leaves h and b stored.
      writeSettings(backend, view.id, withHiddenRules(backend, admitted, view, rest));
    });
    return answer<typeof VIEW.UPDATE>(c, viewFor(backend, admitted, findView(db, view.id)!));
  });

  api.patch(route(VIEW.COLUMN_META, "id"), async (c) => {
    const given = await readBody(c, requests.columns);
    const { admitted, view } = admitToView(c, "editor");
    const { column_meta } = withFieldIds(given, fieldsFor(backend, admitted));
    if (view.is_locked) throw tableFailure("VIEW_LOCKED");
    const columns = { ...view.column_meta };
    // Merges one level deep for each field: stored { width: 100, wrap: true } and sent { width:
    // 200 } give { width: 200, wrap: true }. UPDATE instead replaces column_meta as a whole.
    for (const [id, meta] of Object.entries(column_meta)) columns[id] = { ...columns[id], ...meta };
    changed(admitted, () => writeSettings(backend, view.id, { column_meta: columns }));
    return answer<typeof VIEW.COLUMN_META>(c, viewFor(backend, admitted, findView(db, view.id)!));
  });

  api.post(route(VIEW.REORDER, "id"), async (c) => {
    const admitted = admitToTable(backend, c, pathId(c, "id"), "editor");
    const { view_orders } = await readBody(c, requests.reorder);
    // If a view is named twice, its last order counts. Ids that aren't among the table's views
    // have no effect, as only those views are gone through below.
    const wanted = new Map(view_orders.map(({ view_id, order }) => [view_id, order]));
    changed(admitted, () => {
      const views = viewsOf(db, admitted.table.id).map(({ id, order }) => ({
        id,
        order: wanted.get(id) ?? order,
      }));
      // Places are numbered anew from 0, and equal orders keep their former sequence because the
      // sort is stable. With a, b, c at 0, 1, 2, sending c with 0 gives a, c, b.
      for (const [place, { id }] of views.sort((one, other) => one.order - other.order).entries())
        db.run`UPDATE table_views SET place = ${place} WHERE id = ${id}`;
    });
    return answer<typeof VIEW.REORDER>(c);
  });

  api.delete(route(VIEW.DELETE, "id"), (c) => {
    const { admitted, view } = admitToView(c, "editor");
    if (view.is_locked) throw tableFailure("VIEW_LOCKED");
    if (viewsOf(db, admitted.table.id).length === 1) throw tableFailure("LAST_VIEW");
    changed(admitted, () => db.run`DELETE FROM table_views WHERE id = ${view.id}`);
    return answer<typeof VIEW.DELETE>(c);
  });

  // The path names only the view, so the view is looked up first and its table_id decides where
  // the role is checked.
  function admitToView(c: Context, atLeast: ResourceRole) {
    const view = findView(db, pathId(c, "id"));
    if (!view) throw failure("NOT_FOUND");
    return { admitted: admitToTable(backend, c, view.table_id, atLeast), view };
  }

  /** Changes views in one transaction and tells the windows that show the table. */
  function changed<Result>({ table }: Admitted, work: () => Result): Result {
    // If work throws, tellTable isn't reached and no event is queued. Otherwise the event waits
    // for the commit, so windows that ask again find the new state.
    return db.transaction(() => {
      const result = work();
      tellTable(backend, table, TABLE_EVENT.VIEW, { table_id: table.id });
      return result;
    });
  }
}

/**
 * The groups of a board. What its columns are made of stands in its config, which would win over the groups that
 * somebody saves.
 */
function boardColumns(
  view: TableView,
  { view_type = view.view_type, groups, config = view.config }: z.infer<typeof settings>,
) {
  const fieldId = groups?.[0]?.field_id;
  // An absent config falls back to the stored one and so never counts as a choice.
  const isChosen = config["group_by_field"] !== view.config.group_by_field;
  // Stored column field a and groups starting with b give b; if the request's own config names c,
  // c stays. Empty groups change nothing, and spreading undefined adds no key.
  return view_type === "kanban" && fieldId && !isChosen
    ? { config: { ...config, group_by_field: fieldId } }
    : undefined;
}
