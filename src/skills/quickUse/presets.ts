/*
 * Turns a skill into the ready-made tasks offered for it. Two kinds of platform skill get tasks
 * built from translations; for a user's skill the quick_use entries are read as untyped data,
 * checked field by field and completed with defaults. Other skills give an empty list.
 */
import type { SkillRecord } from "#protocol/api/skills.ts";
import { isRecord, text } from "#src/bridge/values.ts";
import type { ComposerPresetDescriptor, ComposerPresetField } from "#src/chat/runtime/presets.ts";
import i18n from "#src/services/i18n.ts";
import { getSkillDisplayName, normalizeSkillSource } from "../catalog/records.ts";
import { widgetPreset } from "./widgetPreset.ts";

/** A task that a skill is made for, with gaps to fill. */
export interface QuickUseDescriptor extends ComposerPresetDescriptor {
  promptTemplate: string;
  variables: readonly ComposerPresetField[];
}

/** What people most often want of the skills that come with Norvane. */
const BUILT_IN = {
  documents: ["docCreate", "docSummarize", "docReport", "docPolish"],
  tables: ["tableBuild", "tableImport", "tableAnalyze", "tableModel"],
} as const;

/**
 * The ready-made tasks of a skill. What an author has written is taken as it comes: whatever can't be used is left out.
 */
export function collectQuickUsePresets(skill: SkillRecord): QuickUseDescriptor[] {
  // A missing slug becomes "", which matches neither of the platform cases.
  const { slug = "" } = skill;
  if (normalizeSkillSource(skill) === "platform" && slug === "norvane-widget")
    return [{ ...COMMON, ...widgetPreset() }];
  // labelKey holds the translated words themselves, not a key. They are looked up on each call, so
  // they follow the language in use then.
  if (normalizeSkillSource(skill) === "platform" && isKeyOf(BUILT_IN, slug))
    return BUILT_IN[slug].map((id) => ({
      ...COMMON,
      id: `skill.${slug}.${id}`,
      labelKey: i18n.t(`context:capability.${id}.title`),
      promptTemplate: i18n.t(`context:capability.${id}.prompt`),
      variables: [],
    }));
  const { quick_use: items, skill_key: skillKey } = skill;
  // Without a key there would be nothing to build the ids from.
  if (normalizeSkillSource(skill) !== "user" || !skillKey || !Array.isArray(items)) return [];
  // flatMap lets an entry vanish by returning an empty array, while index still counts its place
  // in the author's list.
  return items.flatMap((item: unknown, index) => {
    if (!isRecord(item)) return [];
    const promptTemplate = text(item["promptTemplate"])?.trim();
    if (!promptTemplate) return [];
    const given = normalizeQuickUseVariables(item["variables"]);
    const named = item["canSubmitKeys"];
    // A list given by the author wins even when empty, which makes nothing required. Only without
    // one is the first variable required.
    const required = Array.isArray(named) ? named : given.slice(0, 1).map(({ key }) => key);
    // A blank id falls back to the position, as in "skill.user:1/poster.2", so such an id changes
    // when the author reorders the tasks.
    return {
      ...COMMON,
      id: `skill.${skillKey}.${text(item["id"])?.trim() || index}`,
      labelKey: text(item["label"])?.trim() || getSkillDisplayName(skill),
      promptTemplate,
      variables: given.map((variable) => ({
        ...variable,
        placeholder: variable.placeholder ?? variable.label ?? variable.key,
        ...(required.includes(variable.key) && { required: true }),
      })),
    };
  });
}

/**
 * Declared below the function that uses it, which works because that function is only called once
 * the module has loaded.
 */
const COMMON = { category: "skill", renderer: "skillQuickUsePreview" } as const;

/**
 * Drops variables without a key of text and copies a field only if it has the expected type, so a
 * wrong label is simply absent and the caller's ?? can fill in. defaultValue is passed on whatever
 * its type.
 */
function normalizeQuickUseVariables(value: unknown): ComposerPresetField[] {
  if (!Array.isArray(value)) return [];
  return value.filter(isRecord).flatMap((given): ComposerPresetField[] => {
    const { key, type, label, placeholder, defaultValue, options, config } = given;
    if (typeof key !== "string" || !key) return [];
    return [
      {
        key,
        type: typeof type === "string" ? type : "input",
        ...(typeof label === "string" && { label }),
        ...(typeof placeholder === "string" && { placeholder }),
        ...(defaultValue !== undefined && { defaultValue }),
        ...(Array.isArray(options) && {
          options: options
            .filter(isRecord)
            .map(optionOf)
            .filter(({ value }) => value),
        }),
        ...(isRecord(config) && { config }),
      },
    ];
  });
}

function optionOf({ value, label }: Record<string, unknown>) {
  // Null and undefined become "", which the caller filters out; 0 and false become "0" and "false"
  // and stay.
  const plain = typeof value === "string" ? value : value == null ? "" : String(value);
  return { value: plain, label: typeof label === "string" ? label : plain };
}

/**
 * Asks for own keys only, so a slug such as "constructor" doesn't match what objects inherit.
 */
const isKeyOf = <Table extends object>(table: Table, key: PropertyKey): key is keyof Table =>
  Object.hasOwn(table, key);
