import type { SlideTextType } from "#protocol/slides/model.ts";
import type { Part } from "./parts.ts";
import type { Surroundings } from "./surroundings.ts";
import { child, textOf, type XmlNode, within } from "./xml.ts";

/** A place that a layout keeps for something; undefined for a shape of its own. */
export const placeholderOf = (shape: XmlNode): XmlNode | undefined =>
  shape.children.flatMap((each) => child(each, "nvPr/ph") ?? [])[0];

const typeOf = (place: XmlNode | undefined) => (textOf(place, "type") ?? "obj").replace("ctrTitle", "title");
/** The kind of placeholder whose look another kind takes where a master has none of its own for it. */
const LIKE: Readonly<Record<string, string>> = {
  subTitle: "body",
  obj: "body",
  tbl: "body",
  chart: "body",
  pic: "body",
};

/** The same place in master and layout, and the shape itself: what comes later counts more. */
export function withInherited(shape: XmlNode, { layout, master, part }: Surroundings): XmlNode[] {
  const place = placeholderOf(shape);
  if (!place || part === master) return [shape];
  const inLayout = part === layout ? undefined : findByPlace(layout, place);
  const type = typeOf(inLayout ? placeholderOf(inLayout) : place);
  const inMaster = findByType(master, type) ?? findByType(master, LIKE[type]);
  return [inMaster, inLayout, shape].filter((each) => each !== undefined);
}

const placesOf = (part: Part | undefined) =>
  within(child(part?.xml, "cSld/spTree"), "sp").flatMap((shape) => {
    const place = placeholderOf(shape);
    return place ? [{ shape, place }] : [];
  });

function findByPlace(part: Part | undefined, place: XmlNode): XmlNode | undefined {
  const index = textOf(place, "idx");
  const places = placesOf(part);
  const sameIndex =
    index === undefined ? undefined : places.find((each) => textOf(each.place, "idx") === index);
  return (sameIndex ?? places.find((each) => typeOf(each.place) === typeOf(place)))?.shape;
}

const findByType = (part: Part | undefined, type: string | undefined): XmlNode | undefined =>
  type === undefined ? undefined : placesOf(part).find(({ place }) => typeOf(place) === type)?.shape;

/** In which list of the master's text styles a placeholder's style stands. */
export function textStyleOf(place: XmlNode | undefined): "titleStyle" | "bodyStyle" | "otherStyle" {
  const type = place && typeOf(place);
  if (type === "title") return "titleStyle";
  return !type || ["dt", "ftr", "sldNum", "hdr"].includes(type) ? "otherStyle" : "bodyStyle";
}

export const TEXT_TYPE_OF: Readonly<Record<string, SlideTextType>> = {
  title: "title",
  ctrTitle: "title",
  subTitle: "subtitle",
  body: "body",
  obj: "body",
  dt: "date",
  ftr: "footer",
  sldNum: "pageNumber",
};
