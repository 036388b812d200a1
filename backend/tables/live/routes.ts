/*
 * Decides for each request whether a table's records can be edited in a shared document or whether
 * people only see each other there. The handler admits the reader, counts fields, judges the table
 * and, in records mode, waits for prepare before it answers. Whether the table is already open, as
 * followLiveTables knows it, sets the size limit.
 */
import { type CollabAuthPreflight, TABLE } from "#protocol/api/table.ts";
import { LIVE_CELLS } from "#protocol/tables/liveTable.ts";
import { roleOn } from "../../access/roles.ts";
import type { Backend } from "../../core/backend.ts";
import { answer, pathId, route } from "../../core/http.ts";
import { fieldsOf } from "../fields.ts";
import { admitReader, fieldsFor, placeOf } from "../rights.ts";
import { FILE_CONTEXT } from "../schema.ts";
import { followLiveTables } from "./follow.ts";
import { obstacleTo } from "./mode.ts";

/** Tables that people edit together, record by record, as long as they are small enough. */
export function liveTables(backend: Backend): () => void {
  const { isOpen, prepare, end } = followLiveTables(backend);

  backend.api.get(route(TABLE.COLLAB_AUTH, "id"), async (c) => {
    const admitted = admitReader(backend, c, pathId(c, "id"));
    const { table, who } = admitted;
    // The first count goes by this reader's rights, the second takes the whole table; their
    // difference is the hidden count.
    const [visible, total] = [fieldsFor(backend, admitted).length, fieldsOf(backend.db, table.id).length];
    const verdict = judged();
    if (verdict.collab_mode === "records") await prepare(table);
    return answer<typeof TABLE.COLLAB_AUTH>(c, {
      ...verdict,
      visible_field_count: visible,
      total_field_count: total,
      hidden_field_count: total - visible,
      ...(verdict.collab_mode === "records" && {
        files: backend.storage.addressesOf(FILE_CONTEXT, table.id),
      }),
    });

    function judged(): Pick<CollabAuthPreflight, "authorized" | "collab_mode" | "reason"> {
      // a document's readers have no right of their own, by which its people are known
      if (!roleOn(backend, who.userId, placeOf(table)))
        return { authorized: false, collab_mode: null, reason: "embedded" };
      // A closed table is measured by begins, an open one by ends. Either way 500 records with 20
      // fields count as 10,000 cells.
      const most = isOpen(table.id) ? LIVE_CELLS.ends : LIVE_CELLS.begins;
      const reason = table.status === "archived" ? "archived" : (obstacleTo(backend.db, table, most) ?? null);
      // A reason doesn't turn the person away: they are still authorized, but for the people
      // document.
      return { authorized: true, collab_mode: reason ? "people" : "records", reason };
    }
  });
  return end;
}
