import { unescapeXml } from "#protocol/unescapeXml.ts";

/**
 * The parts of an office file as trees. Names have the prefixes that all our parts use: "a" for drawings, "p" for
 * presentations, "c" for charts, "r" for relationships.
 */
export interface XmlElement {
  name: string;
  attributes: Record<string, string>;
  children: (XmlElement | string)[];
}

export const NAMESPACES = {
  "xmlns:a": "http://schemas.openxmlformats.org/drawingml/2006/main",
  "xmlns:r": "http://schemas.openxmlformats.org/officeDocument/2006/relationships",
  "xmlns:p": "http://schemas.openxmlformats.org/presentationml/2006/main",
};

type Value = string | number | undefined | false;
type Child = XmlElement | string | undefined | false | readonly (XmlElement | undefined | false)[];

/** An element of XML. Attributes and children that are nothing stay away. */
export function xml(name: string, attributes: Record<string, Value> = {}, ...children: Child[]): XmlElement {
  const given = Object.entries(attributes).filter(([, value]) => value !== undefined && value !== false);
  return {
    name,
    attributes: Object.fromEntries(given.map(([key, value]) => [key, String(value)])),
    children: children.flat().filter((child): child is XmlElement | string => Boolean(child)),
  };
}

const SIGNS: Readonly<Record<string, string>> = {
  "&": "&amp;",
  "<": "&lt;",
  ">": "&gt;",
  '"': "&quot;",
  "\n": "&#10;",
  "\r": "&#13;",
  "\t": "&#9;",
};
/** Characters that no file may hold, not even in other words: office programs refuse all of it. */
// oxlint-disable-next-line no-control-regex -- these are what is meant
const FORBIDDEN = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\ufffe\uffff]/g;

const clean = (text: string) => text.toWellFormed().replace(FORBIDDEN, "");
const inText = (text: string) => clean(text).replace(/[&<>]/g, (sign) => SIGNS[sign]!);
const inAttribute = (text: string) => clean(text).replace(/[&<>"\n\r\t]/g, (sign) => SIGNS[sign]!);

function written({ name, attributes, children }: XmlElement): string {
  let tag = `<${name}`;
  for (const key in attributes) tag += ` ${key}="${inAttribute(attributes[key]!)}"`;
  if (children.length === 0) return `${tag}/>`;
  let content = "";
  for (const child of children) content += typeof child === "string" ? inText(child) : written(child);
  return `${tag}>${content}</${name}>`;
}

export const writeXml = (root: XmlElement): string =>
  `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n${written(root)}`;

const PIECE = /<([/!?]?)([^\s/>]*)((?:[^>"']|"[^"]*"|'[^']*')*)>|([^<]+)/g;
const ATTRIBUTE = /([^\s=]+)\s*=\s*(?:"([^"]*)"|'([^']*)')/g;

/** Reads the XML of parts that we have written. Those of others are read by the backend, which trusts none of them. */
export function parseXml(text: string): XmlElement {
  const top = xml("");
  const open = [top];
  for (const [, mark, name = "", rest = "", words] of text.matchAll(PIECE)) {
    const parent = open.at(-1)!;
    if (words !== undefined) {
      if (parent !== top) parent.children.push(unescapeXml(words));
    } else if (mark === "/") open.pop();
    else if (!mark) {
      const element: XmlElement = { name, attributes: {}, children: [] };
      for (const [, key = "", value, other = ""] of rest.matchAll(ATTRIBUTE))
        element.attributes[key] = unescapeXml(value ?? other);
      parent.children.push(element);
      if (!rest.endsWith("/")) open.push(element);
    }
  }
  const root = top.children[0];
  if (typeof root !== "object") throw new Error("This is no XML");
  return root;
}

// ---- Finding and changing

export const childrenOf = ({ children }: XmlElement): XmlElement[] =>
  children.filter((child) => typeof child === "object");

export const childOf = (parent: XmlElement | undefined, ...names: string[]): XmlElement | undefined =>
  parent && childrenOf(parent).find(({ name }) => names.includes(name));

/** All elements of these names below another one, in the order of the file. */
export function* descendantsOf(parent: XmlElement, ...names: string[]): Generator<XmlElement> {
  for (const child of parent.children)
    if (typeof child === "object") {
      if (names.includes(child.name)) yield child;
      yield* descendantsOf(child, ...names);
    }
}

export const firstIn = (parent: XmlElement | undefined, ...names: string[]): XmlElement | undefined =>
  parent && descendantsOf(parent, ...names).next().value;

export const removeChildren = (parent: XmlElement, ...names: string[]): void => {
  parent.children = parent.children.filter(
    (child) => typeof child === "string" || !names.includes(child.name),
  );
};

/** Puts it before the first child of these names, else at the end: the format knows only one order. */
export function insertBefore(parent: XmlElement, child: XmlElement, ...names: string[]): void {
  const at = parent.children.findIndex((each) => typeof each === "object" && names.includes(each.name));
  parent.children.splice(at < 0 ? parent.children.length : at, 0, child);
}
