import { wordsOfHtml } from "#protocol/slides/words.ts";
import { isRecord } from "#src/bridge/values.ts";
import { labelled, listed } from "#src/services/phrases.ts";

/** Fields for where things stand, how large they are and in which colours: nobody reads that in numbers. */
const LOOKS = new Set(
  `id type textType x y width height rotate opacity fill color outline shadow gradient style lineWidth points
  defaultFontName defaultFontSize defaultColor defaultFontWeight defaultTextAlign verticalAlign lineHeight
  viewBox path fixedRatio chartType themeColors textColor gridColor options`.split(/\s+/),
);

/** What would stand on each slide, a line for each thing; nothing for pages of another form. */
export function proposedSlides(pages: unknown): string[] | undefined {
  if (!Array.isArray(pages) || !pages.every(isRecord)) return undefined;
  return pages.map(({ elements, background, ...page }) => {
    if (background !== undefined && !isColor(background)) page["background"] = background;
    const lines = Array.isArray(elements) ? elements.map(describe) : [JSON.stringify(elements)];
    return [...lines, ...(Object.keys(page).length > 0 ? [JSON.stringify(page)] : [])].join("\n");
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
    const number = /^page-(\d+)$/.exec(String(page))?.[1];
    const pageId = number || page === undefined ? [] : [String(page)];
    const others = Object.keys(rest).length > 0 ? [JSON.stringify(rest)] : [];
    const told = isRecord(fields) ? OPS[op as keyof typeof OPS](fields) : [];
    return {
      op: String(op),
      ...(number && { page: Number(number) }),
      words: [...told, ...pageId, ...others].join("\n"),
    };
  });
}

const asPage = (fields: Record<string, unknown>) => proposedSlides([{ elements: [], ...fields }])!;
const asElement = (fields: Record<string, unknown>) => [describe(fields)];
const asFields = (fields: Record<string, unknown>) => {
  const { content, ...others } = fields;
  const isPlain = isPlainHtml(content);
  const told = isPlain ? others : fields;
  return [
    ...(isPlain ? [wordsOfHtml(content)] : []),
    ...(Object.keys(told).length > 0 ? [JSON.stringify(told)] : []),
  ];
};

const OPS = {
  add_page: asPage,
  change_page: asFields,
  move_page: asFields,
  delete_page: asFields,
  add_element: asElement,
  change_element: asFields,
  delete_element: asFields,
};

/** Whether a text's words say all of it: where a link leads, they don't. */
const isPlainHtml = (content: unknown): content is string =>
  typeof content === "string" && !/<a\b/i.test(content);

function describe(element: unknown): string {
  if (!isRecord(element)) return JSON.stringify(element);
  const { content } = element;
  if (element["type"] === "text" && isPlainHtml(content)) return wordsOfHtml(content);
  const { data, ...others } = element;
  const numbers = element["type"] === "chart" ? numbersOf(data) : undefined;
  const told = Object.entries(numbers ? others : element).filter(([name]) => !LOOKS.has(name));
  const rest = told.length > 0 ? JSON.stringify(Object.fromEntries(told)) : "";
  return numbers ? [numbers, rest].filter(Boolean).join("\n") : `${String(element["type"])} ${rest}`.trim();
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
