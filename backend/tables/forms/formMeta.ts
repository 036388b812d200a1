import type { FormMeta, FormTableField } from "#protocol/api/form.ts";
import { isSystemField } from "#protocol/tables/fieldTypes.ts";
import { type FormConfig, isOnForm } from "#protocol/tables/form.ts";
import type { FieldOptions, TableView } from "#protocol/tables/model.ts";
import type { Backend } from "../../core/backend.ts";
import { fieldRecord, fieldsOf, hasHiddenFields, type StoredField } from "../fields.ts";
import { resolveDisplayedFields } from "#protocol/tables/displayedFields.ts";
import { FILE_CONTEXT } from "../schema.ts";

const CONFIG_KEYS = [
  "title",
  "description",
  "submit_label",
  "success_message",
  "redirect_url",
  "allow_multiple",
  "login_required",
  "field_configs",
] as const satisfies (keyof FormConfig)[];

export const configOf = ({ config }: TableView) => config as FormConfig;

/** The fields of a form that people fill in. What not everybody may see is on no form. */
export function formFields({ db }: Pick<Backend, "db">, view: TableView): StoredField[] {
  return resolveDisplayedFields(fieldsOf(db, view.table_id), view).filter(
    (field) => isOnForm(field, view) && !isSystemField(field.field_type) && !hasHiddenFields([field]),
  );
}

/** All that a stranger learns of the table. */
export function formMeta(backend: Backend, view: TableView): FormMeta {
  const config = configOf(view);
  const fields = formFields(backend, view);
  const shown = Object.fromEntries(CONFIG_KEYS.flatMap((key) => (key in config ? [[key, config[key]]] : [])));
  const own = Object.entries(config.field_configs ?? {}).filter(([id]) =>
    fields.some((field) => field.id === id),
  );
  const pictureOf = (fileId: string | null | undefined) =>
    (fileId && backend.storage.find(fileId, "", FILE_CONTEXT, view.table_id)?.access_url) || null;
  return {
    title: config.title || view.name,
    config: {
      ...shown,
      field_configs: Object.fromEntries(own),
      redirect_url: webAddress(config.redirect_url),
    },
    fields: fields.map(publicField),
    cover_url: pictureOf(config.cover_file_id),
    logo_url: pictureOf(config.logo_file_id),
  };
}

/** An address of the web; empty for what would run instead of opening. */
export function webAddress(url: string | undefined): string {
  const parsed = URL.parse(url ?? "");
  return parsed && ["http:", "https:"].includes(parsed.protocol) ? parsed.href : "";
}

function publicField(field: StoredField): FormTableField {
  const { table_id: _table, visibility_roles: _roles, width: _width, ...rest } = fieldRecord(field);
  return { ...rest, options: field.field_type === "link" ? publicLink(rest.options) : rest.options };
}

/**
 * What a form tells of a link field. Which table it leads to, and how the two hang together, is nobody's matter there.
 */
const publicLink = ({ relationship }: FieldOptions): FieldOptions => (relationship ? { relationship } : {});
