/*
 * Turns the shape tree of one page, layout or master into a flat list of deck elements, the lowest
 * first. Groups are walked by recursion, which hands down how to place frames on the page and the
 * outermost group, while single shapes go to the reader for their kind and may give several
 * elements or none. The walk notes in around.shapes which elements came from which shape of the
 * file, and readTree uses these notes afterwards to join lines to their ends. What cannot be kept
 * in full becomes a picture, a text or nothing, with a warning.
 */
import { SLIDE_LIMITS } from "#protocol/api/slide.ts";
import { escapeHtml } from "#protocol/docs/escape.ts";
import { createElementId } from "#protocol/slides/ids.ts";
import { LAYER_NAMES } from "#protocol/slides/layerNames.ts";
import { readChart } from "./charts.ts";
import { isLine, numberInFile, readConnector } from "./connectors.ts";
import { fillNode } from "./fills.ts";
import { type Frame, type Placing, placeWithin, readFrame } from "./frames.ts";
import { openTag } from "./html.ts";
import { readPicture } from "./pictures.ts";
import { placeholderOf } from "./placeholders.ts";
import { type Fields, frameOf, readShape } from "./shapes.ts";
import { textBox, textSettings } from "./textBoxes.ts";
import { hrefOf, linkOf, type Surroundings } from "./surroundings.ts";
import { readTable } from "./tables.ts";
import { readText } from "./text.ts";
import { child, chosenForms, isOn, textOf, within, type XmlNode } from "./xml.ts";

/**
 * What the recursion hands down: place turns a frame as a shape states it into one on the page.
 */
interface Within {
  place: Placing;
  /** The outermost group: a deck knows no groups within groups. */
  group?: { groupId: string; groupName?: string };
}

const ON_PAGE: Within = { place: (frame) => frame };

/** All shapes of a page in their order, the lowest first. */
export async function readTree(around: Surroundings): Promise<Fields[]> {
  const elements = await readShapes(child(around.part.xml, "cSld/spTree"), around, ON_PAGE);
  // A shape that gave several elements is represented by its first. One that gave none has an
  // empty list, so the line loses that end.
  const known = (number: unknown) => around.shapes.get(String(number))?.[0];
  // Ends are looked up only after the whole walk, since a line may come before the shapes it
  // joins. The numbers from the file are taken out here, so only ids of elements go on.
  return elements.map(({ fromShape, toShape, ...element }) => {
    const [fromId, toId] = [known(fromShape), known(toShape)];
    return { ...element, ...(fromId && { fromId }), ...(toId && { toId }) };
  });
}

async function readShapes(
  tree: XmlNode | undefined,
  around: Surroundings,
  inside: Within,
): Promise<Fields[]> {
  const elements: Fields[] = [];
  for (const shape of tree?.children.flatMap(chosenForms) ?? []) {
    // the places of a layout only say where the page's own texts go
    const isPlace = around.part === around.layout || around.part === around.master;
    if (isPlace && placeholderOf(shape)) continue;
    const found =
      shape.name === "grpSp" ? await readGroup(shape, around, inside) : await readOne(shape, around, inside);
    // A group is noted as well, with the ids of all elements in it. This must follow the reading,
    // because the ids are made there.
    const number = numberInFile(shape);
    if (number)
      around.shapes.set(
        number,
        found.map(({ id }) => String(id)),
      );
    elements.push(...found);
  }
  return elements;
}

function readGroup(shape: XmlNode, around: Surroundings, { place, group }: Within): Promise<Fields[]> {
  const fill = fillNode(child(shape, "grpSpPr"));
  // A group that says grpFill passes on the fill of the group around it; any other passes on its
  // own, even if it has none.
  const groupFill = fill?.name === "grpFill" ? around.groupFill : fill;
  // An outer group wins over a new one, so a shape three groups deep still carries the id of the
  // outermost.
  const inner = { place: placeWithin(shape, place), group: group ?? newGroup(shape) };
  // The copy keeps groupFill within this group, while the shapes map in it stays the same object,
  // so notes from inside reach readTree.
  return readShapes(shape, { ...around, groupFill }, inner);
}

