/*
 * Turns a shape node into the fields of a text box, a formula or a drawn shape, or into nothing
 * when it has neither words nor a visible area or line. A placeholder leaves out what its layout
 * or master says, so readShape first collects those sources, the nearest last, and takes each
 * property from the last one that has it. Fill and outline are settled before the text, because
 * whether the shape can be seen decides which kind of element it becomes. frameOf follows the same
 * inheritance for the position that readShape is given.
 */
import type { SlideOutline } from "#protocol/slides/model.ts";
import { pxToPt, roundTo } from "#protocol/slides/units.ts";
import { drawnOutline } from "./drawnShapes.ts";
import { type Fill, fillNode, fromTheme, readFill, readOutline, readShadow } from "./fills.ts";
import { boxFields, type Frame, readFrame } from "./frames.ts";
import { readFormula } from "./formulas.ts";
import { adjustmentsOf, namedShape, type NamedShape } from "./namedShapes.ts";
import { placeholderOf, TEXT_TYPE_OF, textStyleOf, withInherited } from "./placeholders.ts";
import { hrefOf, type Surroundings } from "./surroundings.ts";
import { readText } from "./text.ts";
import { heightOf, shapeText, textBox, type TextSettings, textSettings } from "./textBoxes.ts";
import { child, isOn, textOf, type XmlNode } from "./xml.ts";

/** An element on its way into a deck, which reads it as loosely as any other. */
export type Fields = Record<string, unknown>;

/** The frame of a shape, or that of the placeholder which it fills. */
export function frameOf(shape: XmlNode, around: Surroundings): Frame | undefined {
  // A frame directly under the node comes first; only then are the shape properties searched,
  // through master and layout too.
  const own = readFrame(child(shape, "xfrm"));
  if (own) return own;
  const frames = withInherited(shape, around).map((each) => readFrame(child(each, "spPr/xfrm")));
  return frames.findLast((each) => each !== undefined);
}

/** A text box or a shape; undefined for what nobody would see. */
export async function readShape(
  shape: XmlNode,
  frame: Frame,
  around: Surroundings,
): Promise<Fields | undefined> {
  const sources = withInherited(shape, around);
  const place = placeholderOf(shape);
  // Takes the nearest node whole and doesn't merge: an ln in the shape hides the layout's ln, even
  // for attributes that it leaves out.
  const last = (path: string) =>
    sources.map((each) => child(each, path)).findLast((each) => each !== undefined);
  const style = child(shape, "style");
  const properties = sources.map((each) => child(each, "spPr"));
  const ownFill = properties.map(fillNode).findLast((each) => each !== undefined);
  const styledFill = fromTheme(child(style, "fillRef"), "fillStyleLst", around);
  // A fill in the shape, its layout or its master comes before the one that the style names in the
  // theme.
  const fill = await readFill(ownFill ?? styledFill.node, around, styledFill.own);
  const outline = readOutline(last("spPr/ln"), child(style, "lnRef"), around);
  const shadow = readShadow(
    properties.findLast((each) => child(each, "effectLst")),
    around,
  );
  const geometry = last("spPr/custGeom") ?? last("spPr/prstGeom");
  // A shadow alone doesn't make a shape visible. An own fill that yields no color, gradient or
  // picture doesn't either.
  const isSeen =
    fill.color !== undefined ||
    fill.gradient !== undefined ||
    fill.picture !== undefined ||
    outline !== undefined;

  const body = child(shape, "txBody");
  // Looked for only in shapes that can't be seen, since a latex element takes no fill or outline
  // from here and they would be lost.
  const formula = isSeen ? undefined : readFormula(body);
  const settings = textSettings(sources.map((each) => child(each, "txBody/bodyPr")));
  const isBox = textOf(geometry, "prst") === "rect" || !geometry;
  // The styles run from the general to the particular: default text, the master's list for this
  // kind of placeholder, the shape's style, then the lists in master, layout and shape. Their
  // order must stay, as nearer ones are meant to count more.
  const text = readText(body, {
    palette: around.palette,
    fonts: around.theme.fonts,
    styles: [
      around.defaultText,
      ...(place ? [child(around.master?.xml, `txStyles/${textStyleOf(place)}`)] : []),
      styledText(child(style, "fontRef")),
      ...sources.map((each) => child(each, "txBody/lstStyle")),
    ],
    href: (link) => hrefOf(link, around),
    // text boxes make their letters smaller by themselves
    scale: isBox ? 1 : settings.scale,
  });
  if (formula) return { type: "latex", ...boxFields(frame), latex: formula, color: text.look.color };
  // Stands after the formula, which may be there without any words.
  if (!text.hasWords && !isSeen) return undefined;

  // Being a text box by meaning isn't enough: below, the geometry must be a rectangle as well, and
  // the words must fit or not hang out.
  const isTextBox =
    place !== undefined ||
    isOn(textOf(child(shape, "nvSpPr/cNvSpPr"), "txBox")) ||
    !isSeen ||
    settings.autoFit === "shrink";
  // only the words of shapes go on beyond their areas
  const hangsOut =
    isSeen &&
    !place &&
    !settings.autoFit &&
    settings.direction === "horz" &&
    heightOf(frame, text, settings) > frame.height;
  // without an area the words would have the shadow, which ours can't
  const looks = { ...(outline && { outline }), ...(shadow && isSeen && { shadow }) };
  // A text element gets only a plain color as its fill here, so a gradient or a picture sends even
  // a rectangular text box on to become a shape.
  if (isBox && isTextBox && !hangsOut && text.hasWords && !fill.gradient && !fill.picture) {
    // A placeholder without a type counts as "obj" and so becomes body text, while its type stays
    // undefined in the placeholder field. An idx of "0" is a filled string and becomes the number
    // 0.
    const { type, idx } = place?.attributes ?? {};
    return {
      type: "text",
      ...textBox(frame, text, settings, !isSeen),
      ...looks,
      ...(fill.color && { fill: fill.color.color }),
      ...(place && { textType: TEXT_TYPE_OF[type ?? "obj"], placeholder: { type, idx: idx && Number(idx) } }),
    };
  }

  const { width, height } = frame;
  const drawn = outlineOf(geometry, width, height, around);
  // The preset's name is kept only beside a formula, not beside a path. A preset that outlineOf
  // replaced by a rect keeps its own name here.
  const preset = geometry?.name === "prstGeom" && "pathFormula" in drawn && textOf(geometry, "prst");
  return {
    type: "shape",
    ...boxFields(frame),
    ...drawn,
    viewBox: [Math.max(1, width), Math.max(1, height)],
    ...(preset && { pptxShapeType: preset }),
    ...fillFields(fill),
    ...looks,
    ...(text.hasWords && { text: shapeText(text, withTip(settings, geometry, frame)) }),
  };
}

