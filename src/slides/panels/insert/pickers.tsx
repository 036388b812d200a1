/*
 * Shows the choices for inserting shapes, lines, tables and charts. A picker hands the choice to
 * `onInsert` and makes no element itself, so placing and colouring are left to the caller. Shapes
 * and lines are drawn as small pictures in shared tiles, from the same presets that are handed
 * over. The one piece of state is the table size under the pointer or the keyboard focus.
 */
import {
  ChartArea,
  ChartBar,
  ChartColumn,
  ChartLine,
  ChartPie,
  ChartScatter,
  CircleDashed,
  type LucideIcon,
  Radar,
} from "lucide-react";
import { type ReactNode, useId, useState } from "react";
import { useTranslation } from "react-i18next";
import { buildLinePath } from "#protocol/slides/lines.ts";
import { CHART_TYPES, type SlideChartType } from "#protocol/slides/model.ts";
import {
  type ShapeMenuCategory,
  type ShapeMenuPreset,
  shapeMenuPresets,
} from "#protocol/slides/shapes/shapes.ts";
import { cx } from "#src/ui/className.ts";
import { getLineMarkerGeometry, renderLineMarker } from "../../elements/lines/lineMarkers.tsx";
import { dashArray } from "../../elements/strokes.ts";
import { LINE_PRESETS, type LinePreset } from "./lines.ts";

/**
 * `Choice` is the list of arguments of `onInsert`: one preset for shapes and lines, but two
 * numbers, rows and then columns, for tables.
 */
interface PickerProps<Choice extends unknown[]> {
  onInsert: (...choice: Choice) => void;
}

export function ShapeGrid({ onInsert }: PickerProps<[ShapeMenuPreset]>) {
  const { t } = useTranslation("kivslide");
  // The sections and their tiles keep the order of the preset object. The names serve as React
  // keys and as the ends of translation keys, so a renamed preset needs its text renamed too.
  return Object.entries(shapeMenuPresets).map(([category, presets]) => (
    <TileSection key={category} title={t(`insertShape.category.${category as ShapeMenuCategory}`)}>
      {presets.map((preset) => (
        <Tile
          key={preset.name}
          label={t(`insertShape.presets.${preset.name}` as "insertShape.presets.rect")}
          onClick={() => onInsert(preset)}
        >
          <ShapePicture {...preset} />
        </Tile>
      ))}
    </TileSection>
  ));
}

function ShapePicture({ viewBox: [width, height], path }: ShapeMenuPreset) {
  const longest = Math.max(width, height);
  // Room for the stroke, half of which lies outside the path and would be cut off at the picture's
  // edge. It is 6% of the longer side but at least 6 units: 12 for a side of 200, 6 for a side of
  // 80.
  const margin = Math.max(6, Math.round(longest * 0.06));
  // Presets come with view boxes of different sizes but are shrunk into the same 34 by 28, so the
  // stroke grows with the longer side: 4.8 units for a side of 200. With a fixed width, large
  // shapes would look thinner than small ones.
  return (
    <svg
      width={34}
      height={28}
      viewBox={`${-margin} ${-margin} ${width + 2 * margin} ${height + 2 * margin}`}
      aria-hidden
    >
      <path
        d={path}
        className="fill-current stroke-current"
        fillOpacity={0.15}
        strokeWidth={Math.max(1.2, longest * 0.024)}
        strokeLinejoin="round"
        strokeLinecap="round"
      />
    </svg>
  );
}

export function LineCatalog({ onInsert }: PickerProps<[LinePreset]>) {
  const { t } = useTranslation("kivslide");
  // `Object.entries` gives its keys as plain strings; the cast brings back the category names, so
  // that the translation key is checked.
  return Object.entries(LINE_PRESETS).map(([category, presets]) => (
    <TileSection key={category} title={t(`insert.line.category.${category as keyof typeof LINE_PRESETS}`)}>
      {presets.map((preset) => (
        <Tile key={preset.id} label={t(`insert.line.presets.${preset.id}`)} onClick={() => onInsert(preset)}>
          <LinePicture {...preset} />
        </Tile>
      ))}
    </TileSection>
  ));
}

/**
 * In units of the view box, not pixels: 92 units are fitted into 34 pixels, so the line is about
 * 0.9 pixels thick. The dashes are worked out from the same number.
 */
const LINE_WIDTH = 2.4;

function LinePicture({ geometry, style, ends }: LinePreset) {
  // two pictures with the same marker would lose it together
  const id = useId();
  const [start, end] = ends;
  // With `orient="auto"` a marker turns with the direction of the path, which at the start points
  // into the line. The start therefore needs a drawing and a reference point of its own, which is
  // why `isStart` goes into both.
  const marker = (kind: LinePreset["ends"][0], isStart: boolean) => {
    const { width, height, refX, startRefX, refY } = getLineMarkerGeometry(kind);
    return (
      <marker
        id={`${id}${isStart ? "start" : "end"}`}
        markerWidth={width}
        markerHeight={height}
        refX={isStart ? startRefX : refX}
        refY={refY}
        orient="auto"
      >
        {renderLineMarker(kind, "currentColor", isStart)}
      </marker>
    );
  };
  // The geometry is drawn at scale 1, within 80 units of width, and the view box leaves 6 units on
  // either side for markers and stroke. The ids in `markerStart` and `markerEnd` must be put
  // together just as in `marker`, or the ends stay bare.
  return (
    <svg width={34} height={28} viewBox="-6 -6 92 42" aria-hidden>
      <defs>
        {start && marker(start, true)}
        {end && marker(end, false)}
      </defs>
      <path
        d={buildLinePath({ x: 0, y: 0, ...geometry(1) })}
        fill="none"
        stroke="currentColor"
        strokeWidth={LINE_WIDTH}
        strokeDasharray={dashArray(style, LINE_WIDTH, 0.1)}
        strokeLinecap={style === "dotted" ? "round" : undefined}
        markerStart={start && `url(#${id}start)`}
        markerEnd={end && `url(#${id}end)`}
      />
    </svg>
  );
}

