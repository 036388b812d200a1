/*
 * Draws a searchable list of fonts under group headings, each name set in its own font. The
 * options come from useSlideFontOptions; a choice goes through choose, which loads the font before
 * the parent hears of it, and the parent hands the new value back in.
 */
import { useTranslation } from "react-i18next";
import { ComboboxSelect, type ComboboxSelectProps } from "#src/ui/combobox.tsx";
import { fontStack } from "../elements/fonts.ts";
import { useSlideFontOptions } from "./useSlideFontOptions.ts";

export interface FontPickerProps extends Pick<
  ComboboxSelectProps<string>,
  "aria-label" | "size" | "variant" | "disabled" | "className"
> {
  /** The chosen font; "" for none of its own. */
  value: string;
  onChange: (family: string) => void;
  placeholder?: string;
}

/** A font by its name, each shown as it looks. */
export function FontPicker({ value, onChange, placeholder, ...rest }: FontPickerProps) {
  const { t } = useTranslation("kivslide");
  const { fonts, lookAround, ensureLoaded } = useSlideFontOptions();
  // Groups come in the order in which their first font appears, so the sorting of the fonts
  // carries over; options without a group get no heading.
  const groups = Map.groupBy(fonts, ({ group }) => group);
  // Awaiting first means that onChange runs once loading has ended, not while the font is still on
  // its way.
  const choose = async (family: string) => {
    if (family) await ensureLoaded(family);
    onChange(family);
  };
  return (
    <ComboboxSelect
      aria-label={t("toolbar.font", "字体")}
      {...rest}
      value={value}
      options={[...groups].map(([heading, options]) => ({
        ...(heading && { heading }),
        options: options.map((option) => ({ ...option, style: { fontFamily: fontStack(option.value) } })),
      }))}
      // a font that this machine lacks still has its name
      placeholder={value || placeholder || t("font.default", "默认")}
      searchPlaceholder={t("font.search", "搜索字体")}
      noResults={t("font.noMatch", "没有匹配的字体")}
      popoverWidth={240}
      onOpen={lookAround}
      onSelect={(family) => void choose(family)}
    />
  );
}