/** The area for the words of a shape that we only know by its outline: they go as far into the tip as elsewhere. */
function withTip(
  settings: TextSettings,
  geometry: XmlNode | undefined,
  { width, height }: Frame,
): TextSettings {
  if (textOf(geometry, "prst") !== "homePlate") return settings;
  // Half of the tip is added to the right margin: at 50,000 on 200 by 100 the tip is 50 px long,
  // so the margin grows by 25 px, turned into points.
  const tip = adjustmentsOf(geometry)("adj", 50_000) * Math.min(width, height);
  const { margin } = settings;
  return { ...settings, margin: { ...margin, right: roundTo(margin.right + pxToPt(tip / 2), 2) } };
}

/** What a style says of its shape's words, as a list of styles. */
const styledText = (reference: XmlNode | undefined): XmlNode | undefined => {
  // Only the color within the reference is passed on. It is wrapped like a list style, so that
  // readText can take it as one more entry; without a color there is nothing to wrap.
  if (!reference || reference.children.length === 0) return undefined;
  const node = (name: string, children: XmlNode[]): XmlNode => ({ name, attributes: {}, children, text: "" });
  return node("lstStyle", [node("defPPr", [node("defRPr", [node("solidFill", reference.children)])])]);
};

// ---- Outline and fill

function outlineOf(
  geometry: XmlNode | undefined,
  width: number,
  height: number,
  around: Surroundings,
): NamedShape {
  // The same lower limit of 1 as for the viewBox in readShape, so that path and viewBox agree: a
  // shape of 200 by 0 is drawn as 200 by 1.
  const [w, h] = [Math.max(1, width), Math.max(1, height)];
  if (geometry?.name === "custGeom") {
    const path = drawnOutline(geometry, w, h);
    // A drawing without a usable path becomes a rectangle silently; only an unknown named shape
    // warns.
    return path ? { path } : { pathFormula: "rect" };
  }
  const named = namedShape(geometry, w, h);
  if (!named) around.warn("shapes");
  return named ?? { pathFormula: "rect" };
}

function fillFields({ color, gradient, picture }: Fill): Fields {
  // Beside a gradient its first color stands as the plain fill, which needs a gradient with at
  // least one color. A picture alone leaves the fill transparent and goes into pattern.
  return {
    fill: color?.color ?? (gradient ? gradient.colors[0]!.color : "transparent"),
    ...(color?.themeKey && { fillThemeKey: color.themeKey }),
    ...(color?.transforms && { fillThemeTransforms: color.transforms }),
    ...(gradient && { gradient }),
    ...(picture && { pattern: picture }),
  };
}

/** The fields for a line that isn't an area's edge, in points. */
export const strokeFields = (outline: SlideOutline | undefined): Fields => ({
  style: outline?.style ?? "solid",
  color: outline?.color ?? "#000000",
  lineWidth: roundTo(pxToPt(outline?.width ?? 1), 2),
  ...(outline?.themeKey && { colorThemeKey: outline.themeKey }),
  ...(outline?.lineCap && { lineCap: outline.lineCap }),
  ...(outline?.lineJoin && { lineJoin: outline.lineJoin }),
});
