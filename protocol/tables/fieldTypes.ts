import type { TableField } from "./model.ts";

export const FIELD_TYPES = [
  "text",
  "long_text",
  "number",
  "currency",
  "percent",
  "rating",
  "select",
  "single_select",
  "multi_select",
  "checkbox",
  "date",
  "user",
  "url",
  "email",
  "phone",
  "attachment",
  "link",
  "created_time",
  "last_modified_time",
  "created_by",
  "last_modified_by",
] as const;
export type FieldType = (typeof FIELD_TYPES)[number];

/** What is alike in how it is filtered, sorted and counted. */
export type FieldClass =
  | "text"
  | "number"
  | "date"
  | "select"
  | "multi_select"
  | "checkbox"
  | "attachment"
  | "user";

const CLASSES: Readonly<Record<FieldType, FieldClass>> = {
  text: "text",
  long_text: "text",
  url: "text",
  email: "text",
  phone: "text",
  number: "number",
  currency: "number",
  percent: "number",
  rating: "number",
  date: "date",
  created_time: "date",
  last_modified_time: "date",
  select: "select",
  single_select: "select",
  multi_select: "multi_select",
  checkbox: "checkbox",
  attachment: "attachment",
  link: "attachment",
  user: "user",
  created_by: "user",
  last_modified_by: "user",
};

export const classOfField = (type: FieldType): FieldClass => CLASSES[type];

/** Types whose cells can be the title of a record. */
export const PRIMARY_FIELD_ALLOWED_TYPES: readonly FieldType[] = [
  "text",
  "long_text",
  "number",
  "currency",
  "percent",
  "url",
  "email",
  "phone",
  "date",
  "select",
  "single_select",
];
export const isPrimaryFieldAllowedType = (type: string) =>
  (PRIMARY_FIELD_ALLOWED_TYPES as readonly string[]).includes(type);

/** Many records share a value of such a field: it serves a board well. */
export const makesColumns = ({ field_type }: { field_type: FieldType }) =>
  ["select", "multi_select", "user", "checkbox"].includes(classOfField(field_type));

/** A board can have a column for each value of such a field, though maybe for each of its records. */
export const canMakeColumns = ({ field_type }: { field_type: FieldType }) =>
  classOfField(field_type) !== "attachment";

export type SystemFieldType = "created_time" | "last_modified_time" | "created_by" | "last_modified_by";

/** The table fills these itself; what is written into them is ignored. */
export const isSystemField = (type: FieldType): type is SystemFieldType =>
  type === "created_time" ||
  type === "last_modified_time" ||
  type === "created_by" ||
  type === "last_modified_by";

/** Files of other programs hold only the names of attachments; what the table fills itself they can't change. */
export const canBeImported = ({ field_type }: { field_type: FieldType }) =>
  !isSystemField(field_type) && field_type !== "attachment";

/** Whether an import can know records again by such a field. */
export const canBeKey = ({ field_type }: { field_type: FieldType }) =>
  canBeImported({ field_type }) && ["text", "number", "date", "select"].includes(classOfField(field_type));

/** Whether a cell of a link field holds one record at most. */
export const linksOne = (options: { relationship?: string | undefined } | null | undefined): boolean =>
  options?.relationship === "OneOne" || options?.relationship === "ManyOne";

/** Whether each linked record belongs to one record, and whoever else gets it takes it away there. */
export const linksOwn = (options: { relationship?: string | undefined } | null | undefined): boolean =>
  options?.relationship === "OneOne" || options?.relationship === "OneMany";

type CopiedField = Pick<TableField, "field_type" | "options">;
export const takesFromOthers = ({ field_type, options }: CopiedField) =>
  field_type === "link" && linksOwn(options);

/** Whether another record can have the same in its cell, while this one keeps it. */
export const canBeCopied = (field: CopiedField) =>
  !isSystemField(field.field_type) && !takesFromOthers(field);

/** The type of a field by any of its names; undefined for what no table offers. */
export function normalizeFieldType(type: unknown): FieldType | undefined {
  const name = typeof type === "string" ? type.trim().toLowerCase() : "";
  return FIELD_TYPES.find((known) => known === name);
}
