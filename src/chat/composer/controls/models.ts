import type { CatalogModel } from "#protocol/api/llm.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import { getCurrentLanguage } from "#src/services/i18n.ts";

/**
 * Each service with its models, in the order in which the catalogue names them first. From where those come that are
 * for everybody, nobody needs to know.
 */
export function groupModelsByProvider(models: readonly CatalogModel[]): readonly (readonly CatalogModel[])[] {
  return [
    ...Map.groupBy(models, ({ provider_scope, provider_id }) =>
      provider_scope === "global" ? provider_scope : provider_id,
    ).values(),
  ];
}

/** The size of a model's context as its makers write it: 131072 and 128000 are both "128K". */
export function contextSize(tokens: number): string {
  const thousand = tokens % 1_000 === 0 ? 1_000 : 1_024;
  const size = tokens / thousand;
  return size < thousand
    ? `${Math.round(size)}K`
    : `${(Math.round((size / thousand) * 10) / 10).toLocaleString(getCurrentLanguage())}M`;
}

/** Levels and ways of thinking that services have by now; a new one shows by its own name. */
export const EFFORT_NAMES: Readonly<Record<string, TextKey>> = {
  off: "chat:model.thinkingMode.off",
  minimal: "chat:model.effort.minimal",
  low: "chat:model.effort.low",
  medium: "chat:model.effort.medium",
  high: "chat:model.effort.high",
  xhigh: "chat:model.effort.xhigh",
  max: "chat:model.effort.max",
  standard: "chat:model.thinkingMode.standard",
  deep: "chat:model.thinkingMode.deep",
};
