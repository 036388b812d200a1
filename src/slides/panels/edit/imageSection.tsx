/*
 * Draws the settings of a picture: corner radius, filter sliders, a reset for the filters and the
 * text for those who can't see it. Values are read from the one element handed in, while radius
 * and filters are written through the edit for images and the text goes by id to the shown picture
 * alone. A radius of 0, an emptied text and reset filters are stored as undefined.
 */
import { useTranslation } from "react-i18next";
import type { ImageFilter, SlideImageElement } from "#protocol/slides/model.ts";
import { inPercent } from "#src/services/figures.ts";
import { Button } from "#src/ui/button.tsx";
import { Input } from "#src/ui/input.tsx";
import { Slider } from "#src/ui/slider.tsx";
import { NumberSetting, Setting, SettingSection } from "./settings.tsx";
import { useEditOne, useEditsOf } from "./useElementEdits.ts";

/** What people turn most; pictures from elsewhere may bring others along. 1 changes nothing. */
const FILTERS = ["brightness", "contrast", "saturate"] as const satisfies ImageFilter[];

/** How a picture looks, and what it shows for those who can't see it. */
export function ImageSection({ element }: { element: SlideImageElement }) {
  const { t } = useTranslation("kivslide");
  // The filter sliders spread the filters of the image their function is given, not those of the
  // shown one. Contrast set to 1.2 on an image with brightness 0.8 gives both values, and a filter
  // without a slider here is kept too.
  const edit = useEditsOf("image");
  const editOne = useEditOne();
  const altText = t("property.altText", "替代文本");
  // The empty default serves the sliders, which then stand at 1. The reset button asks
  // `element.filters` itself, so it shows as soon as filters are stored, even if they are all back
  // at 1.
  const { filters = {} } = element;
  return (
    <SettingSection title={t("element.type.image", "图片")}>
      <NumberSetting
        label={t("property.radius", "圆角")}
        value={element.radius ?? 0}
        min={0}
        trailing="px"
        onChange={(radius) => edit(() => ({ radius: radius || undefined }))}
      />
      {FILTERS.map((filter) => (
        <Setting key={filter} label={t(`property.filter.${filter}`)}>
          <Slider
            title={t(`property.filter.${filter}`)}
            min={0}
            max={2}
            step={0.05}
            value={filters[filter] ?? 1}
            onChange={(value) => edit((image) => ({ filters: { ...image.filters, [filter]: value } }))}
            className="w-24"
          />
          <span className="w-9 text-right text-sm text-muted tabular-nums">
            {inPercent(filters[filter] ?? 1)}
          </span>
        </Setting>
      ))}
      {element.filters && (
        <div className="-ml-2">
          <Button size="small" variant="quiet" onClick={() => edit(() => ({ filters: undefined }))}>
            {t("image.reset", "重置")}
          </Button>
        </div>
      )}
      <Setting label={altText}>
        <Input
          aria-label={altText}
          boxClassName="w-36"
          value={element.altText ?? ""}
          onChange={({ target }) => editOne(element.id, { altText: target.value || undefined })}
        />
      </Setting>
    </SettingSection>
  );
}
