import type { SlideTableCell } from "#protocol/slides/model.ts";
import { list, type Loose, record } from "#protocol/slides/records/loose.ts";

/** Numbers and cells as models know them from other libraries, in the form that decks have. */

const CHART_TYPES: Readonly<Record<string, string>> = {
  doughnut: "ring",
  donut: "ring",
  horizontalbar: "column",
  "horizontal-bar": "column",
};

/** "labels" beside "datasets" or "series" of objects, or a list of names with their values. */
export function chartInOwnWords(fields: Loose): Loose {
  const type = String(fields["chartType"] ?? "").toLowerCase();
  const source = fields["data"] ?? fields;
  const { labels, categories, datasets, series } = record(source) ?? {};
  const given: readonly unknown[] = Array.isArray(source) ? [{ data: source }] : list(datasets ?? series);
  const sets = given.map(record).filter((set) => set !== undefined);
  const named = { ...fields, ...(Object.hasOwn(CHART_TYPES, type) && { chartType: CHART_TYPES[type] }) };
  if (sets.length === 0) {
    if (!categories || labels) return named;
    return { ...named, data: { ...record(source), labels: categories } };
  }
  const valuesOf = (set: Loose) => list(set["data"] ?? set["values"]);
  const names = valuesOf(sets[0]!).flatMap(
    (value) => record(value)?.["name"] ?? record(value)?.["label"] ?? [],
  );
  const legends = sets.map((set) => set["label"] ?? set["name"] ?? "").filter(Boolean);
  return {
    ...named,
    data: {
      labels: labels ?? categories ?? names,
      ...(legends.length === sets.length && { legends }),
      series: sets.map((set) => valuesOf(set).map((value) => record(value)?.["value"] ?? value)),
    },
  };
}

/** The names of the columns may stand by themselves. */
export function cellsOf({ data, headers, rows }: Loose): unknown[][] {
  const cells = list(data ?? rows).map((row) => [...list(row)]);
  return Array.isArray(headers) ? [headers, ...cells] : cells;
}

/**
 * Rows for a table that is there. Agents often say no more than their words: cells look as those did that stood there, and
 * new ones like their neighbours.
 */
export function withFormerCells(
  rows: readonly (readonly unknown[])[],
  before: readonly (readonly SlideTableCell[])[],
): unknown[][] {
  const wordsOf = (cell: unknown) => String(record(cell)?.["text"] ?? (record(cell) ? "" : cell) ?? "");
  const left = new Set(before.keys());
  const sameWords = (row: readonly unknown[]) =>
    [...left].find((at) => before[at]!.every(({ text: words }, column) => words === wordsOf(row[column])));
  const isSameSize =
    rows.length === before.length && rows.every((row, at) => row.length === before[at]!.length);
  const known = rows.map((row) => {
    const found = isSameSize ? undefined : sameWords(row);
    if (found !== undefined) left.delete(found);
    return found;
  });
  return rows.map((row, at) => {
    const own = isSameSize ? at : known[at];
    const like = before[own ?? Math.min(at, before.length - 1)] ?? [];
    return row.map((cell, column) => {
      const given = record(cell) ?? { text: wordsOf(cell) };
      const former = like[column] ?? like.at(-1);
      const style = given["style"] ?? former?.style;
      const looks = { ...(style !== undefined && { style }), ...given };
      if (own === undefined || !like[column]) return looks;
      const { id, text: words, richText, colspan, rowspan } = like[column];
      const isSaid = "richText" in given || words !== wordsOf(cell);
      return {
        id,
        ...(isSameSize && { colspan, rowspan }),
        ...(!isSaid && { richText }),
        ...looks,
      };
    });
  });
}
