/*
 * Turns LaTeX into an equation of Word's own: KaTeX writes it as MathML, the markup is parsed into
 * a tree, and the tree is rebuilt from elements with the prefix "m:". One method writes a single
 * node and another a row of siblings, and they call each other down the tree, so nesting needs no
 * treatment of its own. Rows are apart because a sum or function in Word encloses its operand,
 * while MathML has it as the next sibling. If anything on the way throws, the LaTeX itself becomes
 * the content.
 */
import { BuilderElement, type XmlComponent } from "docx";
import { fromHtml } from "hast-util-from-html";
import { renderToString } from "katex";

type Child = ReturnType<typeof fromHtml>["children"][number];
type Element = Extract<Child, { type: "element" }>;

/** A formula that Word can edit, made of what KaTeX says in MathML. What can't be read stands there as it was written. */
export function formulaOf(latex: string, isDisplay: boolean): XmlComponent {
  // A formula that KaTeX can't parse has to throw, as the catch below is what puts the source in
  // its place; otherwise KaTeX would return markup that shows the error.
  const options = { output: "mathml", displayMode: isDisplay, throwOnError: true, strict: false } as const;
  let content: XmlComponent[];
  try {
    const page = fromHtml(renderToString(latex, options), { fragment: true });
    // KaTeX puts the formula first within semantics and the LaTeX source behind it as an
    // annotation, so taking the first child alone keeps the source out of the result.
    content = writeAll([find(page.children, "semantics")!.children[0] as Child]);
  } catch {
    content = [run(latex, { isWords: true })];
  }
  const formula = xml("oMath", content);
  return isDisplay ? xml("oMathPara", [formula]) : formula;
}

/**
 * Goes depth first and returns the first match in reading order.
 */
function find(children: readonly Child[], name: string): Element | undefined {
  for (const child of children) {
    if (child.type !== "element") continue;
    const found = child.tagName === name ? child : find(child.children as Child[], name);
    if (found) return found;
  }
  return undefined;
}

// ---- Word's elements

const xml = (name: string, children: XmlComponent[] = []): XmlComponent =>
  new BuilderElement({ name: `m:${name}`, children });
const set = (name: string, value: string): XmlComponent =>
  new BuilderElement<{ val: string }>({ name: `m:${name}`, attributes: { val: { key: "m:val", value } } });

/** A letter is slanted, a word isn't. */
function run(text: string, { isUpright = false, isWords = false } = {}): XmlComponent {
  // isWords wins over isUpright. With neither there is no rPr, and Word slants the letters by
  // itself.
  const look = isWords ? [xml("nor")] : isUpright ? [set("sty", "p")] : [];
  return xml("r", [...(look.length > 0 ? [xml("rPr", look)] : []), new Text(text)]);
}

/**
 * Without "preserve", spaces at either end of the text could be lost, and a run may consist of
 * nothing but a space.
 */
class Text extends BuilderElement<{ space: string }> {
  constructor(text: string) {
    super({ name: "m:t", attributes: { space: { key: "xml:space", value: "preserve" } } });
    this.root.push(text);
  }
}

// ---- From MathML

const APPLIES = "\u2061";
const SUMS = /^[∑∏∐∫∬∭∮⋃⋂⋁⋀⨁⨂]$/;

const childrenOf = (node: Child | undefined): Child[] =>
  node?.type === "element" ? (node.children as Child[]) : [];
const textOf = (node: Child | undefined): string =>
  node?.type === "text" ? node.value : childrenOf(node).map(textOf).join("");
const nameOf = (node: Child | undefined) => (node?.type === "element" ? node.tagName : "");
const isFence = (node: Child | undefined) =>
  node?.type === "element" && node.tagName === "mo" && String(node.properties.fence) === "true";

/** Sums and functions take what follows them into themselves. */
function writeAll(nodes: readonly Child[]): XmlComponent[] {
  const written: XmlComponent[] = [];
  for (let place = 0; place < nodes.length; place++) {
    const node = nodes[place]!;
    // Behind the last node textOf gets undefined and gives "", so looking ahead needs no check of
    // the length.
    const isFunction = textOf(nodes[place + 1]) === APPLIES;
    const next = nodes[place + (isFunction ? 2 : 1)];
    // Only one node is taken in: of "∑ a b" the sum gets a, and b follows it. An operator or a
    // space is no operand, so in "∑ = 3" the sign is written as a plain run.
    const operand = next && !/^m(o|space)$/.test(nameOf(next)) ? next : undefined;
    if (isFunction && operand) {
      written.push(xml("func", [xml("fName", write(node)), xml("e", write(operand))]));
      // For "sin x" the nodes are sin, the invisible sign and x. Two are skipped here and the loop
      // steps over the third.
      place += 2;
    } else if (sumOf(node) && operand) {
      written.push(writeSum(node, operand));
      place += 1;
    } else written.push(...write(node));
  }
  return written;
}

/**
 * Gives the sign of a sum, whether it stands alone or as the base of a node with limits; undefined
 * for everything else.
 */
const sumOf = (node: Child): string | undefined => {
  const isIndexed = /^m(under|over|underover|sub|sup|subsup)$/.test(nameOf(node));
  const sign = isIndexed ? textOf(childrenOf(node)[0]) : nameOf(node) === "mo" ? textOf(node) : "";
  return SUMS.test(sign) ? sign : undefined;
};

