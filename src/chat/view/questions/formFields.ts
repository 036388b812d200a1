import { FORM_FIELD_TYPES } from "#protocol/agent/interactions.ts";
import { isRecord, strings, text } from "#src/bridge/values.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import i18n from "#src/services/i18n.ts";
import { normalizeHexColor } from "#src/ui/colors.ts";
import {
  normalizeDateFieldFormatting,
  parseDateStoredValue,
  toDateStoredValue,
} from "#src/ui/dateFormats.ts";
import type { FieldValue } from "./formAnswers.ts";

const TYPES = [...FORM_FIELD_TYPES, "group"] as const;

/** A field of a form that an agent has made up, read from what it sent. */
export interface FormField {
  key: string;
  type: (typeof TYPES)[number];
  label: string;
  placeholder?: string;
  description?: string;
  defaultValue?: FieldValue;
  /** Whether an answer is needed; for a group: something in it is. */
  required: boolean;
  options: readonly { id: string; label: string }[];
  limits: {
    format?: "url" | "email" | RegExp;
    isWhole: boolean;
    min?: number;
    max?: number;
    length?: number;
  };
  /** What is said in place of whatever is wrong. */
  errorMessage?: string;
  /** Another field's answer that brings this one up. */
  visibleWhen?: { key: string; value: unknown };
  /** The field's heading; fields with the same one stand in one box. */
  heading?: string;
  /** How many of twelve columns the field takes, where there is room for them. */
  columns?: number;
  look: FieldLook;
  /** The fields of a group: their answers are one object. */
  fields: readonly FormField[];
}

interface FieldLook {
  isSecret: boolean;
  /** Whether a few options stand side by side in place of a list. */
  hasButtons: boolean;
  unit?: string;
  step?: number;
  rows?: number;
  /** Which files the picker offers, and how many may be chosen. */
  accept?: string;
  count?: number;
}

/** More fields, which the person can add. */
export interface FormAddon {
  key: string;
  label: string;
  defaultActive: boolean;
  fields: readonly FormField[];
}

/**
 * A kind that nobody knows becomes a line of text, and so does a choice of nothing: the question can be answered all
 * the same.
 */
export function readFields(fields: readonly unknown[]): FormField[] {
  return fields.flatMap((field) => (isRecord(field) ? (readField(field) ?? []) : []));
}

export function readAddons(addons: readonly unknown[] = []): FormAddon[] {
  return addons.flatMap((addon) => {
    const key = isRecord(addon) && text(addon["key"]);
    if (!key) return [];
    const several = Array.isArray(addon["fields"]) ? readFields(addon["fields"]) : [];
    return {
      key,
      label: wordsOf(addon, "label") ?? key,
      defaultActive: addon["default_active"] === true,
      fields: several.length > 0 ? several : readFields([addon]),
    };
  });
}

