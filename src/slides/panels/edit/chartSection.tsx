/*
 * Shows the settings of a selected chart and turns each change into an edit of the chart element.
 * Most controls write one property or one option straight away, while the numbers are edited in a
 * dialog that hands back a whole new set of data. Controls show values from `element`, but the
 * edits compute from the chart they are given, so that they build on its present state.
 */
import { Table2 } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { PLAIN_INK } from "#protocol/slides/inks.ts";
import {
  CHART_FONT_SIZE,
  CHART_TYPES,
  type SlideChartElement,
  type SlideChartOptions,
  type SlideChartType,
} from "#protocol/slides/model.ts";
import { asChartType } from "#protocol/slides/records/charts.ts";
import { Button } from "#src/ui/button.tsx";
import { Input } from "#src/ui/input.tsx";
import { Select } from "#src/ui/select.tsx";
import { buildChartPalette, showsLegend, showsValues } from "../../elements/charts/chartOption.ts";
import { ColorSwatch } from "../controls.tsx";
import { normalizeChartData, withChartData } from "./chartData.ts";
import { ChartDataDialog } from "./chartDataDialog.tsx";
import { ColorSetting, FontSizeSetting, Setting, SettingSection, SwitchSetting } from "./settings.tsx";
import { useEditsOf } from "./useElementEdits.ts";

/**
 * These two lists decide just which switches are shown; a stored option isn't cleared by its
 * switch being absent.
 */
const CAN_STACK: readonly SlideChartType[] = ["bar", "column", "line", "area"];
const HAS_LINES: readonly SlideChartType[] = ["line", "area"];
/**
 * Limits the swatches on offer, not the colours a chart may hold.
 */
const MOST_COLORS = 6;

export function ChartSection({ element }: { element: SlideChartElement }) {
  const { t } = useTranslation("kivslide");
  // The callback given to `edit` returns only the properties to change. It may be handed a chart
  // other than `element`, which is why saving the dialog compares ids.
  const edit = useEditsOf("chart");
  const [isOpen, setOpen] = useState(false);
  const { chartType, options = {}, data } = element;
  const palette = buildChartPalette(element.themeColors);
  const kind = t("property.chart.type", "图表类型");
  const title = t("property.chart.title", "标题");
  const colors = t("property.chart.colors", "配色");
  // The chart's own options are spread first, so switching one leaves the others alone; a chart
  // without options starts from none.
  const setOptions = (changes: SlideChartOptions) =>
    edit((chart) => ({ options: { ...chart.options, ...changes } }));
  const isRound = chartType === "pie" || chartType === "ring";
  // Round charts colour their labels, the others their series. A pie with eight labels gets six
  // swatches, a bar chart with two series gets two.
  const colorCount = Math.min(MOST_COLORS, (isRound ? data.labels : data.legends).length);

  // An emptied title is stored as undefined rather than as empty text. The dialog is mounted only
  // while open, so it builds its sheet anew from the current data each time. If the chart saved to
  // isn't the one whose data were shown, the edit changes nothing, as the numbers would be those
  // of another chart.
  return (
    <SettingSection title={t("insert.chart.title", "图表")}>
      <Button icon={<Table2 size={14} />} onClick={() => setOpen(true)}>
        {t("property.chart.editData", "编辑数据")}
      </Button>
      <Setting label={kind}>
        <Select<SlideChartType>
          aria-label={kind}
          className="w-36"
          value={chartType}
          onValueChange={(next) => edit((chart) => asChartType(chart, next, normalizeChartData))}
          options={CHART_TYPES.map((value) => ({ value, label: t(`insert.chart.types.${value}.label`) }))}
        />
      </Setting>
      <Setting label={title}>
        <Input
          aria-label={title}
          boxClassName="w-36"
          value={element.chartTitle ?? ""}
          onChange={({ target }) => edit(() => ({ chartTitle: target.value || undefined }))}
        />
      </Setting>
      <Setting label={colors}>
        <div className="flex flex-wrap justify-end gap-1">
          {Array.from({ length: colorCount }, (_, at) => (
            <ColorSwatch
              key={at}
              title={`${colors} ${at + 1}`}
              value={palette[at % palette.length]}
              onChange={(color) =>
                edit((chart) => {
                  // Built again from the chart being edited, since its colours may differ from the
                  // palette shown here.
                  const own = buildChartPalette(chart.themeColors);
                  // The palette repeats until it reaches the changed place, because `with` throws
                  // beyond the end of an array. With three colours and the fifth swatch changed,
                  // the length is 5: the first and second colours fill places four and five, then
                  // the fifth is replaced.
                  const filled = Array.from(
                    { length: Math.max(at + 1, own.length) },
                    (__, place) => own[place % own.length]!,
                  );
                  // Keys match colours by place. The key of the changed colour is blanked so that
                  // it no longer goes with a colour picked by hand; the other keys stay, and a
                  // chart without keys gets none.
                  return {
                    themeColors: filled.with(at, color),
                    themeColorKeys: chart.themeColorKeys?.map((key, place) => (place === at ? "" : key)),
                  };
                })
              }
            />
          ))}
        </div>
      </Setting>
      <FontSizeSetting
        points={element.fontSize ?? CHART_FONT_SIZE}
        onChange={(fontSize) => edit(() => ({ fontSize }))}
      />
      <ColorSetting
        label={t("toolbar.fontColor")}
        color={element.textColor ?? PLAIN_INK}
        onChange={(textColor) => edit(() => ({ textColor }))}
      />
      <SwitchSetting
        label={t("property.chart.values", "显示数值")}
        isOn={showsValues(element)}
        onChange={(showDataLabel) => setOptions({ showDataLabel })}
      />
      <SwitchSetting
        label={t("property.chart.legend", "显示图例")}
        isOn={showsLegend(element)}
        onChange={(showLegend) => setOptions({ showLegend })}
      />
      {CAN_STACK.includes(chartType) && (
        <SwitchSetting
          label={t("property.chart.stacked", "堆叠")}
          isOn={options.stack ?? false}
          onChange={(stack) => setOptions({ stack })}
        />
      )}
      {HAS_LINES.includes(chartType) && (
        <SwitchSetting
          label={t("property.chart.smooth", "平滑曲线")}
          isOn={options.lineSmooth ?? false}
          onChange={(lineSmooth) => setOptions({ lineSmooth })}
        />
      )}
      {isOpen && (
        <ChartDataDialog
          type={chartType}
          data={data}
          onClose={() => setOpen(false)}
          onSave={(next) => edit((chart) => (chart.id === element.id ? withChartData(chart, next) : {}))}
        />
      )}
    </SettingSection>
  );
}
