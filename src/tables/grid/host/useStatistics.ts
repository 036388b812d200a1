/*
 * Has the server count what stands below the columns and words the result for the grid. Columns,
 * query and the view's rules are serialized into one key, and an effect reads again when this key
 * or the table's version changes. The answer is kept with the key it was asked for, and rendering
 * uses it only while the two still match. Sums of an earlier query thus don't appear under a new
 * one.
 */
import { useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { ViewStatistics } from "#protocol/api/table.ts";
import type { TableField, TableView } from "#protocol/tables/model.ts";
import { STATISTIC_FUNCTIONS, type StatisticFunction } from "#protocol/tables/statistics.ts";
import { createLogger } from "#src/services/log.ts";
import { useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { formatStatisticValue, isSilence, readStatistics } from "#src/tables/data/statistics.ts";
import { queryOf } from "#src/tables/data/views.ts";
import type { ColumnStatistics } from "../engine/types.ts";

/** How long after a change by others the sums are read again. */
const READ_AGAIN_MS = 2_000;
/** How long to wait for the next try when the server is silent. */
const RETRY_MS = 5_000;
const log = createLogger("GridStatistics");

/** What stands below the columns: counted by the server over all records of the view, not only those that were read. */
export function useStatistics(
  fields: readonly TableField[],
  view: TableView | undefined,
  language: string,
): ColumnStatistics {
  const surface = useTableSurface();
  const version = useTable((state) => state.version);
  const nameOf = useStatisticNames();
  const [answer, setAnswer] = useState<{ key: string; statistics: ViewStatistics } | null>(null);
  const columns = fields.flatMap(({ id }) => {
    const func = statisticOf(view, id);
    return func ? [{ field_id: id, func }] : [];
  });
  const byGroup = (view?.groups.length ?? 0) > 0;
  const body = { columns, query: queryOf(surface), ...(byGroup && { by_group: true }) };
  // others may change what the view itself asks for
  const rules = view && [view.filters, view.filter_logic, view.groups];
  // A string, because columns and body are new objects in each render and would start the effect
  // every time. The rules only make the key differ; they aren't sent. An empty key means that
  // there is nothing to count.
  const key = columns.length > 0 && view ? JSON.stringify([view.id, body, rules]) : "";
  // Which key was read last and when. It has to outlive the effect, which starts anew with each
  // version, and changing it must not render again.
  const asked = useRef({ key: "", at: 0 });

  useEffect(() => {
    if (!key) return undefined;
    const [viewId, request] = JSON.parse(key) as [string, typeof body];
    let isOver = false;
    let timer: ReturnType<typeof setTimeout> | undefined;
    // The same key asked 500 ms ago waits another 1,500 ms; a new key, or one asked more than 2
    // seconds ago, is read without delay.
    const readIn = (wait: number) => {
      timer = setTimeout(read, Math.max(0, wait));
    };
    const read = () => {
      // Noted when the request starts, so a slow or failed one counts towards the spacing, too.
      asked.current = { key, at: performance.now() };
      // An answer that comes after the effect has ended is still stored. Its key decides whether
      // it shows, so slow answers aren't lost while the version keeps changing.
      readStatistics(surface, viewId, request).then(
        (statistics) => setAnswer({ key, statistics }),
        (error: unknown) => {
          log.warn("the columns aren't counted:", error);
          // Other errors wait for the next change of key or version. Without isOver, a request
          // that fails after the cleanup would set a timer that nobody clears.
          if (isSilence(error) && !isOver) readIn(RETRY_MS);
        },
      );
    };
    // changes that follow each other quickly don't put it off
    readIn(asked.current.key === key ? asked.current.at + READ_AGAIN_MS - performance.now() : 0);
    return () => {
      isOver = true;
      clearTimeout(timer);
    };
  }, [surface, key, version]);

  // While the same key is read again the former sums stay in sight; with a new key nothing shows
  // until its answer is there.
  if (!key || answer?.key !== key) return NOTHING;
  const labelled = (values: ViewStatistics["values"], hasName: boolean) =>
    Object.fromEntries(
      columns.flatMap(({ field_id, func }): [string, string][] => {
        // Always found, as columns are made from these fields in the same render.
        const field = fields.find(({ id }) => id === field_id)!;
        const text = formatStatisticValue(func, values[field_id], field, language);
        // A column without a text is left out altogether, rather than shown with a bare name.
        if (!text) return [];
        return [[field_id, hasName ? `${nameOf(func)} ${text}` : text]];
      }),
    );
  // Sums of groups keep the server's paths as keys and go without the function's name, which
  // stands only in the total.
  const groups = Object.fromEntries(
    Object.entries(answer.statistics.groups ?? {}).map(([path, values]) => [path, labelled(values, false)]),
  );
  return { total: labelled(answer.statistics.values, true), groups };
}

/**
 * One shared object, so its identity stays the same from render to render.
 */
const NOTHING: ColumnStatistics = { total: {} };

export function statisticOf(view: TableView | undefined, fieldId: string): StatisticFunction | undefined {
  const name = view?.column_meta[fieldId]?.statistic;
  // A name that isn't among the known functions gives undefined, and its column isn't asked for.
  return STATISTIC_FUNCTIONS.find((known) => known === name);
}

export function useStatisticNames(): (func: StatisticFunction) => string {
  const { t } = useTranslation("table");
  // The Record type demands a name for each function, so one added to StatisticFunction doesn't
  // compile until it is named here.
  const names: Record<StatisticFunction, string> = {
    Sum: t("statistics.sum", "求和"),
    Average: t("statistics.average", "平均值"),
    Min: t("statistics.min", "最小值"),
    Max: t("statistics.max", "最大值"),
    Count: t("statistics.count", "总数"),
    Filled: t("statistics.filled", "已填写"),
    Empty: t("statistics.empty", "未填写"),
    Unique: t("statistics.unique", "不重复"),
    PercentFilled: t("statistics.percentFilled", "填写率"),
    PercentEmpty: t("statistics.percentEmpty", "未填写率"),
    PercentUnique: t("statistics.percentUnique", "不重复率"),
    EarliestDate: t("statistics.earliest", "最早"),
    LatestDate: t("statistics.latest", "最晚"),
    DateRangeOfDays: t("statistics.rangeOfDays", "相差天数"),
    DateRangeOfMonths: t("statistics.rangeOfMonths", "相差月数"),
    Checked: t("statistics.checked", "已勾选"),
    Unchecked: t("statistics.unchecked", "未勾选"),
    PercentChecked: t("statistics.percentChecked", "勾选率"),
    PercentUnchecked: t("statistics.percentUnchecked", "未勾选率"),
  };
  return (func) => names[func];
}
