import type { TFunction } from "i18next";
import type { SlidePageLayout } from "#protocol/slides/model.ts";

/** Names the layout of an office file that a page has its look from. */
export function pageLayoutLabel({ name, index, masterName }: SlidePageLayout, t: TFunction): string {
  const layout =
    name ||
    (index === undefined
      ? t("kivslide:property.pageLayout.unnamed")
      : t("kivslide:property.pageLayout.layoutIndex", { index }));
  const master = masterName && t("kivslide:property.pageLayout.master", { name: masterName });
  return master ? `${layout} · ${master}` : layout;
}
