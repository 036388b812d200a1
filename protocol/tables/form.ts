import type { TableField, TableView } from "./model.ts";

/** What the view of a form has in its `config`, beside what all views have. */
export interface FormConfig {
  title?: string;
  description?: string;
  submit_label?: string;
  /** What people read who have filled the form in, and where they can go on. */
  success_message?: string;
  redirect_url?: string;
  /** Whether one person may fill the form in again; they may unless this is false. */
  allow_multiple?: boolean;
  /** Whether only people who are signed in can fill the form in. */
  login_required?: boolean;
  /** Pictures, as stored files. */
  cover_file_id?: string | null;
  logo_file_id?: string | null;
  /** The texts of the fields, by field id. */
  field_configs?: Record<string, { description?: string; required?: boolean }>;
}

/** Whether a record from the form must have it. The title always, or nobody would find the record. */
export const isRequiredInForm = (
  { id, is_primary }: Pick<TableField, "id" | "is_primary">,
  { field_configs }: Pick<FormConfig, "field_configs">,
): boolean => is_primary || field_configs?.[id]?.required === true;

/**
 * Whether a field that the view shows is on its form, too. People, and a link that the table got by itself, only where
 * somebody has chosen them: they tell strangers the names of all members, or of all records.
 */
export const isOnForm = (
  { id, field_type, options }: Pick<TableField, "id" | "field_type" | "options">,
  { visible_fields }: Pick<TableView, "visible_fields">,
): boolean => (field_type !== "user" && !options.isForSubRecords) || visible_fields.includes(id);