const [MAX_ROWS, MAX_COLUMNS] = [8, 8];

export function TablePicker({ onInsert }: PickerProps<[rows: number, columns: number]>) {
  const { t } = useTranslation("kivslide");
  // The size under the pointer or the focus, for the preview alone; null shows the invitation to
  // choose. It is cleared when the pointer leaves the whole grid, so crossing a gap between cells
  // doesn't make it flicker.
  const [chosen, setChosen] = useState<{ rows: number; cols: number } | null>(null);
  return (
    <div className="px-3 pb-3">
      <p className="pb-2 text-sm text-muted">
        {chosen
          ? t("insert.table.preview", "{{rows}} × {{cols}} 表格", chosen)
          : t("insert.table.chooseSize", "选择表格大小")}
      </p>
      <div
        className="grid w-fit gap-1"
        style={{ gridTemplateColumns: `repeat(${MAX_COLUMNS}, auto)` }}
        onPointerLeave={() => setChosen(null)}
      >
        {Array.from({ length: MAX_ROWS * MAX_COLUMNS }, (_, at) => {
          // Cells are counted row by row from 0, sizes from 1: cell 19 is in row 19 / 8 = 2,
          // column 3, and so stands for 3 rows and 4 columns.
          const size = { rows: Math.floor(at / MAX_COLUMNS) + 1, cols: (at % MAX_COLUMNS) + 1 };
          // Marks the rectangle from the top left corner to the chosen cell, 12 cells for 3 by 4.
          const isIn = chosen && size.rows <= chosen.rows && size.cols <= chosen.cols;
          // A click inserts the cell's own size, not the previewed one, so it works where no
          // pointer hovered before. Focus sets the preview as well, for those who come by
          // keyboard.
          return (
            <button
              key={at}
              type="button"
              aria-label={t("insert.table.preview", "{{rows}} × {{cols}} 表格", size)}
              className={cx(
                "size-6 rounded-[3px] border",
                isIn ? "border-foreground bg-selected" : "border-line-strong",
              )}
              onPointerEnter={() => setChosen(size)}
              onFocus={() => setChosen(size)}
              onClick={() => onInsert(size.rows, size.cols)}
            />
          );
        })}
      </div>
      <p className="pt-2 text-xs text-faint">
        max {MAX_ROWS}×{MAX_COLUMNS}
      </p>
    </div>
  );
}

/**
 * The record must have an entry for every `SlideChartType`, so a new type doesn't compile until it
 * has an icon. Line and area share a colour, as do pie and ring.
 */
const CHART_ICONS: Record<SlideChartType, [LucideIcon, string]> = {
  bar: [ChartColumn, "hsl(218 84% 56%)"],
  column: [ChartBar, "hsl(250 70% 56%)"],
  line: [ChartLine, "hsl(160 60% 42%)"],
  area: [ChartArea, "hsl(160 60% 42%)"],
  pie: [ChartPie, "hsl(30 80% 52%)"],
  ring: [CircleDashed, "hsl(30 80% 52%)"],
  radar: [Radar, "hsl(340 65% 50%)"],
  scatter: [ChartScatter, "hsl(280 60% 55%)"],
};

export function ChartList({ onInsert }: PickerProps<[SlideChartType]>) {
  const { t } = useTranslation("kivslide");
  return (
    <ul aria-label={t("insert.chart.title", "图表")} className="px-1.5 py-1">
      {CHART_TYPES.map((type) => {
        const [Icon, color] = CHART_ICONS[type];
        return (
          <li key={type}>
            <button
              type="button"
              className="flex w-full items-center gap-3 rounded-control px-2 py-1.5 text-left hover:bg-hover"
              onClick={() => onInsert(type)}
            >
              <Icon size={18} color={color} aria-hidden />
              <span className="min-w-0">
                <span className="block">{t(`insert.chart.types.${type}.label`)}</span>
                <span className="block truncate text-sm text-muted">
                  {t(`insert.chart.types.${type}.desc`)}
                </span>
              </span>
            </button>
          </li>
        );
      })}
    </ul>
  );
}

/**
 * The title is both the visible heading and the section's name for screen readers.
 */
function TileSection({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section aria-label={title} className="px-3 pb-3">
      <h2 className="pb-1 text-xs font-semibold text-muted">{title}</h2>
      <div className="-mx-1 grid grid-cols-5 gap-1">{children}</div>
    </section>
  );
}

/**
 * The pictures inside are hidden from screen readers, so `label` is the button's only name; as
 * `title` it also tells sighted people what the picture means.
 */
function Tile({ label, onClick, children }: { label: string; onClick: () => void; children: ReactNode }) {
  return (
    <button
      type="button"
      aria-label={label}
      title={label}
      className="flex h-10 items-center justify-center rounded-control text-muted hover:bg-hover hover:text-foreground active:bg-selected"
      onClick={onClick}
    >
      {children}
    </button>
  );
}
