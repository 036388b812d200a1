import type { Context } from "hono";
import { z } from "zod";
import { FIELD } from "#protocol/api/table.ts";
import type { ResourceRole } from "#protocol/api/resource.ts";
import { isConvertible } from "#protocol/tables/convertCell.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { Backend } from "../../core/backend.ts";
import { answer, languageOf, pathId, readBody, route } from "../../core/http.ts";
import { fieldRecord } from "../fields.ts";
import { admitReader, admitToTable, fieldsFor } from "../rights.ts";
import { findTable } from "../schema.ts";
import {
  createFields,
  deleteField,
  findField,
  referencesOf,
  reorderFields,
  updateField,
} from "./changeFields.ts";
import { convertField, previewConversion } from "./convertField.ts";
import { fieldName, fieldSettings } from "./fieldSettings.ts";

const newField = fieldSettings.extend({
  id: z.uuid().optional(),
  name: fieldName,
  field_type: z.string(),
  insert_position: z.enum(["before", "after"]).optional(),
  reference_field_id: z.string().optional(),
});
const requests = {
  create: newField.extend({ table_id: z.string() }),
  bulkCreate: z.object({ fields: z.array(newField).max(TABLE_LIMITS.fields) }),
  target: z.object({
    target_type: z.string(),
    target_options: fieldSettings.shape.options,
    sample_size: z.number().int().min(0).optional(),
  }),
  reorder: z.object({ field_ids: z.array(z.string()).max(TABLE_LIMITS.fields) }),
  update: fieldSettings.extend({
    name: fieldName.optional(),
    is_primary: z.literal(true).optional(),
    expected_schema_version: z.number().optional(),
  }),
};

export function fieldRoutes(backend: Backend) {
  const { api, db } = backend;

  api.get(route(FIELD.LIST, "id"), (c) => {
    const admitted = admitReader(backend, c, pathId(c, "id"));
    return answer<typeof FIELD.LIST>(c, {
      fields: fieldsFor(backend, admitted).map(fieldRecord),
      schema_version: admitted.table.schema_version,
    });
  });

  api.post(FIELD.CREATE, async (c) => {
    const { table_id, ...field } = await readBody(c, requests.create);
    const [created] = createFields(backend, admitToTable(backend, c, table_id, "editor"), [field]);
    return answer<typeof FIELD.CREATE>(c, fieldRecord(created!));
  });

  api.post(route(FIELD.BULK_CREATE, "id"), async (c) => {
    const admitted = admitToTable(backend, c, pathId(c, "id"), "editor");
    const { fields } = await readBody(c, requests.bulkCreate);
    const created = createFields(backend, admitted, fields).map(fieldRecord);
    return answer<typeof FIELD.BULK_CREATE>(c, {
      fields: created,
      schema_version: versionOf(admitted.table.id),
    });
  });

  api.post(route(FIELD.REORDER, "id"), async (c) => {
    const admitted = admitToTable(backend, c, pathId(c, "id"), "editor");
    const { field_ids } = await readBody(c, requests.reorder);
    reorderFields(backend, admitted, field_ids);
    return answer<typeof FIELD.REORDER>(c, { schema_version: versionOf(admitted.table.id) });
  });

  api.get(route(FIELD.DETAIL, "id"), (c) => {
    const { field } = admitToField(c);
    return answer<typeof FIELD.DETAIL>(c, fieldRecord(field));
  });

  api.put(route(FIELD.UPDATE, "id"), async (c) => {
    const { admitted, field } = admitToField(c, "editor");
    await updateField(backend, admitted, field, await readBody(c, requests.update));
    return answer<typeof FIELD.UPDATE>(c, fieldRecord(findField(backend, admitted, field.id)));
  });

  api.delete(route(FIELD.DELETE, "id"), (c) => {
    const { admitted, field } = admitToField(c, "editor");
    deleteField(backend, admitted, field);
    return answer<typeof FIELD.DELETE>(c);
  });

  for (const address of [FIELD.DELETE_REFERENCES, FIELD.EXPLAIN])
    api.get(route(address, "id"), (c) => {
      const { admitted, field } = admitToField(c);
      return answer<typeof FIELD.EXPLAIN>(c, referencesOf(backend, admitted, field));
    });

  api.post(route(FIELD.CHECK_CONVERSION, "id"), async (c) => {
    const { field } = admitToField(c, "editor");
    const { target_type } = await readBody(c, requests.target);
    return answer<typeof FIELD.CHECK_CONVERSION>(c, {
      can_convert: isConvertible(field, target_type),
      from_type: field.field_type,
      to_type: target_type,
    });
  });

  api.post(route(FIELD.PREVIEW_CONVERSION, "id"), async (c) => {
    const { admitted, field } = admitToField(c, "editor");
    const preview = await previewConversion(
      backend,
      admitted,
      field,
      await readBody(c, requests.target),
      languageOf(c),
    );
    return answer<typeof FIELD.PREVIEW_CONVERSION>(c, preview);
  });

  api.put(route(FIELD.CONVERT, "id"), async (c) => {
    const { admitted, field } = admitToField(c, "editor");
    const result = await convertField(
      backend,
      admitted,
      field,
      await readBody(c, requests.target),
      languageOf(c),
    );
    return answer<typeof FIELD.CONVERT>(c, result);
  });

  /** The field of the path, and its table. */
  function admitToField(c: Context, atLeast: ResourceRole = "viewer") {
    const id = pathId(c, "id");
    const row = db.get<{ table_id: string }>`SELECT table_id FROM table_fields
      WHERE id = ${id} AND deleted_at IS NULL`;
    const admitted =
      atLeast === "viewer"
        ? admitReader(backend, c, row?.table_id)
        : admitToTable(backend, c, row?.table_id, atLeast);
    return { admitted, field: findField(backend, admitted, id) };
  }

  const versionOf = (tableId: string) => findTable(db, tableId)!.schema_version;
}
