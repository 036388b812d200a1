/*
 * Offers the tools for chosen cells: colours, text style, alignment, merging, splitting, and
 * adding or deleting rows and columns. Nothing here writes to the deck: structural entries hand
 * over a `TableEdit` and style tools a few fields, which the editor applies to the table as it is
 * by then. What appears pressed or checked goes by the style of a single cell, even when several
 * are chosen.
 */
import { Baseline, Bold, Italic, type LucideIcon, PaintBucket, Table2, Underline } from "lucide-react";
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { SlideCellStyle, SlideTableElement, VerticalAlign } from "#protocol/slides/model.ts";
import { readCellStyle } from "#protocol/slides/tables.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import { IconButton } from "#src/ui/button.tsx";
import { MenuEntries } from "#src/ui/menuEntries.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "#src/ui/popover.tsx";
import { ToolbarItem, ToolbarLine } from "#src/ui/toolbar.tsx";
import { ColorSwatches, ThemeSwatches } from "../../text/toolbar/colorSwatches.tsx";
import { HIGHLIGHT_COLORS, TEXT_COLORS } from "../../text/toolbar/textColors.ts";
import { ALIGNMENTS, ToolMenu } from "../../text/toolbar/textToolbar.tsx";
import { Tool } from "../elementToolbar.tsx";
import { isOpenCell } from "./cells.ts";
import {
  type CellRange,
  cellsIn,
  deleteColumns,
  deleteRows,
  insertColumn,
  insertRow,
  mergeCells,
  splitCells,
  type TableEdit,
} from "./structure.ts";

export interface TableToolsProps {
  table: SlideTableElement;
  range: CellRange;
  /**
   * Takes a function and not a finished table, so that changes others have made since the last
   * drawing are kept.
   */
  onChange: (make: TableEdit) => void;
  /**
   * Gets only the fields to change; the editor merges them into each chosen cell.
   */
  onStyle: (style: SlideCellStyle) => void;
}

const VERTICAL = [
  { align: "top", name: "kivslide:property.style.shapeText.verticalAlignTop" },
  { align: "middle", name: "kivslide:property.style.shapeText.verticalAlignMiddle" },
  { align: "bottom", name: "kivslide:property.style.shapeText.verticalAlignBottom" },
] as const satisfies { align: VerticalAlign; name: TextKey }[];

/** What can be done with the chosen cells, their rows and columns. */
export function TableTools({ table, range, onChange, onStyle }: TableToolsProps) {
  const { t } = useTranslation();
  const { data } = table;
  // A place that the table doesn't have gives an empty list, which `flatMap` drops. With no cells
  // left, `first` is undefined and the style below is empty.
  const cells = cellsIn(range).flatMap(([row, column]) => data[row]?.[column] ?? []);
  const [first] = cells;
  const style: SlideCellStyle = first ? readCellStyle(first) : {};
  // True if the range takes in all rows, where deleting them would leave no table: rows 0 to 2 of
  // three give 2 - 0 + 1 = 3. `isWide` does the same for columns, by the length of the first row.
  const isHigh = range.bottom - range.top + 1 >= data.length;
  const isWide = range.right - range.left + 1 >= (data[0]?.length ?? 0);
  // One merged cell within the range is enough to offer splitting.
  const isMerged = cells.some(({ colspan = 1, rowspan = 1 }) => colspan > 1 || rowspan > 1);
  // Makes a menu entry. `make` runs only once the entry is chosen, and then on the table that it
  // is given, not on `table` from this drawing.
  const change = (label: TextKey, make: TableEdit, isPossible = true) => ({
    label: t(label),
    disabled: !isPossible,
    onSelect: () => onChange(make),
  });

  // Each colour choice names both the colour and its theme key: fields are merged into the old
  // style, so a key left unnamed would stay beside a new free colour. While a theme key is set,
  // the free swatches get "-", which is no colour, so none of them looks chosen. For rows 1 to 2,
  // a row above goes in at 1 and one below at 3.
  return (
    <>
      <ToolbarLine />
      <ColorTool label={t("kivslide:table.cellColor", "单元格底色")} icon={PaintBucket}>
        <ThemeSwatches
          chosen={style.bgColorThemeKey}
          onChoose={(bgColorThemeKey, bgColor) => onStyle({ bgColor, bgColorThemeKey })}
        />
        <ColorSwatches
          title={t("kivslide:table.cellColor", "单元格底色")}
          colors={HIGHLIGHT_COLORS}
          chosen={style.bgColorThemeKey ? "-" : (style.bgColor ?? "")}
          onChoose={(bgColor) => onStyle({ bgColor, bgColorThemeKey: "" })}
        />
      </ColorTool>
      <ToolMenu label={t("kivslide:element.type.table")} icon={Table2}>
        <MenuEntries
          entries={[
            change("kivdoc:tableChrome.rowAbove", (now) => insertRow(now, range.top)),
            change("kivdoc:tableChrome.rowBelow", (now) => insertRow(now, range.bottom + 1)),
            change("kivdoc:tableChrome.columnLeft", (now) => insertColumn(now, range.left)),
            change("kivdoc:tableChrome.columnRight", (now) => insertColumn(now, range.right + 1)),
            "separator",
            change(
              "kivdoc:tableChrome.merge",
              (now) => ({ data: mergeCells(now.data, range) }),
              cells.filter(isOpenCell).length > 1,
            ),
            change("kivdoc:tableChrome.split", (now) => ({ data: splitCells(now.data, range) }), isMerged),
            {
              label: t("kivslide:property.style.shapeText.verticalAlign"),
              entries: VERTICAL.map(({ align, name }) => ({
                label: t(name),
                checked: align === (style.verticalAlign ?? "middle"),
                exclusive: true,
                // A cell without a vertical alignment shows "middle" as checked, which is also how
                // the grid draws it.
                onSelect: () => onStyle({ verticalAlign: align }),
              })),
            },
            "separator",
            change("kivdoc:tableChrome.deleteRow", (now) => deleteRows(now, range), !isHigh),
            change("kivdoc:tableChrome.deleteColumn", (now) => deleteColumns(now, range), !isWide),
          ]}
        />
      </ToolMenu>
    </>
  );
}