const newGroup = (shape: XmlNode) => {
  const { name } = nameOf(shape);
  return { groupId: createElementId(), ...(name && { groupName: name }) };
};

async function readOne(shape: XmlNode, around: Surroundings, { place, group }: Within): Promise<Fields[]> {
  const own = frameOf(shape, around);
  // Without a frame there is nowhere to put the shape, so it is left out.
  if (!own) return [];
  // The frame is placed first, so the readers get page coordinates whatever groups lie around the
  // shape.
  const found = await elementsOf(shape, place(own), around);
  // The cNvPr element lies in a wrapper named after the kind of shape, such as nvSpPr or nvPicPr,
  // so it is looked for in each child.
  const about = shape.children.flatMap((each) => child(each, "cNvPr") ?? [])[0];
  const link = linkOf(child(about, "hlinkClick"), around);
  // a line of several pieces stays together
  const together = group ?? (found.length > 1 ? newGroup(shape) : undefined);
  // The order decides who wins: what a reader set replaces the name, link and group given here,
  // and the id comes last, so each piece has a new one of its own.
  return found.map((element) => ({
    ...nameOf(shape),
    ...(isOn(textOf(about, "hidden")) && { visible: false }),
    ...(link && { link }),
    ...together,
    ...element,
    id: createElementId(),
  }));
}

const GIVEN_NAMES = Object.values(LAYER_NAMES);

/** Names that programs give by themselves, such as "TextBox 3", say less than what is in the shape. */
function nameOf(shape: XmlNode): { name?: string } {
  const about = shape.children.flatMap((each) => child(each, "cNvPr") ?? [])[0];
  const name = textOf(about, "name")?.trim();
  // "Picture 12" ends in a space and digits and is dropped; "Q3" has no space before its digit and
  // stays.
  return name && !/\s\d+$/.test(name) && !GIVEN_NAMES.includes(name) ? { name } : {};
}

async function elementsOf(shape: XmlNode, frame: Frame, around: Surroundings): Promise<Fields[]> {
  // Asked before the element's name, because a line need not be a connector element: whatever
  // isLine accepts never gets to readShape.
  if (isLine(shape, frame)) return readConnector(shape, frame, around);
  const one =
    shape.name === "pic"
      ? readPicture(shape, frame, around)
      : shape.name === "sp"
        ? readShape(shape, frame, around)
        : undefined;
  // A reader may give one element, a list or nothing; flat makes a list of each.
  if (one) return [(await one) ?? []].flat();
  return shape.name === "graphicFrame" ? readGraphic(shape, frame, around) : [];
}

// ---- What stands in frames

async function readGraphic(shape: XmlNode, frame: Frame, around: Surroundings): Promise<Fields[]> {
  const [content] = child(shape, "graphic/graphicData")?.children.flatMap(chosenForms) ?? [];
  switch (content?.name) {
    case "tbl":
      return [asText(await readTable(content, frame, around), around)];
    case "chart": {
      const part = await around.parts.read(targetOf(content, "r:id", around));
      const chart = part && readChart(part, frame, around);
      // Warns both when the chart's part cannot be found and when readChart makes nothing of it.
      if (!chart) around.warn("charts");
      return chart ? [chart] : [];
    }
    case "relIds":
      return readDiagram(content, frame, around);
    default: {
      // what only its own program can open has a picture of it
      around.warn("objects");
      const picture = within(shape, "pic")[0];
      const shown =
        picture && (await readPicture(picture, readFrame(child(picture, "spPr/xfrm")) ?? frame, around));
      return shown ? [shown] : [];
    }
  }
}

/**
 * Ids of relationships hold only within the part that states them, so they are looked up in the
 * current one. A missing attribute or relationship gives an empty path.
 */
