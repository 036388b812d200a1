import { PaintBucket, Table2 } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { SlideCellStyle, SlideTableElement, VerticalAlign } from "#protocol/slides/model.ts";
import { readCellStyle } from "#protocol/slides/tables.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import { IconButton } from "#src/ui/button.tsx";
import { MenuEntries } from "#src/ui/menuEntries.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "#src/ui/popover.tsx";
import { ToolbarItem } from "#src/ui/toolbar.tsx";
import { ColorSwatches, ThemeSwatches } from "../../text/toolbar/colorSwatches.tsx";
import { HIGHLIGHT_COLORS } from "../../text/toolbar/textColors.ts";
import { ToolMenu } from "../../text/toolbar/textToolbar.tsx";
import { ToolbarLine } from "../elementToolbar.tsx";
import {
  type CellRange,
  cellsIn,
  deleteColumns,
  deleteRows,
  insertColumn,
  insertRow,
  mergeCells,
  splitCells,
  type TableChange,
} from "./structure.ts";

export interface TableToolsProps {
  table: SlideTableElement;
  range: CellRange;
  onChange: (change: TableChange) => void;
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
  const cells = cellsIn(range).flatMap(([row, column]) => data[row]?.[column] ?? []);
  const [first] = cells;
  const style: SlideCellStyle = first ? readCellStyle(first) : {};
  const isMerged = cells.some(({ colspan = 1, rowspan = 1 }) => colspan > 1 || rowspan > 1);
  const withoutRows = deleteRows(table, range);
  const withoutColumns = deleteColumns(table, range);
  const change = (label: TextKey, changed: TableChange | undefined) => ({
    label: t(label),
    disabled: !changed,
    onSelect: () => changed && onChange(changed),
  });

  return (
    <>
      <ToolbarLine />
      <Popover>
        <ToolbarItem>
          <PopoverTrigger>
            <IconButton label={t("kivslide:table.cellColor", "单元格底色")}>
              <PaintBucket size={16} />
            </IconButton>
          </PopoverTrigger>
        </ToolbarItem>
        <PopoverContent
          className="flex w-65 flex-col gap-3"
          data-canvas-ui="true"
          onOpenAutoFocus={(event) => event.preventDefault()}
        >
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
        </PopoverContent>
      </Popover>
      <ToolMenu label={t("kivslide:element.type.table")} icon={Table2}>
        <MenuEntries
          entries={[
            change("kivdoc:tableChrome.rowAbove", insertRow(table, range.top)),
            change("kivdoc:tableChrome.rowBelow", insertRow(table, range.bottom + 1)),
            change("kivdoc:tableChrome.columnLeft", insertColumn(table, range.left)),
            change("kivdoc:tableChrome.columnRight", insertColumn(table, range.right + 1)),
            "separator",
            change(
              "kivdoc:tableChrome.merge",
              cells.length > 1 ? { data: mergeCells(data, range) } : undefined,
            ),
            change("kivdoc:tableChrome.split", isMerged ? { data: splitCells(data, range) } : undefined),
            {
              label: t("kivslide:property.style.shapeText.verticalAlign"),
              entries: VERTICAL.map(({ align, name }) => ({
                label: t(name),
                checked: align === (style.verticalAlign ?? "middle"),
                exclusive: true,
                onSelect: () => onStyle({ verticalAlign: align }),
              })),
            },
            "separator",
            change("kivdoc:tableChrome.deleteRow", withoutRows),
            change("kivdoc:tableChrome.deleteColumn", withoutColumns),
          ]}
        />
      </ToolMenu>
    </>
  );
}