export interface CellStyleToolsProps {
  /**
   * The editor passes the style of the active cell, which stands for the whole range.
   */
  style: SlideCellStyle;
  onStyle: (style: SlideCellStyle) => void;
}

/**
 * Each `field` is the key in the cell's style that its button both reads and flips.
 */
const TOGGLES = [
  { field: "bold", name: "kivslide:toolbar.bold", icon: Bold },
  { field: "italic", name: "kivslide:toolbar.italic", icon: Italic },
  { field: "underline", name: "kivslide:toolbar.underline", icon: Underline },
] as const;

/** How the words of several cells look. */
export function CellStyleTools({ style, onStyle }: CellStyleToolsProps) {
  const { t } = useTranslation();
  // A cell without an alignment, or with one that isn't in the list, counts as having the first.
  const aligned = ALIGNMENTS.find(({ align }) => align === style.align) ?? ALIGNMENTS[0];
  // A toggle sets all chosen cells to the opposite of this one style and doesn't flip each by
  // itself: if the active cell is bold and the others aren't, a click leaves none of them bold.
  return (
    <>
      {TOGGLES.map(({ field, name, icon }) => (
        <Tool
          key={field}
          label={t(name)}
          icon={icon}
          pressed={style[field] ?? false}
          onClick={() => onStyle({ [field]: !style[field] })}
        />
      ))}
      <ColorTool label={t("kivslide:toolbar.fontColor")} icon={Baseline}>
        <ThemeSwatches
          chosen={style.colorThemeKey}
          onChoose={(colorThemeKey, color) => onStyle({ color, colorThemeKey })}
        />
        <ColorSwatches
          title={t("kivslide:color.textColors")}
          colors={TEXT_COLORS}
          chosen={style.colorThemeKey ? "-" : (style.color ?? "")}
          onChoose={(color) => onStyle({ color, colorThemeKey: "" })}
        />
      </ColorTool>
      <ToolMenu label={t(aligned.name)} icon={aligned.icon}>
        <MenuEntries
          entries={ALIGNMENTS.map(({ align, name, icon: Icon }) => ({
            label: t(name),
            icon: <Icon size={16} />,
            checked: align === aligned.align,
            exclusive: true,
            onSelect: () => onStyle({ align }),
          }))}
        />
      </ToolMenu>
    </>
  );
}

/**
 * A toolbar button whose popover holds the swatches passed as children. The popover's content
 * bears the same `data-canvas-ui` mark as the editor's holder.
 */
function ColorTool({
  label,
  icon: Icon,
  children,
}: {
  label: string;
  icon: LucideIcon;
  children: ReactNode;
}) {
  return (
    <Popover>
      <ToolbarItem>
        <PopoverTrigger>
          <IconButton label={label}>
            <Icon size={16} />
          </IconButton>
        </PopoverTrigger>
      </ToolbarItem>
      <PopoverContent className="flex w-65 flex-col gap-3" data-canvas-ui="true">
        {children}
      </PopoverContent>
    </Popover>
  );
}
