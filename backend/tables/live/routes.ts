import { TABLE } from "#protocol/api/table.ts";
import type { Backend } from "../../core/backend.ts";
import { answer, pathId, route } from "../../core/http.ts";
import { admitReader, fieldsFor } from "../rights.ts";

export function liveRoutes(backend: Backend) {
  backend.api.get(route(TABLE.COLLAB_AUTH, "id"), (c) => {
    const count = fieldsFor(backend, admitReader(backend, c, pathId(c, "id"))).length;
    return answer<typeof TABLE.COLLAB_AUTH>(c, {
      authorized: true,
      collab_mode: "people",
      reason: "table_too_large",
      visible_field_count: count,
      total_field_count: count,
      hidden_field_count: 0,
    });
  });
}
