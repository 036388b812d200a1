import { wordsOfHtml } from "#protocol/slides/words.ts";
import { isRecord } from "#src/bridge/values.ts";
import i18n from "#src/services/i18n.ts";
import { labelled, listed } from "#src/services/phrases.ts";

/**
 * Fields for where things stand, how large they are, in which colours and how they move: nobody reads that in numbers.
 */
const LOOKS = new Set(
  `id type textType x y width height rotate opacity fill color outline shadow gradient style lineWidth points start end
  defaultFontName defaultFontSize defaultColor defaultFontWeight defaultTextAlign align verticalAlign lineHeight fontSize
  viewBox path pathFormula shapeType fixedRatio objectFit radius chartType themeColors textColor gridColor options
  colWidths rowHeights colspan rowspan turningMode animations`.split(/\s+/),
);

/** What would stand on each slide, a line for each thing; nothing for pages of another form. */
export function proposedSlides(pages: unknown): string[] | undefined {
  if (!Array.isArray(pages) || !pages.every(isRecord)) return undefined;
  return pages.map(({ elements, background, ...page }) => {
    if (background !== undefined && !isColor(background)) page["background"] = background;
    const lines = Array.isArray(elements) ? elements.map(describe) : [JSON.stringify(elements)];
    return [...lines, ...fieldsOf(page)].filter(Boolean).join("\n");
  });
}

export interface ProposedEdit {
  op: string;
  /** Counted from 1; nothing for a new page, or where the agent named it by its id. */
  page?: number;
  words: string;
}

/** What would change in a presentation, edit by edit; nothing for edits of another form. */
export function proposedSlideEdits(edits: unknown): ProposedEdit[] | undefined {
  if (
    !Array.isArray(edits) ||
    !edits.every((edit) => isRecord(edit) && Object.hasOwn(OPS, String(edit["op"])))
  )
    return undefined;
  return edits.map(({ op, page, fields, ...rest }: Record<string, unknown>) => {
    const number = pageNumber(page);
    const pageId = number || page === undefined ? [] : [String(page)];
    const told = isRecord(fields) ? OPS[op as keyof typeof OPS](fields) : "";
    return {
      op: String(op),
      ...(number && { page: Number(number) }),
      words: [told, ...pageId, ...fieldsOf(rest)].filter(Boolean).join("\n"),
    };
  });
}

const pageNumber = (name: unknown) => /^page-(\d+)$/.exec(String(name))?.[1];

const asPage = (fields: Record<string, unknown>) => proposedSlides([{ elements: [], ...fields }])![0]!;
/** What changes beside words shows as such: where it lies and how it looks, nobody reads in numbers. */
const orLook = (words: string) => words || i18n.t("chat:approval.slideEdit.look", "外观或位置");

const OPS = {
  add_page: asPage,
  change_page: (fields: Record<string, unknown>) => orLook(asPage(fields)),
  move_page: asPage,
  delete_page: asPage,
  add_element: describe,
  change_element: (fields: Record<string, unknown>) => orLook(describe(fields)),
  delete_element: describe,
};

/** Whether a text's words say all of it: where a link leads, they don't. */
const isPlainHtml = (content: unknown): content is string =>
  typeof content === "string" && !/<a\b/i.test(content);

function describe(element: unknown): string {
  if (!isRecord(element)) return JSON.stringify(element);
  const rest = { ...element };
  const lines = Object.entries(WORDS).flatMap(([name, wordsOf]) => {
    const words = wordsOf(element[name]);
    // what becomes empty is told by its field
    if (!words) return [];
    delete rest[name];
    return [words];
  });
  return [...lines, ...fieldsOf(rest)].filter(Boolean).join("\n");
}

/** The fields that say all that they hold in words, if they have the usual form. */
const WORDS: Readonly<Record<string, (value: unknown) => string | undefined>> = {
  content: (html) => (isPlainHtml(html) ? wordsOfHtml(html) : undefined),
  text(inner) {
    const html = isRecord(inner) && areLooks(inner, "content") ? inner["content"] : inner;
    return isPlainHtml(html) ? wordsOfHtml(html) : undefined;
  },
  data: (data) => numbersOf(data) ?? cellsOf(data),
};

/** All but looks, a line for each. */
const fieldsOf = (fields: Readonly<Record<string, unknown>>): string[] =>
  Object.entries(fields)
    .filter(([name]) => !LOOKS.has(name))
    .map(([name, value]) => {
      const number = pageNumber(value);
      const slide = number && i18n.t("chat:approval.field.slide", { number });
      return labelled(
        nameOf(name),
        slide ?? (typeof value === "string" ? value || "—" : JSON.stringify(value)),
      );
    });

const nameOf = (field: string): string =>
  ({
    notes: i18n.t("chat:approval.slideField.notes", "备注"),
    element: i18n.t("chat:approval.slideField.element", "元素"),
    after: i18n.t("chat:approval.slideField.after", "前一页"),
    src: i18n.t("chat:approval.slideField.src", "来源"),
    altText: i18n.t("chat:approval.slideField.altText", "替代文本"),
  })[field] ?? field;

const areLooks = (fields: Readonly<Record<string, unknown>>, but: string) =>
  Object.keys(fields).every((name) => name === but || LOOKS.has(name));

/** A table's cells, a line for each row; nothing for data of another form. */
function cellsOf(data: unknown): string | undefined {
  if (!Array.isArray(data) || !data.every(Array.isArray)) return undefined;
  const rows = data.map((row: unknown[]) =>
    row.map((cell) => (isRecord(cell) && areLooks(cell, "text") ? (cell["text"] ?? "") : cell)),
  );
  const isText = (cell: unknown) => typeof cell === "string" || typeof cell === "number";
  return rows.every((row) => row.every(isText)) ? rows.map((row) => row.join(" | ")).join("\n") : undefined;
}

/** A chart's numbers as "September: Tea pot 500, Mugs 64", a line for each row; nothing for data of another form. */
function numbersOf(data: unknown): string | undefined {
  if (!isRecord(data)) return undefined;
  const { labels, legends, series, ...others } = data;
  if (!Array.isArray(labels) || !Array.isArray(legends) || !Array.isArray(series)) return undefined;
  if (Object.keys(others).length > 0 || !series.every(Array.isArray)) return undefined;
  return series
    .map((row, at) => {
      const words = row.map((number, place) =>
        [labels[place], number].filter((part) => part !== undefined).join(" "),
      );
      return legends[at] ? labelled(String(legends[at]), listed(words)) : listed(words);
    })
    .join("\n");
}

const isColor = (background: unknown) =>
  isRecord(background) && ["color", "solid", "gradient"].includes(String(background["type"]));
