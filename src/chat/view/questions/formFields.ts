import { isRecord, text } from "#src/bridge/values.ts";
import type { ChatAttachment } from "#src/chat/runtime/types.ts";
import i18n from "#src/services/i18n.ts";

const TYPES = ["input", "textarea", "number", "select", "multiselect", "upload"] as const;

/** A field of a form that an agent has made up, read from what it sent. */
export interface FormField {
  key: string;
  type: (typeof TYPES)[number];
  label: string;
  placeholder?: string;
  description?: string;
  initial?: FieldValue;
  isRequired: boolean;
  options: readonly { id: string; label: string }[];
  limits: { format?: "url" | "email"; isWhole: boolean; min?: number; max?: number; length?: number };
  /** Another field's answer that brings this one up. */
  shownWhen?: { key: string; value: unknown };
}

export type FieldValue = string | number | readonly string[] | readonly ChatAttachment[];
export type FieldValues = Readonly<Record<string, FieldValue | undefined>>;

/** A kind that nobody knows becomes a line of text, so that the question can be answered all the same. */
export function readFields(fields: readonly Record<string, unknown>[]): FormField[] {
  return fields.flatMap((field) => {
    const key = text(field["key"]);
    if (!key) return [];
    const {
      placeholder,
      description,
      default: initial,
      required,
      options,
      validation,
      visible_when: when,
    } = field;
    const rules = isRecord(validation) ? validation : {};
    const number = (value: unknown) => (typeof value === "number" ? value : undefined);
    return {
      key,
      type: TYPES.find((type) => type === field["type"]) ?? "input",
      label: text(field["label"]) ?? key,
      placeholder: text(placeholder),
      description: text(description),
      initial: isValue(initial) ? initial : undefined,
      isRequired: required === true,
      options: Array.isArray(options) ? options.flatMap(readOption) : [],
      limits: {
        format: (["url", "email"] as const).find((format) => format === rules["pattern"]),
        isWhole: rules["type"] === "integer",
        min: number(rules["min"]),
        max: number(rules["max"]),
        length: number(rules["maxLength"]),
      },
      shownWhen:
        isRecord(when) && text(when["field"])
          ? { key: String(when["field"]), value: when["equals"] }
          : undefined,
    } as FormField;
  });
}

/** Hidden fields are neither asked for nor sent. */
export const shownFields = (fields: readonly FormField[], values: FieldValues): FormField[] =>
  fields.filter(({ shownWhen }) => !shownWhen || values[shownWhen.key] === shownWhen.value);

/** What is wrong with an answer, in words; nothing when it can be sent. */
export function problemWith(
  { isRequired, limits }: FormField,
  value: FieldValue | undefined,
): string | undefined {
  const { t } = i18n;
  if (isEmpty(value)) return isRequired ? t("composerPreset:validation.required", "此字段为必填") : undefined;
  if (typeof value === "string") {
    if (limits.format === "url" && !URL.canParse(value))
      return t("composerPreset:validation.invalidUrl", "请输入正确的 URL");
    if (limits.format === "email" && !/^\S+@\S+$/.test(value.trim()))
      return t("composerPreset:validation.invalidEmail", "请输入正确的邮箱");
    if (limits.length !== undefined && value.length > limits.length)
      return t("composerPreset:validation.maxLength", "最多 {{max}} 个字符", { max: limits.length });
  }
  if (typeof value === "number") {
    const { min, max, isWhole } = limits;
    if (min !== undefined && value < min)
      return t("composerPreset:validation.minValue", "最小值 {{min}}", { min });
    if (max !== undefined && value > max)
      return t("composerPreset:validation.maxValue", "最大值 {{max}}", { max });
    if (isWhole && !Number.isInteger(value)) return t("composerPreset:validation.integer", "请输入整数");
  }
  return undefined;
}

/** As the agent gets them: a file by its address. */
export function answeredValues(fields: readonly FormField[], values: FieldValues): Record<string, unknown> {
  return Object.fromEntries(
    shownFields(fields, values).flatMap(({ key, type }) => {
      const value = values[key];
      if (isEmpty(value)) return [];
      if (type !== "upload") return [[key, value]];
      const addresses = attachmentsOf(value).flatMap(({ remoteUrl }) => remoteUrl ?? []);
      return [[key, addresses.length === 1 ? addresses[0] : addresses]];
    }),
  );
}

export const attachmentsOf = (value: FieldValue | undefined): readonly ChatAttachment[] =>
  Array.isArray(value)
    ? (value as readonly (string | ChatAttachment)[]).filter((entry) => typeof entry === "object")
    : [];

export const stringsOf = (value: FieldValue | undefined): readonly string[] =>
  Array.isArray(value) ? (value as readonly unknown[]).filter((entry) => typeof entry === "string") : [];

const isEmpty = (value: FieldValue | undefined) =>
  value === undefined ||
  (typeof value === "string" && value.trim() === "") ||
  (Array.isArray(value) && value.length === 0);

const isValue = (value: unknown): value is FieldValue =>
  typeof value === "string" ||
  typeof value === "number" ||
  (Array.isArray(value) && value.every((entry) => typeof entry === "string"));

const readOption = (option: unknown) =>
  isRecord(option) && text(option["id"])
    ? { id: String(option["id"]), label: text(option["label"]) ?? String(option["id"]) }
    : [];