/**
 * The base comes first among the children, and what follows depends on the node: with mover or
 * msup the second child is the upper limit, otherwise the lower. A bare sign has neither, and both
 * places are then hidden but still written, empty.
 */
function writeSum(node: Child, operand: Child): XmlComponent {
  const [, first, second] = childrenOf(node);
  const isUpperOnly = /^m(over|sup)$/.test(nameOf(node));
  const [below, above] = isUpperOnly ? [undefined, first] : [first, second];
  const isBeside = nameOf(node).startsWith("msu");
  return xml("nary", [
    xml("naryPr", [
      set("chr", sumOf(node)!),
      set("limLoc", isBeside ? "subSup" : "undOvr"),
      ...(nameOf(below) ? [] : [set("subHide", "1")]),
      ...(nameOf(above) ? [] : [set("supHide", "1")]),
    ]),
    xml("sub", nameOf(below) ? write(below) : []),
    xml("sup", nameOf(above) ? write(above) : []),
    xml("e", write(operand)),
  ]);
}

/**
 * Gives a list, since a node may become nothing, one element or a whole row. Names without a case,
 * such as mrow, are passed through to their children.
 */
function write(node: Child | undefined): XmlComponent[] {
  if (node?.type !== "element") return [];
  const children = childrenOf(node);
  const [first, second, third] = children;
  const text = textOf(node);
  const pair = (name: string, one: string, other: string) => [
    xml(name, [xml(one, write(first)), xml(other, write(second))]),
  ];
  switch (node.tagName) {
    case "mi":
      return [run(text, { isUpright: text.length > 1 || node.properties.mathVariant === "normal" })];
    case "mn":
      return [run(text)];
    case "mo":
      // The sign between a function and its operand is invisible and would be an empty run in
      // Word.
      return text && text !== APPLIES ? [run(text, { isUpright: true })] : [];
    case "mtext":
      return [run(text, { isWords: text.trim() !== "" })];
    case "mspace":
      // Negative, zero and unreadable widths leave nothing; any positive one becomes the same
      // single space.
      return parseFloat(String(node.properties.width)) > 0 ? [run("\u2002", { isWords: true })] : [];
    case "mfrac": {
      const hasNoLine = String(node.properties.linethickness).startsWith("0");
      const look = hasNoLine ? [xml("fPr", [set("type", "noBar")])] : [];
      return [xml("f", [...look, xml("num", write(first)), xml("den", write(second))])];
    }
    case "msup":
      return pair("sSup", "e", "sup");
    case "msub":
      return pair("sSub", "e", "sub");
    case "msubsup":
      return [xml("sSubSup", [xml("e", write(first)), xml("sub", write(second)), xml("sup", write(third))])];
    case "msqrt":
      // A root may have several children side by side, so they are written as a row, unlike the
      // fixed places of mroot.
      return [xml("rad", [xml("radPr", [set("degHide", "1")]), xml("deg"), xml("e", writeAll(children))])];
    case "mroot":
      // MathML has the radicand first and the degree second; here the degree goes first.
      return [xml("rad", [xml("deg", write(second)), xml("e", write(first))])];
    case "munder":
      return pair("limLow", "e", "lim");
    case "mover":
      return [writeAbove(node)];
    case "munderover":
      // Both limits are made by nesting: the base with its lower limit is the base of the upper
      // one.
      return [
        xml("limUpp", [
          xml("e", [xml("limLow", [xml("e", write(first)), xml("lim", write(second))])]),
          xml("lim", write(third)),
        ]),
      ];
    case "mtable":
      return [writeTable(node)];
    case "menclose":
      return [xml("borderBox", [xml("e", writeAll(children))])];
    default:
      // The length is checked because a lone fence would be first and last at once.
      return isFence(first) && isFence(children.at(-1)) && children.length > 1
        ? [writeFenced(children)]
        : writeAll(children);
  }
}

function writeFenced(children: readonly Child[]): XmlComponent {
  const signs = [set("begChr", textOf(children[0])), set("endChr", textOf(children.at(-1)))];
  return xml("d", [xml("dPr", signs), xml("e", writeAll(children.slice(1, -1)))]);
}

/** Accents as combining signs, by which Word knows them. */
const ACCENTS: Record<string, string> = {
  "^": "\u0302",
  "~": "\u0303",
  ˉ: "\u0304",
  "˙": "\u0307",
  "¨": "\u0308",
  "⃗": "\u20D7",
  "→": "\u20D7",
};

/**
 * A line covers its whole base, a known accent becomes a combining sign, and whatever else stands
 * above is set as an upper limit.
 */
function writeAbove(node: Element): XmlComponent {
  const [below, above] = childrenOf(node);
  const sign = textOf(above);
  if (/^[‾¯]$/.test(sign)) return xml("bar", [xml("barPr", [set("pos", "top")]), xml("e", write(below))]);
  const accent = ACCENTS[sign];
  if (accent) return xml("acc", [xml("accPr", [set("chr", accent)]), xml("e", write(below))]);
  return xml("limUpp", [xml("e", write(below)), xml("lim", write(above))]);
}

/**
 * Each cell is unwrapped and its children written as a row, so that functions and sums in a matrix
 * take in their operands too.
 */
function writeTable(table: Element): XmlComponent {
  const rows = childrenOf(table).map((row) =>
    xml(
      "mr",
      childrenOf(row).map((cell) => xml("e", writeAll(childrenOf(cell)))),
    ),
  );
  return xml("m", rows);
}
