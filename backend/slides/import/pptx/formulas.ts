/*
 * Reads formulas in two ways. A text that holds one formula and nothing else is copied into plain
 * nodes, from which LaTeX is made. A formula among words is written as a single line of characters
 * instead, put together from its innermost parts outwards.
 */
import { type FormulaNode, latexOfNodes } from "../../../docs/latexOfFormula.ts";
import { child, children, chosenForms, textOf, type XmlNode, wordsIn, within } from "./xml.ts";

/** The LaTeX of a text that is nothing but a formula; undefined for any other text. */
export function readFormula(body: XmlNode | undefined): string | undefined {
  const parts = (body?.children ?? [])
    .filter(({ name }) => name === "p")
    .flatMap((paragraph) => paragraph.children.flatMap(chosenForms))
    .filter(({ name }) => !/^(?:pPr|endParaRPr)$/.test(name));
  const [only, other] = parts;
  // A second part, even a run with a mere space, makes this an ordinary text. The part is wrapped
  // in a node around itself, so that an oMath standing alone is found just like one inside an
  // oMathPara.
  const [formula] = only && isFormula(only) && !other ? within({ ...only, children: [only] }, "oMath") : [];
  return formula && (latexOfNodes(toNode(formula)) || undefined);
}

export const isFormula = ({ name }: XmlNode): boolean => /^(?:m|oMath|oMathPara)$/.test(name);

const toNode = ({ name, attributes, text, children }: XmlNode): FormulaNode => ({
  name,
  value: attributes["val"],
  children: name === "t" ? [{ name: "", value: text, children: [] }] : children.map(toNode),
});

/** A formula among words, on one line: "m/ρ" for a fraction. */
export function lineOfFormula(node: XmlNode): string {
  const part = (name: string) => {
    const inner = child(node, name);
    return inner ? inner.children.map(lineOfFormula).join("") : "";
  };
  const sign = (path: string, usual: string) => textOf(child(node, path), "val") ?? usual;
  // Brackets keep together what belongs together: a+b over c becomes (a+b)/c. Array.from counts
  // whole characters, so that a single mathematical letter made of two code units gets no
  // brackets.
  const closed = (text: string) => (Array.from(text).length > 1 ? `(${text})` : text);
  switch (node.name) {
    case "t":
      return wordsIn(node);
    case "f":
      return `${closed(part("num"))}/${closed(part("den"))}`;
    case "sSup":
      return `${closed(part("e"))}^${closed(part("sup"))}`;
    case "sSub":
      return `${part("e")}_${closed(part("sub"))}`;
    case "sSubSup":
      return `${part("e")}_${closed(part("sub"))}^${closed(part("sup"))}`;
    case "nary": {
      const [from, to] = [part("sub"), part("sup")].map(closed);
      // Missing limits leave no mark. A sum from i=1 to n begins with "∑_(i=1)^n".
      const sum = sign("naryPr/chr", "∫") + (from && `_${from}`) + (to && `^${to}`);
      return `${sum} ${part("e")}`;
    }
    case "limLow":
      // The space at the end keeps the limit apart from what follows, as in "lim_(x→0) f".
      return `${part("e")}_${closed(part("lim"))} `;
    case "limUpp":
      return `${part("e")}^${closed(part("lim"))} `;
    case "rad":
      return `${part("deg")}√${closed(part("e"))}`;
    case "d": {
      const parts = children(node, "e").map((each) => each.children.map(lineOfFormula).join(""));
      return sign("dPr/begChr", "(") + parts.join(sign("dPr/sepChr", "|")) + sign("dPr/endChr", ")");
    }
    default:
      return node.children.map(lineOfFormula).join("");
  }
}