const targetOf = (node: XmlNode, name: string, { part }: Surroundings): string =>
  part.relationships.get(textOf(node, name) ?? "")?.target ?? "";

/** Programs keep beside a diagram how it was drawn last; else its words are left. */
async function readDiagram(content: XmlNode, frame: Frame, around: Surroundings): Promise<Fields[]> {
  const data = await around.parts.read(targetOf(content, "r:dm", around));
  // The diagram's data names the relationship of the page that leads to its drawing. Where that
  // name leads nowhere, the first relationship of the drawing type is taken.
  const named = textOf(within(data?.xml, "dataModelExt")[0], "relId");
  const relationships = [...around.part.relationships];
  const drawn =
    relationships.find(([id]) => id === named) ??
    relationships.find(([, { type }]) => type === "diagramDrawing");
  const drawing = drawn && (await around.parts.read(drawn[1].target));
  const group = { groupId: createElementId() };
  if (drawing) {
    // Shapes in the drawing are measured from the diagram's corner, so they are moved but not
    // scaled: x 10 in a diagram at x 200 becomes 210.
    const place: Placing = (inner) => ({ ...inner, x: inner.x + frame.x, y: inner.y + frame.y });
    // The drawing becomes the current part, so that its relationships are used for its shapes. It
    // numbers shapes by itself, and a map of its own keeps these from replacing the page's
    // entries.
    const inDrawing = { ...around, part: drawing, shapes: new Map<string, string[]>() };
    return readShapes(child(drawing.xml, "spTree"), inDrawing, { place, group });
  }
  const paragraphs = within(data?.xml, "t").flatMap((each) =>
    each.children.filter(({ name }) => name === "p"),
  );
  // Paragraphs from all texts of the diagram are put into one made-up body, since readText expects
  // the form that a shape's text has.
  const body: XmlNode = { name: "txBody", attributes: {}, children: paragraphs, text: "" };
  const { palette, defaultText, theme } = around;
  const text = readText(body, {
    palette,
    fonts: theme.fonts,
    styles: [defaultText],
    href: (link) => hrefOf(link, around),
  });
  around.warn("objects");
  return text.hasWords ? [{ type: "text", ...textBox(frame, text, textSettings([]), true) }] : [];
}

/** A table with more cells than people can edit one by one becomes a text. */
function asText(table: Fields, { warn }: Surroundings): Fields {
  const rows = table["data"] as Fields[][];
  // Counts every entry of the rows, also those that lie under a merged cell.
  if (rows.reduce((sum, cells) => sum + cells.length, 0) <= SLIDE_LIMITS.cellsOfTable) return table;
  warn("tables");
  const cell = ({ text, richText, colspan, rowspan, style }: Fields) => {
    // A span of 0 marks a cell covered by a merged one. HTML must leave it out: spans of 2 and 0
    // in a row give a single td two columns wide.
    if (colspan === 0 || rowspan === 0) return "";
    const { bgColor, color, fontSize } = style as Record<string, string>;
    const looks = [bgColor && `background-color: ${bgColor}`, `color: ${color}`, `font-size: ${fontSize}pt`];
    const spans = { colspan: String(colspan ?? 1), rowspan: String(rowspan ?? 1) };
    // Rich text is HTML already and goes in as it stands; plain text has to be escaped.
    const content = (richText as string | undefined) ?? escapeHtml(String(text));
    return `${openTag("td", { ...spans, style: looks.filter(Boolean).join("; ") })}${content}</td>`;
  };
  const html = rows.map((cells) => `<tr>${cells.map(cell).join("")}</tr>`).join("");
  const { x, y, width, height, rotate } = table;
  const content = `<table><tbody>${html}</tbody></table>`;
  // Name, group and id are missing here because readOne adds them to whatever comes back.
  return { type: "text", x, y, width, height, rotate, content, autoFit: "shrink" };
}
