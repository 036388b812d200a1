import type { FormSubmitAnswer } from "#protocol/api/form.ts";
import { isRequiredInForm } from "#protocol/tables/form.ts";
import type { AttachmentReference, TableView } from "#protocol/tables/model.ts";
import { isEmptyValue } from "#protocol/tables/rules.ts";
import type { Backend } from "../../core/backend.ts";
import type { Actor } from "../../core/resourceDesk.ts";
import { refusalText } from "../records/refusals.ts";
import { writeRecords } from "../records/writeRecords.ts";
import { FILE_CONTEXT, type TableRow } from "../schema.ts";
import { formFailure } from "./failures.ts";
import { configOf, formFields, webAddress } from "./formMeta.ts";
import { FORM_FILE_CONTEXT, type FormShareRow } from "./schema.ts";

export interface FilledForm {
  table: TableRow;
  view: TableView;
  /** The person who fills the form in; without an id for somebody who isn't signed in. */
  who: Actor;
  /** The values by field id. Nothing may be filled in that isn't on the form. */
  values: Readonly<Record<string, unknown>>;
  /** The address by which the filled form came. */
  share?: FormShareRow;
  language: string;
}

const isBlank = (value: unknown) => isEmptyValue(typeof value === "string" ? value.trim() : value);

/** Makes a record of what somebody has filled in; refuses all of it with the first thing that doesn't fit. */
export function submitForm(backend: Backend, form: FilledForm): FormSubmitAnswer {
  const { db } = backend;
  const { table, view, who, values, share, language } = form;
  const config = configOf(view);
  const fields = formFields(backend, view);
  const refuse = (field_id: string | undefined, reason: string) =>
    formFailure("FORM_CELL_REFUSED", { values: { reason }, data: { field_id } });

  // it was taken off the form while somebody wrote there
  const gone = Object.keys(values).find((id) => !isBlank(values[id]) && !fields.some((one) => one.id === id));
  if (gone) throw formFailure("FORM_CHANGED", { data: { field_id: gone } });

  const missing = fields.find((field) => isRequiredInForm(field, config) && isBlank(values[field.id]));
  if (missing)
    throw formFailure("FORM_FIELD_REQUIRED", {
      values: { name: missing.name },
      data: { field_id: missing.id },
    });

  const isOnce = share !== undefined && config.allow_multiple === false && who.userId !== "";
  db.transaction(() => {
    if (isOnce && hasSubmitted()) throw formFailure("FORM_SUBMITTED_ALREADY");
    const given = fields.filter(({ id }) => Object.hasOwn(values, id));
    for (const { id, field_type } of given) {
      if (share && field_type === "attachment") takeFiles(share, values[id]);
      if (field_type === "user" && !arePeople(values[id]))
        throw refuse(id, refusalText({ index: 0, code: "invalid_value", field_id: id }, fields, language));
    }
    const cells = Object.fromEntries(given.map(({ id }) => [id, values[id]]));
    const { created, refused } = writeRecords(
      backend,
      table,
      { create: [{ fields: cells }] },
      { who, via: "form" },
    );
    const [first] = refused;
    if (first) throw refuse(first.field_id, refusalText(first, fields, language));
    if (isOnce)
      db.run`INSERT OR REPLACE INTO form_submissions (view_id, user_id, record_id)
        VALUES (${view.id}, ${who.userId}, ${created[0]!})`;
  });
  return { message: config.success_message ?? "", redirect_url: webAddress(config.redirect_url) };

  /** Whether somebody has filled the form in. Whoever deletes the record lets them do it again. */
  function hasSubmitted(): boolean {
    return (
      db.get`SELECT 1 FROM form_submissions JOIN record_places USING (record_id)
        WHERE view_id = ${view.id} AND user_id = ${who.userId}` !== undefined
    );
  }

  /**
   * Takes the files of a filled form. Those that came by this very address become the table's; others are refused like
   * anybody else's.
   */
  function takeFiles({ id }: FormShareRow, value: unknown) {
    for (const { file_id } of [value ?? []].flat() as Partial<AttachmentReference>[]) {
      const owner = backend.storage.ownerOf(String(file_id));
      if (owner?.context === FORM_FILE_CONTEXT && owner.contextId === id)
        backend.storage.claim(String(file_id), table.owner_id, FILE_CONTEXT, table.id);
      else if (!who.userId)
        throw refuse(undefined, refusalText({ index: 0, code: "FILE_GONE" }, fields, language));
    }
  }

  function arePeople(value: unknown): boolean {
    const people = [value ?? []].flat().map((one: unknown) => (one as { id?: unknown }).id ?? one);
    return people.every((id) => id === "" || backend.sessions.roleIn(table.organization_id, String(id)));
  }
}
