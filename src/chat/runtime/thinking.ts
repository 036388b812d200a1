import type { ModelChoices, ModelParamOverrides } from "#protocol/agent/operations.ts";
import type { CatalogModel } from "#protocol/api/llm.ts";

/** How long a model thinks, as far as people can choose it. */
export interface ThinkingControl {
  /** A model knows levels of effort, or ways to think: never both. */
  key: "reasoning_effort" | "thinking_mode";
  values: readonly string[];
  defaultValue: string;
}

type Model = Pick<CatalogModel, "id" | "runtime_profile">;

/** How a model's thinking can be chosen; nothing for one that always thinks alike, or not at all. */
export function getReasoningControl(model: Model | null | undefined): ThinkingControl | null {
  const thinking = model?.runtime_profile.thinking;
  if (!thinking?.supported) return null;
  const levels = distinct(thinking.effort_levels);
  if (levels.length > 0) {
    const values = thinking.off_supported ? distinct(["off", ...levels]) : levels;
    return controlOf("reasoning_effort", values, [thinking.default_effort, levels[0]]);
  }
  const modes = distinct(thinking.modes);
  return modes.length > 0 ? controlOf("thinking_mode", modes, [thinking.default_mode, "standard"]) : null;
}

const distinct = (values: readonly string[] = []) => [...new Set(values.filter((value) => value.trim()))];

const controlOf = (
  key: ThinkingControl["key"],
  values: readonly string[],
  wishes: readonly (string | undefined)[],
): ThinkingControl => ({
  key,
  values,
  defaultValue: wishes.find((wish) => wish !== undefined && values.includes(wish)) ?? values[0]!,
});

export function thinkingValue(control: ThinkingControl, overrides: ModelParamOverrides | null | undefined) {
  const chosen = overrides?.[control.key];
  return chosen && control.values.includes(chosen) ? chosen : control.defaultValue;
}

/** One thing that a person can choose about how a model answers. */
export interface ModelParamChange {
  key: keyof ModelChoices;
  value: string;
}

/** The choice also waits for the session's return to this model. Effort and ways to think take each other's place. */
export function mergeModelParamOverrides(
  overrides: ModelParamOverrides | null | undefined,
  modelId: string,
  { key, value }: ModelParamChange,
): ModelParamOverrides {
  const { by_model, ...before } = overrides ?? {};
  const { reasoning_effort: _effort, thinking_mode: _mode, ...others } = before;
  const chosen = { ...(key === "performance_profile" ? before : others), [key]: value };
  return { ...chosen, by_model: { ...by_model, [modelId]: chosen } };
}

/**
 * What a session takes along to another model: what was chosen there before, else what is usual there, and nothing of
 * the last one.
 */
export function restoreModelScopedParams(
  overrides: ModelParamOverrides | null | undefined,
  modelId: string,
  usual?: ModelChoices,
): ModelParamOverrides | null {
  const by_model = { ...(usual && { [modelId]: usual }), ...overrides?.by_model };
  return Object.keys(by_model).length > 0 ? { ...by_model[modelId], by_model } : null;
}
