import type { CreateTableRequest } from "#protocol/api/table.ts";
import { newId } from "#protocol/ids.ts";
import type { Language } from "#protocol/language.ts";
import { requirePlace } from "../../access/roles.ts";
import { requireAllowance } from "../../billing/allowance.ts";
import type { Backend } from "../../core/backend.ts";
import type { Actor } from "../../core/resourceDesk.ts";
import { isoTime } from "../../core/time.ts";
import { createRecordsTable, FIRST_SLOTS } from "../physical.ts";
import { noteChange } from "../records/history.ts";
import { findTable, type TableRow } from "../schema.ts";
import { addField } from "./fieldRows.ts";
import { STARTING_TEXTS } from "./startingTexts.ts";
import { insertView } from "./viewRows.ts";

/** Grey, blue and green: not begun, under way, done. */
const STATUS_COLORS = ["#E0DEDA", "#C3E2FF", "#C5E9CB"];

/** Refuses one more table than an organisation may have. Those in the trash don't count. */
export const requireRoomForTable = (backend: Backend, organizationId: string) =>
  requireAllowance(backend, organizationId, "tables", () => {
    const { count } = backend.db.get<{ count: number }>`SELECT count(*) AS count FROM tables
      WHERE organization_id = ${organizationId} AND trashed_at IS NULL`!;
    return count + 1;
  });

/** A new table with a view and a field for its records' titles, where its person may make one. */
export function createTable(
  backend: Backend,
  who: Actor,
  request: CreateTableRequest,
  language: Language,
): TableRow {
  const { db, resources, now } = backend;
  const { userId, run } = who;
  const { organization_id, space_id = null, collection_id, name, icon = "", description = "" } = request;
  requirePlace(backend, userId, { organization_id, space_id });
  requireRoomForTable(backend, organization_id);

  const texts = STARTING_TEXTS[language];
  const [id, time] = [newId(now()), isoTime(now())];
  return db.transaction(() => {
    db.run`INSERT INTO tables
        (id, organization_id, space_id, owner_id, name, icon, description, slots, created_at, updated_at)
      VALUES (${id}, ${organization_id}, ${space_id}, ${userId}, ${name}, ${icon}, ${description}, ${FIRST_SLOTS},
        ${time}, ${time})`;
    const table = findTable(db, id)!;
    createRecordsTable(db, table.no);

    addField(backend, table, { name: texts.title, field_type: "text", is_primary: true });
    if (request.use_default_fields) {
      const choices = texts.statuses.map((value, index) => ({
        value,
        label: value,
        color: STATUS_COLORS[index]!,
      }));
      addField(backend, table, { name: texts.status, field_type: "select", options: { choices } });
      addField(backend, table, { name: texts.date, field_type: "date" });
      addField(backend, table, { name: texts.person, field_type: "user" });
    }
    insertView(backend, table, { name: texts.view });
    // it goes when the agent's work is taken back
    if (run)
      noteChange(
        db,
        { tableId: id, version: 0, groupId: newId(now()), who, via: "request", time },
        null,
        "made",
      );
    resources.changed("kivdata", id, { by: userId, change: "created", run, collection_id });
    return findTable(db, id)!;
  });
}
