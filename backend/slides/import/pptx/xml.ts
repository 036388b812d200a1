import { SaxesParser } from "saxes";

/** An element of an office file. Prefixes are gone, since each program chooses its own. */
export interface XmlNode {
  name: string;
  /**
   * The element's attributes. Those that lead to other parts are called "r:id", "r:embed" and so on, whatever prefix
   * they have.
   */
  attributes: Readonly<Record<string, string>>;
  children: XmlNode[];
  /** The element's own words, without those of its children. */
  text: string;
}

/**
 * How deep elements may lie. No honest file comes near it, and whoever walks through the tree calls itself at each
 * level.
 */
const MAX_DEPTH = 500;
const RELATIONSHIPS = /officeDocument\/(?:2006\/)?relationships$/;

/**
 * Reads past smaller mistakes, as other programs do. Fails for what only somebody who means harm would write.
 * `onCutOff` hears of a text without its end.
 */
export function parseXml(text: string, onCutOff?: () => void): XmlNode {
  const parser = new SaxesParser({ xmlns: true });
  const root: XmlNode = { name: "", attributes: {}, children: [], text: "" };
  const open = [root];
  parser.on("error", () => {});
  parser.on("doctype", () => {
    throw new Error("An office file has no document type.");
  });
  parser.on("opentag", ({ local, attributes }) => {
    if (open.length > MAX_DEPTH) throw new Error("The elements lie too deep.");
    const said: Record<string, string> = {};
    for (const { local: name, uri, value } of Object.values(attributes))
      said[RELATIONSHIPS.test(uri) ? `r:${name}` : name] = value;
    const node: XmlNode = { name: local, attributes: said, children: [], text: "" };
    open.at(-1)!.children.push(node);
    open.push(node);
  });
  for (const kind of ["text", "cdata"] as const)
    parser.on(kind, (words) => void (open.at(-1)!.text += words));
  parser.on("closetag", () => void open.pop());
  parser.write(text).close();
  if (open.length > 1) onCutOff?.();
  return root.children[0] ?? root;
}

/** A child, or by "a/b" one further below. */
export function child(node: XmlNode | undefined, path: string): XmlNode | undefined {
  let found = node;
  for (const name of path.split("/")) found = found?.children.find((each) => each.name === name);
  return found;
}

export const children = (node: XmlNode | undefined, name: string): XmlNode[] =>
  node?.children.filter((each) => each.name === name) ?? [];

/** All nodes of this name, however deep they lie. */
export function within(node: XmlNode | undefined, name: string): XmlNode[] {
  const found: XmlNode[] = [];
  const visit = (each: XmlNode) => {
    for (const inner of each.children) {
      if (inner.name === name) found.push(inner);
      visit(inner);
    }
  };
  if (node) visit(node);
  return found;
}

export const textOf = (node: XmlNode | undefined, name: string): string | undefined => node?.attributes[name];

/** The largest number that is read: beyond it no program measures. */
const MOST = 1e10;

/** A number in an attribute; undefined where it is missing or none. Percent signs are read, too. */
export function numberOf(node: XmlNode | undefined, name: string): number | undefined {
  const said = node?.attributes[name]?.trim();
  if (!said) return undefined;
  const value = said.endsWith("%") ? Number(said.slice(0, -1)) * 1000 : Number(said);
  return Number.isFinite(value) && Math.abs(value) <= MOST ? value : undefined;
}

export const isOn = (value: string | undefined): boolean =>
  value === "1" || value === "true" || value === "on";

/** The words of a node and of all within it. */
export const wordsIn = (node: XmlNode): string => node.text + node.children.map(wordsIn).join("");

/** What programs wrote beside something for those that know no better: the newest form that we can read. */
export function chosenForms(node: XmlNode): XmlNode[] {
  if (node.name !== "AlternateContent") return [node];
  const choices = children(node, "Choice").filter(
    (choice) =>
      (textOf(choice, "Requires") ?? "").split(/\s+/).every((each) => KNOWN.includes(each)) &&
      choice.children.every(isReadable),
  );
  return (choices[0] ?? children(node, "Fallback")[0])?.children ?? [];
}

const KNOWN = ["a14", "p14", "p15", "a16", "wps", "v", "p159"];
/** Whether an alternative can be read: ink and 3D models have a picture beside them. */
const isReadable = ({ name }: XmlNode) => name !== "contentPart";
