/*
 * Builds the notes page of a slide and the master that such pages rest on. Both send the same two
 * placeholders, a picture of the slide and a body, through placeholder and tree. The master gives
 * them their places; a notes page leaves its shape properties empty and takes the places from
 * there, so types and idx must agree in both.
 */
import { NAMESPACES, xml, type XmlElement } from "../xml.ts";

/** What the speaker reads, below a small picture of the page. */

const place = (x: number, y: number, cx: number, cy: number) =>
  xml("a:xfrm", {}, xml("a:off", { x, y }), xml("a:ext", { cx, cy }));

/**
 * The tree itself takes id 1, so the shapes given to it start at 2.
 */
const tree = (...shapes: XmlElement[]) =>
  xml(
    "p:spTree",
    {},
    xml("p:nvGrpSpPr", {}, xml("p:cNvPr", { id: 1, name: "" }), xml("p:cNvGrpSpPr"), xml("p:nvPr")),
    xml("p:grpSpPr"),
    ...shapes,
  );

function placeholder(
  id: number,
  type: "sldImg" | "body",
  properties: XmlElement,
  paragraphs?: XmlElement[],
): XmlElement {
  const locks = type === "sldImg" ? { noGrp: 1, noRot: 1, noChangeAspect: 1 } : { noGrp: 1 };
  return xml(
    "p:sp",
    {},
    xml(
      "p:nvSpPr",
      {},
      xml("p:cNvPr", { id, name: type === "body" ? "Notes" : "Slide" }),
      xml("p:cNvSpPr", {}, xml("a:spLocks", locks)),
      xml("p:nvPr", {}, xml("p:ph", { type, idx: type === "body" && 1 })),
    ),
    properties,
    paragraphs && xml("p:txBody", {}, xml("a:bodyPr"), xml("a:lstStyle"), paragraphs),
  );
}

/**
 * Measures are in EMU, on the notes page of 6,858,000 by 9,144,000 that the presentation declares:
 * 685,800 + 5,486,400 + 685,800 fills its width.
 */
export function notesMaster(): XmlElement {
  const box = (frame: XmlElement) =>
    xml("p:spPr", {}, frame, xml("a:prstGeom", { prst: "rect" }, xml("a:avLst")));
  // Four names map to light and dark theme colours, the others to themselves: bg1 to lt1, but
  // accent1 to accent1.
  const names = "bg1 tx1 bg2 tx2 accent1 accent2 accent3 accent4 accent5 accent6 hlink folHlink".split(" ");
  const places: Readonly<Record<string, string>> = { bg1: "lt1", tx1: "dk1", bg2: "lt2", tx2: "dk2" };
  return xml(
    "p:notesMaster",
    NAMESPACES,
    xml(
      "p:cSld",
      {},
      xml("p:bg", {}, xml("p:bgRef", { idx: 1001 }, xml("a:schemeClr", { val: "bg1" }))),
      tree(
        placeholder(2, "sldImg", box(place(685_800, 1_143_000, 5_486_400, 3_086_100))),
        placeholder(3, "body", box(place(685_800, 4_400_550, 5_486_400, 3_600_450)), [xml("a:p")]),
      ),
    ),
    xml("p:clrMap", Object.fromEntries(names.map((name) => [name, places[name] ?? name]))),
  );
}

/**
 * CRLF counts as one break, and an empty line stays as a paragraph without a run: "a", CRLF, CRLF,
 * "b" gives three paragraphs.
 */
export const notesSlide = (text: string): XmlElement =>
  xml(
    "p:notes",
    NAMESPACES,
    xml(
      "p:cSld",
      {},
      tree(
        placeholder(2, "sldImg", xml("p:spPr")),
        placeholder(
          3,
          "body",
          xml("p:spPr"),
          text
            .split(/\r\n?|\n/)
            .map((line) => xml("a:p", {}, line !== "" && xml("a:r", {}, xml("a:rPr"), xml("a:t", {}, line)))),
        ),
      ),
    ),
    xml("p:clrMapOvr", {}, xml("a:masterClrMapping")),
  );
