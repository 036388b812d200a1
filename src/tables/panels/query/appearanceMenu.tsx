/*
 * Builds the menu for row height and font. The two take different ways: a height goes to the
 * caller through `onRowHeight`, while a font choice is stored here with `keepAppearance` under the
 * id of the session's table. The check marks follow `rowHeight` and the kept appearance, so
 * nothing chosen is held in this component.
 */
import { Rows3 } from "lucide-react";
import { useTranslation } from "react-i18next";
import { keepAppearance, useTableAppearance } from "#src/tables/data/keptViews.ts";
import { useTableSurface } from "#src/tables/data/scope.tsx";
import {
  FONT_SIZES,
  FONT_STYLES,
  FONT_WEIGHTS,
  type TableAppearance,
} from "#src/tables/data/tableAppearance.ts";
import { IconButton } from "#src/ui/button.tsx";
import { Menu, MenuContent, MenuTrigger } from "#src/ui/menu.tsx";
import { MenuEntries, type MenuEntry } from "#src/ui/menuEntries.tsx";

/**
 * Paired by position with the labels in `heights`: 56 is at index 1 and gets the second label. A
 * height added here needs a label at the same place there, or its entry shows none, as the `!`
 * hides this from the type check.
 */
export const ROW_HEIGHTS = [32, 56, 88, 128] as const;

interface AppearanceMenuProps {
  /**
   * Compared exactly: a height that is not in `ROW_HEIGHTS` leaves all four entries unchecked.
   */
  rowHeight: number;
  /** The view keeps its rows as they are; the font is this person's own. */
  isLocked: boolean;
  onRowHeight: (height: number) => void;
}

/** How high rows are, for everybody, and in which font this person reads them. */
export function AppearanceMenu({ rowHeight, isLocked, onRowHeight }: AppearanceMenuProps) {
  const { t } = useTranslation("table");
  const { session } = useTableSurface();
  const appearance = useTableAppearance(session.tableId);
  const heights = [
    t("view:rowHeight.short", "低"),
    t("view:rowHeight.medium", "中"),
    t("view:rowHeight.tall", "高"),
    t("view:rowHeight.extraTall", "超高"),
  ];
  // Keyed by the values of `FONT_STYLES`, for the entries as well as for the submenu's own label,
  // which names the current style.
  const styles = {
    system: t("toolbar.fontSystem", "系统字体"),
    serif: t("toolbar.fontSerif", "衬线字体（含中文）"),
    mono: t("toolbar.fontMono", "等宽字体"),
    rounded: t("toolbar.fontRounded", "圆体"),
  };
  const weights = {
    thin: t("toolbar.fontThin", "细"),
    regular: t("toolbar.fontRegular", "常规"),
    medium: t("toolbar.fontMedium", "中等"),
    semibold: t("toolbar.fontSemibold", "加粗"),
  };
  // Makes the entries for one property of the appearance. `Name` ties the values and the label
  // function to that property, so sizes can't be passed for "weight".
  const choose = <Name extends keyof TableAppearance>(
    name: Name,
    values: readonly TableAppearance[Name][],
    labelOf: (value: TableAppearance[Name]) => string,
  ): MenuEntry[] =>
    values.map((value) => ({
      label: labelOf(value),
      checked: appearance[name] === value,
      exclusive: true,
      // The whole appearance is passed on with one property replaced, so choosing a size carries
      // the style and weight along.
      onSelect: () => keepAppearance(session.tableId, { ...appearance, [name]: value }),
    }));
  return (
    <Menu>
      <MenuTrigger>
        <IconButton size="small" label={t("toolbar.appearance", "行高和字体")}>
          <Rows3 size={14} />
        </IconButton>
      </MenuTrigger>
      <MenuContent>
        <MenuEntries
          entries={[
            { heading: t("view:rowHeight.title", "行高") },
            ...ROW_HEIGHTS.map((height, index) => ({
              label: heights[index]!,
              checked: rowHeight === height,
              exclusive: true,
              disabled: isLocked,
              // Only the heights are disabled by `isLocked`; the font entries below don't look at
              // it.
              onSelect: () => onRowHeight(height),
            })),
            "separator",
            { heading: t("toolbar.fontPreferences", "字体") },
            {
              label: styles[appearance.style],
              entries: choose("style", FONT_STYLES, (style) => styles[style]),
            },
            {
              label: weights[appearance.weight],
              entries: choose("weight", FONT_WEIGHTS, (weight) => weights[weight]),
            },
            { label: `${appearance.size} px`, entries: choose("size", FONT_SIZES, (size) => `${size} px`) },
          ]}
        />
      </MenuContent>
    </Menu>
  );
}
