import { isRecord } from "#src/bridge/values.ts";
import type { ChatAttachment } from "#src/chat/runtime/types.ts";
import i18n from "#src/services/i18n.ts";
import { labelled } from "#src/services/phrases.ts";
import type { FormField } from "./formFields.ts";

export type FieldValue =
  | string
  | number
  | boolean
  | readonly string[]
  | readonly ChatAttachment[]
  | FieldValues;
export interface FieldValues {
  readonly [key: string]: FieldValue | undefined;
}

/**
 * Hidden fields are neither asked for nor sent, and their answers bring up no others. A group's fields can also follow
 * the answers `around` the group.
 */
export function shownFields(
  fields: readonly FormField[],
  values: FieldValues,
  around: FieldValues = {},
): readonly FormField[] {
  let shown = fields;
  for (;;) {
    const answers = answersAround(fields, shown, values, around);
    const next = shown.filter(
      ({ visibleWhen }) => !visibleWhen || answers[visibleWhen.key] === visibleWhen.value,
    );
    if (next.length === shown.length) return shown;
    shown = next;
  }
}

/** What the fields of a group can follow: the answers in sight. */
export function answersAround(
  fields: readonly FormField[],
  shown: readonly FormField[],
  values: FieldValues,
  around: FieldValues = {},
): FieldValues {
  const hidden = fields.map(({ key }) => [key, undefined] as const);
  const given = shown.map(({ key }) => [key, values[key]] as const);
  return { ...around, ...Object.fromEntries([...hidden, ...given]) };
}

/** What is wrong with an answer, in words; nothing when it can be sent. */
export function validateFormField(field: FormField, value: FieldValue | undefined): string | undefined {
  const problem = findProblem(field, value);
  return problem && (field.errorMessage ?? problem);
}

/** The first thing on the screen that is missing or wrong, in groups too: its field and the problem, in words. */
export function problemIn(
  fields: readonly FormField[],
  values: FieldValues,
  around: FieldValues = {},
): string | undefined {
  const shown = shownFields(fields, values, around);
  const answers = answersAround(fields, shown, values, around);
  for (const field of shown) {
    const value = values[field.key];
    if (field.type === "group") {
      const problem = problemIn(field.fields, groupOf(value), answers);
      if (problem) return problem;
      continue;
    }
    const hasLostFile = attachmentsOf(value).some(({ status }) => status === "error");
    const problem = hasLostFile
      ? i18n.t("chat:input.attachmentUploadFailed", "有附件上传失败，请移除后重试")
      : validateFormField(field, value);
    if (problem) return labelled(field.label, problem);
  }
  return undefined;
}

/** A form's values without what was filled into fields that are hidden by now. */
export function valuesInSight(
  fields: readonly FormField[],
  values: FieldValues,
  around: FieldValues = {},
): FieldValues {
  const shown = shownFields(fields, values, around);
  const answers = answersAround(fields, shown, values, around);
  return Object.fromEntries(
    fields.map((field) => {
      const value = shown.includes(field) ? values[field.key] : undefined;
      const isGroup = field.type === "group" && value !== undefined;
      return [field.key, isGroup ? valuesInSight(field.fields, groupOf(value), answers) : value];
    }),
  );
}

export const isUploading = (value: FieldValue | undefined): boolean =>
  filesIn(value).some(({ status }) => status === "uploading");

/** A form's values as the agent gets them: a file by its address. */
export const answeredValues = (fields: readonly FormField[], values: FieldValues): Record<string, unknown> =>
  answersIn(fields, valuesInSight(fields, values));

const answersIn = (fields: readonly FormField[], seen: FieldValues): Record<string, unknown> =>
  Object.fromEntries(
    fields.flatMap(({ key, type, fields: nested }): [string, unknown][] => {
      const value = seen[key];
      if (type === "group") {
        const group = answersIn(nested, groupOf(value));
        return Object.keys(group).length > 0 ? [[key, group]] : [];
      }
      if (isEmpty(value)) return [];
      if (type !== "upload") return [[key, value]];
      const addresses = attachmentsOf(value).flatMap(({ remoteUrl }) => remoteUrl ?? []);
      return [[key, addresses.length === 1 ? addresses[0] : addresses]];
    }),
  );

/**
 * The values of a form that may wait on this computer until it is sent: no secrets, and no files that are still on
 * their way, unless they stay in this window (`withComing`).
 */
export const keptValues = (
  fields: readonly FormField[],
  values: FieldValues,
  withComing = false,
): FieldValues =>
  Object.fromEntries(
    fields.flatMap(({ key, type, look, fields: nested }): [string, FieldValue | undefined][] => {
      const value = values[key];
      if (look.isSecret) return [];
      if (type === "group") return [[key, keptValues(nested, groupOf(value), withComing)]];
      if (type !== "upload" || withComing) return [[key, value]];
      const stored = attachmentsOf(value).filter(({ fileId }) => fileId);
      return [[key, stored.map(({ file: _file, ...facts }) => facts)]];
    }),
  );

/** What somebody has written into the fields themselves, line by line. */
export const writtenIn = (fields: readonly FormField[], values: FieldValues): string =>
  fields
    .flatMap(({ key, type, label, defaultValue, fields: nested }) => {
      const value = values[key];
      if (type === "group") return writtenIn(nested, groupOf(value)) || [];
      const isWritten = type === "input" || type === "textarea";
      return isWritten && value && value !== defaultValue ? labelled(label, String(value)) : [];
    })
    .join("\n");

/** All files among the answers, in groups, too. */
export const filesIn = (value: FieldValue | undefined): readonly ChatAttachment[] => [
  ...attachmentsOf(value),
  ...Object.values(groupOf(value)).flatMap(filesIn),
];

export const attachmentsOf = (value: FieldValue | undefined): readonly ChatAttachment[] =>
  Array.isArray(value)
    ? (value as readonly (string | ChatAttachment)[]).filter((entry) => typeof entry === "object")
    : [];

export const stringsOf = (value: FieldValue | undefined): readonly string[] =>
  Array.isArray(value) ? (value as readonly unknown[]).filter((entry) => typeof entry === "string") : [];

export const groupOf = (value: FieldValue | undefined): FieldValues =>
  isRecord(value) ? (value as FieldValues) : {};

function findProblem(
  { type, required, limits }: FormField,
  value: FieldValue | undefined,
): string | undefined {
  const { t } = i18n;
  if (isEmpty(value)) return required ? t("composerPreset:validation.required", "此字段为必填") : undefined;
  if (type === "number" && typeof value !== "number")
    return t("composerPreset:validation.invalidFormat", "格式不正确");
  if (typeof value === "string") {
    if (limits.format === "url" && !URL.canParse(value))
      return t("composerPreset:validation.invalidUrl", "请输入正确的 URL");
    if (limits.format === "email" && !/^\S+@\S+$/.test(value.trim()))
      return t("composerPreset:validation.invalidEmail", "请输入正确的邮箱");
    if (limits.format instanceof RegExp && !limits.format.test(value))
      return t("composerPreset:validation.invalidFormat", "格式不正确");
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

const isEmpty = (value: FieldValue | undefined) =>
  value === undefined ||
  (typeof value === "string" && value.trim() === "") ||
  (Array.isArray(value) && value.length === 0);