function readField(field: Record<string, unknown>): FormField | undefined {
  const key = text(field["key"]);
  if (!key) return undefined;
  const { validation, options: given, visible_when: when, col } = field;
  const rules = isRecord(validation) ? validation : {};
  const config = isRecord(field["config"]) ? field["config"] : {};
  const options = Array.isArray(given) ? given.flatMap(readOption) : [];
  const fields = field["type"] === "group" ? readNested(config["fields"], field["default"]) : [];
  const isEmptyChoice =
    { select: options, multiselect: options, group: fields }[String(field["type"])]?.length === 0;
  const type = (!isEmptyChoice && TYPES.find((each) => each === field["type"])) || "input";
  const isSlider = type === "slider";
  const min = numberOf(rules["min"]) ?? numberOf(config["min"]) ?? (isSlider ? 0 : undefined);
  const max = numberOf(rules["max"]) ?? numberOf(config["max"]) ?? (isSlider ? 100 : undefined);
  return {
    key,
    type,
    label: wordsOf(field, "label") ?? key,
    placeholder: wordsOf(field, "placeholder"),
    description: text(field["description"]),
    defaultValue: initialOf(field["default"], { type, options, fields, min, max }),
    required: type === "group" ? fields.some(({ required }) => required) : field["required"] === true,
    options,
    limits: {
      format: readFormat(text(rules["pattern"])),
      isWhole: rules["type"] === "integer",
      min,
      max,
      length: numberOf(rules["maxLength"]),
    },
    errorMessage: wordsOf(field, "error_message"),
    visibleWhen:
      isRecord(when) && text(when["field"])
        ? { key: String(when["field"]), value: when["equals"] }
        : undefined,
    heading: text(config["groupLabel"]) ?? text(field["group"]),
    columns: typeof col === "number" && col >= 1 && col <= 12 ? Math.round(col) : undefined,
    look: {
      isSecret: config["type"] === "password",
      hasButtons: config["variant"] === "button-group",
      unit: text(config["suffix"]),
      step: positive(config["step"]),
      rows: positive(config["rows"]),
      accept: text(config["accept"]),
      count: positive(config["maxCount"]),
    },
    fields,
  };
}

function readFormat(pattern: string | undefined): FormField["limits"]["format"] {
  if (pattern === "url" || pattern === "email") return pattern;
  // a repetition within a repetition can keep the window busy for ever
  if (!pattern || /[+*}]\??\)+[+*{]/.test(pattern)) return undefined;
  try {
    return new RegExp(pattern);
  } catch {
    // the question can be answered without it
    return undefined;
  }
}

/** Reads the fields of a group, whose default counts where a field has none of its own. */
function readNested(fields: unknown, defaultValue: unknown): FormField[] {
  if (!Array.isArray(fields)) return [];
  const defaults = new Map(isRecord(defaultValue) ? Object.entries(defaultValue) : []);
  return readFields(
    fields.map((field) =>
      isRecord(field) ? { default: defaults.get(String(field["key"])), ...field } : field,
    ),
  );
}

type Kind = Pick<FormField, "type" | "options" | "fields"> & { min?: number; max?: number };

/**
 * The value with which a field begins: only what the control can show, so that nothing is sent which the person hasn't
 * seen.
 */
function initialOf(
  value: unknown,
  { type, options, fields, min = 0, max = 0 }: Kind,
): FieldValue | undefined {
  const isOption = (entry: unknown) => options.some(({ id }) => id === entry);
  switch (type) {
    case "group":
      return Object.fromEntries(fields.map(({ key, defaultValue }) => [key, defaultValue]));
    case "switch":
      return value === true;
    case "slider":
      return Math.max(min, Math.min(max, numberOf(value) ?? min));
    case "number":
      return numberOf(value);
    case "select":
      return isOption(value) ? String(value) : undefined;
    case "multiselect":
      return strings(value).filter(isOption);
    case "color":
      return normalizeHexColor(text(value) ?? "") || undefined;
    case "date": {
      const day = normalizeDateFieldFormatting();
      const date = parseDateStoredValue(text(value), day);
      return date && toDateStoredValue(date, day);
    }
    case "upload":
      return undefined;
    default:
      return typeof value === "number" ? String(value) : text(value);
  }
}

/** An agent's own words are shown as they are: only a key that it names as one is looked up. */
function wordsOf(from: Record<string, unknown>, name: "label" | "placeholder" | "error_message") {
  const key = text(from[`${name}_key`]);
  return key && i18n.exists(key) ? i18n.t(key as TextKey) : text(from[name]);
}

const numberOf = (value: unknown) =>
  typeof value === "number" && Number.isFinite(value) ? value : undefined;
const positive = (value: unknown) => (typeof value === "number" && value > 0 ? value : undefined);

const readOption = (option: unknown) =>
  isRecord(option) && text(option["id"])
    ? { id: String(option["id"]), label: wordsOf(option, "label") ?? String(option["id"]) }
    : [];
