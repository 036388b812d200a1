import { common, createLowlight } from "lowlight";

/** One run of characters in one colour. */
export interface Token {
  text: string;
  className?: string | undefined;
}

const lowlight = createLowlight(common);

/** The lines of a text in the colours of its language, a name or a file's ending; nothing for an unknown one. */
export function highlightLines(text: string, language: string): Token[][] | undefined {
  if (!lowlight.registered(language)) return undefined;
  const colors = SCRIPTS.test(language) ? SCRIPT_COLORS : COLORS;
  const lines: Token[][] = [[]];
  const collect = (node: Node, className?: string) => {
    if (node.type === "text") {
      const [first = "", ...more] = node.value.split("\n");
      if (first) lines.at(-1)!.push({ text: first, className });
      for (const text of more) lines.push(text ? [{ text, className }] : []);
    } else if (node.type === "element" || node.type === "root") {
      const own = node.type === "element" ? colorOf(node.properties.className, colors) : undefined;
      for (const child of node.children) collect(child, own ?? className);
    }
  };
  collect(lowlight.highlight(language, text));
  return lines;
}

type Node = ReturnType<typeof lowlight.highlight> | ReturnType<typeof lowlight.highlight>["children"][number];

/** The grammar's names are many, the colours six. */
function colorOf(names: unknown, colors: Colors): string | undefined {
  const [scope = "", ...details] = Array.isArray(names) ? names.map(String) : [];
  if (details.includes("class_")) return colors.type;
  return colors[scope.replace("hljs-", "")];
}

const [keyword, string, number, fn, type, comment] = [
  "text-code-keyword",
  "text-code-string",
  "text-code-number",
  "text-code-function",
  "text-code-type",
  "text-code-comment",
];

type Colors = Record<string, string | undefined>;

const COLORS: Colors = {
  keyword,
  tag: keyword,
  name: keyword,
  "selector-tag": keyword,
  "selector-id": keyword,
  "selector-class": keyword,
  "selector-pseudo": keyword,
  operator: keyword,
  string,
  regexp: string,
  link: string,
  char: string,
  number,
  literal: number,
  symbol: number,
  bullet: number,
  title: fn,
  attr: fn,
  attribute: fn,
  property: fn,
  section: fn,
  type,
  built_in: type,
  class: type,
  comment,
  quote: comment,
  meta: comment,
  doctag: comment,
  addition: "text-success",
  deletion: "text-danger",
};

/** Every name before a colon is an attribute there; coloured, they would drown the rest. */
const SCRIPT_COLORS: Colors = { ...COLORS, attr: undefined };
const SCRIPTS = /^([cm]?[jt]sx?|javascript|typescript)$/;
