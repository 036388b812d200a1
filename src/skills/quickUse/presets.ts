import type { SkillRecord } from "#protocol/api/skills.ts";
import { isRecord, text } from "#src/bridge/values.ts";
import i18n from "#src/services/i18n.ts";
import { getSkillDisplayName, normalizeSkillSource } from "../catalog/records.ts";

export interface QuickUseVariable {
  key: string;
  type: string;
  label?: string;
  placeholder?: string;
  defaultValue?: unknown;
  options?: { value: string; label: string }[];
  config?: Record<string, unknown>;
}

/** A task that a skill is made for, with gaps to fill. */
export interface QuickUseDescriptor {
  presetId: string;
  label: string;
  promptTemplate: string;
  variables: QuickUseVariable[];
  defaultState: Record<string, unknown>;
  requiredKeys: string[];
}

/** The words that the agent gets. A gap that nobody has filled says what belongs there. */
export function renderQuickUseTemplate(
  { promptTemplate, variables }: Pick<QuickUseDescriptor, "promptTemplate" | "variables">,
  state: Record<string, unknown>,
): string {
  return promptTemplate.replace(/\{\{\s*(\w+)\s*\}\}/g, (_, key: string) => {
    const usual = variables.find((variable) => variable.key === key)?.defaultValue;
    return wordsOf(state[key]) || wordsOf(usual) || key;
  });
}

export const canSubmitQuickUse = ({ requiredKeys }: QuickUseDescriptor, state: Record<string, unknown>) =>
  requiredKeys.every((key) => wordsOf(state[key]) !== "");

function wordsOf(value: unknown): string {
  if (typeof value === "string") return value.trim();
  if (typeof value === "number" || typeof value === "boolean") return String(value);
  return Array.isArray(value) ? value.map(wordsOf).filter(Boolean).join("、") : "";
}

/** What people most often want of the skills that come with Norvane. */
const BUILT_IN = {
  documents: ["docCreate", "docSummarize", "docReport", "docPolish"],
  tables: ["tableBuild", "tableImport", "tableAnalyze", "tableModel"],
} as const;

/** What an author has written is taken as it comes: whatever can't be used is left out. */
export function collectQuickUsePresets(skill: SkillRecord): QuickUseDescriptor[] {
  const { slug = "" } = skill;
  if (normalizeSkillSource(skill) === "platform" && isKeyOf(BUILT_IN, slug))
    return BUILT_IN[slug].map((id) => ({
      presetId: `skill.${slug}.${id}`,
      label: i18n.t(`context:capability.${id}.title`),
      promptTemplate: i18n.t(`context:capability.${id}.prompt`),
      variables: [],
      defaultState: {},
      requiredKeys: [],
    }));
  const { quick_use: items, skill_key: skillKey } = skill;
  if (normalizeSkillSource(skill) !== "user" || !skillKey || !Array.isArray(items)) return [];
  return items.flatMap((item: unknown, index) => {
    if (!isRecord(item)) return [];
    const promptTemplate = text(item["promptTemplate"])?.trim();
    if (!promptTemplate) return [];
    const variables = normalizeQuickUseVariables(item["variables"]);
    const named = item["canSubmitKeys"];
    const first = variables.slice(0, 1).map(({ key }) => key);
    const requiredKeys = Array.isArray(named) ? named.filter((key) => typeof key === "string") : first;
    return {
      presetId: `skill.${skillKey}.${text(item["id"])?.trim() || index}`,
      label: text(item["label"])?.trim() || getSkillDisplayName(skill),
      promptTemplate,
      variables,
      defaultState: Object.fromEntries(
        variables.map((variable) => [
          variable.key,
          variable.defaultValue ??
            (requiredKeys.includes(variable.key) ? quickUseExampleValue(variable) : undefined),
        ]),
      ),
      requiredKeys,
    };
  });
}

export function normalizeQuickUseVariables(value: unknown): QuickUseVariable[] {
  if (!Array.isArray(value)) return [];
  return value.filter(isRecord).flatMap((given): QuickUseVariable[] => {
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
  const plain = typeof value === "string" ? value : value == null ? "" : String(value);
  return { value: plain, label: typeof label === "string" ? label : plain };
}

/** Shows in the draft what could stand there. */
export function quickUseExampleValue({ key, label, placeholder }: QuickUseVariable): string {
  const name = (label || placeholder || key).trim();
  const has = (inKey: RegExp, inName: RegExp) => inKey.test(key) || inName.test(name);
  if (has(/subject|topic|theme|title/i, /主题|标题|对象/))
    return i18n.t("context:skills.quickUse.example.subject", "上海近一周天气变化");
  if (has(/focus|scope|requirement|goal/i, /重点|目标|要求|范围/))
    return i18n.t("context:skills.quickUse.example.focus", "围绕天气趋势、风险提醒和下一步动作展开");
  return i18n.t("context:skills.quickUse.example.named", { label: name });
}

const isKeyOf = <Table extends object>(table: Table, key: PropertyKey): key is keyof Table =>
  Object.hasOwn(table, key);
