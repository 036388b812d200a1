import { list, type Loose, number, record, text } from "#protocol/slides/records/loose.ts";
import { formulaNamedLike } from "#protocol/slides/shapes/names.ts";
import { pxToPt } from "#protocol/slides/units.ts";

/** Shapes, lines and colours as models know them from web pages, in the form that decks have. */

const TEXTS = ["textbox", "heading", "title", "subtitle", "paragraph", "list", "bullets"];

/** "circle" is a shape, and "heading" a text. */
export function withOwnKind(fields: Loose): Loose {
  const { type } = fields;
  if (typeof type !== "string") return fields;
  if (TEXTS.includes(type.toLowerCase()))
    return { ...fields, type: "text", ...(/^(?:heading|title)$/i.test(type) && { textType: "title" }) };
  const pathFormula = type === "line" ? undefined : formulaNamedLike(type);
  return pathFormula ? { pathFormula, ...fields, type: "shape" } : fields;
}

const [USUAL_SIZE, TITLE_SIZE, LEAST_SIZE] = [20, 36, 12];
const LINE_HEIGHT = 1.2;
/** The room above and below the words in a box, together. */
const MARGINS = 7.2;

/** Words that say no size can be read from the last row, as far as a line of them has room in their box. */
export function withUsualSize(fields: Loose): Loose {
  if (fields["defaultFontSize"]) return fields;
  const usual = fields["textType"] === "title" ? TITLE_SIZE : USUAL_SIZE;
  const room = (pxToPt(number(fields["height"]) ?? Infinity) - MARGINS) / LINE_HEIGHT;
  return { ...fields, defaultFontSize: Math.min(usual, Math.max(LEAST_SIZE, Math.floor(room))) };
}

/** Words in a shape stand in its middle, as in one that people make. A list begins at the left. */
export function withWordsInMiddle(fields: Loose): Loose {
  const { text: said } = fields;
  const words = typeof said === "string" ? { content: said } : record(said);
  const isList = /<(?:ul|ol|table)\b/i.test(text(words?.["content"]) ?? "");
  return words ? { ...fields, text: { ...(!isList && IN_MIDDLE), ...words } } : fields;
}
const IN_MIDDLE = { align: "center", verticalAlign: "middle" };

export function shapeInOwnWords(fields: Loose): Loose {
  const { content, fill, gradient, pathFormula, path, shape, shapeType } = fields;
  const named = text(shape) ?? text(shapeType);
  const formula = !pathFormula && !path && named ? formulaNamedLike(named) : undefined;
  const shades = gradientIn(gradient ?? fill);
  return {
    ...(typeof content === "string" && { text: content }),
    ...fields,
    ...(formula && { pathFormula: formula }),
    ...(shades && { gradient: shades, fill: shades.colors[0]!.color }),
  };
}

/**
 * Puts a line from a model into a deck's own words. A line that only says how far it reaches may go in any direction.
 */
export function lineInOwnWords(fields: Loose): Loose {
  const { start, end, width, height, x1, y1, x2, y2 } = fields;
  if (start || end) return fields;
  const [from, to] = [
    [x1, y1],
    [x2, y2],
  ].map((point) => point.map(number));
  if (![...from!, ...to!].includes(undefined)) return { ...fields, x: 0, y: 0, start: from, end: to };
  return { ...fields, start: [0, 0], end: [number(width) ?? 200, number(height) ?? 0] };
}

/** A colour, shades as in CSS, or a record of which a part is missing. */
export function backgroundInOwnWords(background: unknown): unknown {
  const shades = gradientIn(background) ?? gradientIn(record(background)?.["gradient"]);
  if (shades) return { type: "gradient", gradient: shades };
  if (typeof background === "string") return { type: "color", value: background };
  const { type, image, src, url } = record(background) ?? {};
  const picture = src ?? url ?? image;
  return type === "image" && typeof picture === "string" ? { type, image: { src: picture } } : background;
}

const COLORS = /#[\da-f]{3,8}\b|rgba?\([^)]*\)/gi;

function gradientIn(value: unknown) {
  if (typeof value === "string") {
    const colors = /gradient\(/i.test(value) ? (value.match(COLORS) ?? []) : [];
    if (colors.length < 2) return undefined;
    const degrees = /to right/i.test(value) ? 90 : Number(/(-?\d+)deg/.exec(value)?.[1] ?? 180);
    const type = /radial/i.test(value) ? "radial" : "linear";
    // CSS begins to count at the top, decks at the left
    return { type, rotate: degrees - 90, colors: colors.map((color) => ({ color })) };
  }
  const gradient = record(value);
  const colors = list(gradient?.["colors"]).map((each) =>
    typeof each === "string" ? { color: each } : each,
  );
  return colors.length > 1 ? { ...gradient, colors: colors as { color: string }[] } : undefined;
}
