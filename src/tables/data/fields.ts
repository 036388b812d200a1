/*
 * Creates, changes, converts, orders and removes fields by handing `fields.change` its steps:
 * `show` works out the list before an answer, `request` asks the server, and `merge` works the
 * answer into a list. Both `show` and `merge` compute from the list they are given and return a
 * new one, so neither may rely on a list seen earlier. Placing and sorting end in `inOrder`, which
 * makes each `sort_order` equal to the field's index. A preview of a conversion only asks the
 * server and changes no list.
 */
import type {
  ConversionPreview,
  ConversionResult,
  ConvertFieldRequest,
  CreateFieldRequest,
  PreviewConversionRequest,
  UpdateFieldRequest,
} from "#protocol/api/table.ts";
import { newId } from "#protocol/ids.ts";
import { normalizeFieldType } from "#protocol/tables/fieldTypes.ts";
import type { TableField } from "#protocol/tables/model.ts";
import { ApiError } from "#src/services/api.ts";
import { insideOf } from "./session/inside.ts";
import { isSilence } from "./session/outbox.ts";
import type { TableSession } from "./types.ts";

/** What people change in the fields of a table. It shows at once, and goes back when the server refuses. */

export type FieldSettings = Omit<CreateFieldRequest, "table_id" | "id">;

/**
 * The id is made here, before the request, so that the field shown at first and the server's
 * answer are the same field to `withField`. Only silence leads to a second try; a refusal is
 * passed on at once.
 */
export async function createField(session: TableSession, settings: FieldSettings): Promise<TableField> {
  const { server, fields, tableId } = insideOf(session);
  const id = newId();
  const field = newField(tableId, id, settings);
  const create = () => server.createField({ ...settings, id });
  return fields.change({
    show: (list) => withField(list, field, settings),
    // the id keeps the field from being made twice
    request: () => create().catch((error: unknown) => (isSilence(error) ? create() : Promise.reject(error))),
    merge: (list, made) => withField(list, made, settings),
  });
}

/**
 * The changes are laid over the field until the answer replaces it whole, with whatever else the
 * server has set in it. An id that isn't in the list changes nothing.
 */
export function updateField(
  session: TableSession,
  fieldId: string,
  changes: Omit<UpdateFieldRequest, "expected_schema_version">,
): Promise<TableField> {
  const { server, fields } = insideOf(session);
  return fields.change({
    show: (list) => list.map((field) => (field.id === fieldId ? { ...field, ...changes } : field)),
    request: () => server.updateField(fieldId, changes),
    merge: (list, answer) => list.map((field) => (field.id === fieldId ? answer : field)),
  });
}

/**
 * Makes a field the table's first. When somebody else has changed the fields meanwhile it is tried once more, over what
 * they are now.
 */
export async function setPrimaryField(session: TableSession, fieldId: string): Promise<TableField> {
  const { server, fields } = insideOf(session);
  // Sets the mark on every field, because the former first one has to lose it. It serves as
  // `merge` too: the answer describes only the one field.
  const toPrimary = (list: readonly TableField[]) =>
    list.map((field) => ({ ...field, is_primary: field.id === fieldId }));
  const attempt = async () => {
    // Read anew for each attempt: the second would meet the same conflict if it sent the version
    // of the first.
    const { schema_version } = await server.fields();
    return server.updateField(fieldId, { is_primary: true, expected_schema_version: schema_version });
  };
  return fields.change({
    show: toPrimary,
    request: () =>
      attempt().catch((error: unknown) =>
        error instanceof ApiError && error.code === "SCHEMA_VERSION_CONFLICT"
          ? attempt()
          : Promise.reject(error),
      ),
    merge: toPrimary,
  });
}

export const previewConversion = (
  session: TableSession,
  fieldId: string,
  request: PreviewConversionRequest,
): Promise<ConversionPreview> => insideOf(session).server.previewConversion(fieldId, request);

/** Gives the field another type, and its cells what of them fits. */
export function convertField(
  session: TableSession,
  fieldId: string,
  request: ConvertFieldRequest,
): Promise<ConversionResult> {
  const { server, fields } = insideOf(session);
  // There is no `show` here: the field in its new type comes with the answer.
  return fields.change({
    request: () => server.convertField(fieldId, request),
    merge: (list, { field }) => list.map((one) => (one.id === fieldId ? field : one)),
  });
}

export async function removeField(session: TableSession, fieldId: string): Promise<void> {
  const { server, fields } = insideOf(session);
  // The others keep their `sort_order`, so a gap stays: without the middle one, 0, 1, 2 becomes 0,
  // 2.
  const without = (list: readonly TableField[]) => list.filter(({ id }) => id !== fieldId);
  const remove = () =>
    server.removeField(fieldId).catch((error: unknown) => {
      // with the other end of its links, or by somebody else at the same time: gone is gone
      if (!(error instanceof ApiError && error.status === 404)) throw error;
    });
  await fields.change({ show: without, request: remove, merge: without });
}

export function reorderFields(session: TableSession, fieldIds: readonly string[]): Promise<void> {
  const { server, fields } = insideOf(session);
  const order = (list: readonly TableField[]) => {
    const places = new Map(fieldIds.map((id, place) => [id, place]));
    // Fields that `fieldIds` doesn't name go to the end. Between two of them Infinity - Infinity
    // is NaN, which sorting takes as equal, so they keep their order: c, a over a, b, c, d gives
    // c, a, b, d.
    return inOrder(
      list.toSorted((one, other) => (places.get(one.id) ?? Infinity) - (places.get(other.id) ?? Infinity)),
    );
  };
  return fields.change({
    show: order,
    request: () => server.reorderFields([...fieldIds]),
    merge: order,
  });
}

function withField(
  list: readonly TableField[],
  field: TableField,
  { insert_position, reference_field_id }: FieldSettings,
): readonly TableField[] {
  // A field with the same id is taken out first, so merging the answer replaces the field instead
  // of doubling it, and the index below is counted without it.
  const others = list.filter(({ id }) => id !== field.id);
  const beside = others.findIndex(({ id }) => id === reference_field_id);
  // Beside b in a, b, c, "before" gives place 1 and anything else place 2. Without a reference, or
  // with one that is gone, the field goes to the end.
  const place = beside < 0 ? others.length : beside + (insert_position === "before" ? 0 : 1);
  return inOrder(others.toSpliced(place, 0, field));
}

/**
 * Fields whose place is already right stay the same objects; only those that moved are copied.
 */
const inOrder = (list: readonly TableField[]) =>
  list.map((field, sort_order) => (field.sort_order === sort_order ? field : { ...field, sort_order }));

/**
 * Stands in until the server answers. The `sort_order` of -1 matches no index, so `inOrder` is
 * sure to give it its real place, and a type that can't be normalized shows as text.
 */
const newField = (table_id: string, id: string, settings: FieldSettings): TableField => ({
  id,
  table_id,
  name: settings.name,
  field_type: normalizeFieldType(settings.field_type) ?? "text",
  is_primary: false,
  sort_order: -1,
  description: settings.description ?? "",
  default_value: settings.default_value ?? null,
  options: settings.options ?? {},
  width: settings.width ?? null,
  validation_rules: settings.validation_rules ?? null,
  visibility_roles: settings.visibility_roles ?? [],
});
