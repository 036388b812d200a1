import type { SlidePageLayout } from "#protocol/slides/model.ts";
import type { TextKey } from "#src/locales/textKey.ts";

type Translate = (key: TextKey, values?: Record<string, unknown>) => string;

/** Where a page from an office file has its look from. */
export function pageLayoutLabel({ name, index, masterName }: SlidePageLayout, translate: Translate): string {
  const layout =
    name ||
    (index === undefined
      ? translate("kivslide:property.pageLayout.unnamed")
      : translate("kivslide:property.pageLayout.layoutIndex", { index }));
  const master = masterName && translate("kivslide:property.pageLayout.master", { name: masterName });
  return master ? `${layout} · ${master}` : layout;
}
