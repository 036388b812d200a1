/*
 * Shows the theme and borders of one table and writes changes into the selected tables. The values
 * on display come from the element passed in, while both setters go through useEditsOf, which
 * calls them back with each selected table in turn. So a change is merged into every table's own
 * theme and borders, not copied over from the one on display. No state is held here: a control
 * shows its new value once the element comes in changed.
 */
import { useTranslation } from "react-i18next";
import {
  type BorderSide,
  type TableBorders,
  type SlideTableElement,
  type SlideTableTheme,
} from "#protocol/slides/model.ts";
import { DEFAULT_TABLE_COLOR } from "#protocol/slides/tables.ts";
import { labelled } from "#src/services/phrases.ts";
import { Checkbox } from "#src/ui/choice.tsx";
import { NumberField } from "#src/ui/numberField.tsx";
import { ColorSwatch } from "../controls.tsx";
import { toHexColor } from "./colors.ts";
import { ColorSetting, SettingSection } from "./settings.tsx";
import { useEditsOf } from "./useElementEdits.ts";

const FLAGS = ["headerRow", "headerCol", "footerRow", "lastCol", "stripedRows", "stripedCols"] as const;
const SIDES = [
  "top",
  "bottom",
  "left",
  "right",
  "insideH",
  "insideV",
] as const satisfies (keyof TableBorders)[];
/**
 * What a side gets when it is ticked. Unticking drops the whole border, so a side ticked again
 * starts here and not with its former colour and width.
 */
const NEW_BORDER: BorderSide = { style: "solid", width: 1, color: "#000000" };

export function TableSections({ element: { theme, borders } }: { element: SlideTableElement }) {
  const { t } = useTranslation("kivslide");
  const edit = useEditsOf("table");
  // The order decides: the default colour gives way to the table's own, and both to the change.
  // Ticking the header row of a table without a theme writes the default colour together with
  // headerRow.
  const setTheme = (changes: Partial<SlideTableTheme>) =>
    edit((table) => ({ theme: { color: DEFAULT_TABLE_COLOR, ...table.theme, ...changes } }));
  // An undefined border clears the side. Colour and width arrive as a whole border built from the
  // one on display, so with several tables selected that side becomes alike in all of them.
  const setSide = (side: (typeof SIDES)[number], border: BorderSide | undefined) =>
    edit((table) => {
      const { [side]: _before, ...others } = table.borders ?? {};
      const next = border ? { ...others, [side]: border } : others;
      // With the last side gone the field itself is unset: clearing top where only top was set
      // leaves an empty object, which becomes undefined.
      return { borders: Object.keys(next).length > 0 ? next : undefined };
    });
  return (
    <>
      <SettingSection title={t("property.style.tableTheme.title", "表格样式")}>
        <ColorSetting
          label={t("property.style.tableTheme.color", "主色")}
          color={theme?.color ?? DEFAULT_TABLE_COLOR}
          onChange={(color) => setTheme({ color })}
        />
        <div className="grid grid-cols-2 gap-x-2 gap-y-1">
          {FLAGS.map((flag) => (
            <Checkbox
              key={flag}
              checked={theme?.[flag] ?? false}
              onCheckedChange={(isOn) => setTheme({ [flag]: isOn === true })}
            >
              {t(`property.style.tableTheme.${flag}`)}
            </Checkbox>
          ))}
        </div>
      </SettingSection>
      <SettingSection title={t("property.style.tableBorders.title", "表格边框")}>
        {SIDES.map((side) => {
          const border = borders?.[side];
          const label = t(`property.style.tableBorders.${side}`);
          return (
            <div key={side} className="flex min-h-7 items-center gap-2">
              <Checkbox
                className="min-w-0 flex-1"
                checked={border !== undefined}
                onCheckedChange={(isOn) => setSide(side, isOn === true ? NEW_BORDER : undefined)}
              >
                {label}
              </Checkbox>
              {border && (
                <>
                  <ColorSwatch
                    title={label}
                    value={toHexColor(border.color)}
                    onChange={(color) => setSide(side, { ...border, color })}
                  />
                  <NumberField
                    aria-label={labelled(label, t("property.style.outline.width", "粗细"))}
                    boxClassName="w-18"
                    value={border.width}
                    min={0.5}
                    max={10}
                    step={0.5}
                    trailing="px"
                    onChange={(width) => setSide(side, { ...border, width })}
                  />
                </>
              )}
            </div>
          );
        })}
      </SettingSection>
    </>
  );
}
