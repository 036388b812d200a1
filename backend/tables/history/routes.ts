import { z } from "zod";
import { TABLE_VERSION, UNDO_REDO } from "#protocol/api/table.ts";
import type { Backend } from "../../core/backend.ts";
import { answer, pathId, readQuery, route } from "../../core/http.ts";
import { admitToTable } from "../rights.ts";
import { findRecord } from "../schema.ts";

const requests = {
  history: z.object({
    cursor: z.string().optional(),
    limit: z.coerce.number().optional(),
    include_undone: z.stringbool().default(true),
    only_my_operations: z.stringbool().default(false),
  }),
};

/** What a table was before, for those who may edit it. */
export function historyRoutes(backend: Backend) {
  const { api, db } = backend;

  api.get(route(UNDO_REDO.TABLE_HISTORY, "id"), (c) => {
    readQuery(c, requests.history);
    admitToTable(backend, c, pathId(c, "id"), "editor");
    return answer<typeof UNDO_REDO.TABLE_HISTORY>(c, { operations: [], total: 0, next_cursor: null });
  });

  api.get(route(UNDO_REDO.RECORD_HISTORY, "id"), (c) => {
    readQuery(c, requests.history);
    admitToTable(backend, c, findRecord(db, pathId(c, "id"))?.table.id, "editor");
    return answer<typeof UNDO_REDO.RECORD_HISTORY>(c, { operations: [], total: 0, next_cursor: null });
  });

  api.get(route(TABLE_VERSION.LIST, "id"), (c) => {
    admitToTable(backend, c, pathId(c, "id"), "editor");
    return answer<typeof TABLE_VERSION.LIST>(c, { versions: [] });
  });
}
