/*
 * Turns the XML of an office formula into LaTeX in two steps. A small scanner builds a tree of
 * nodes, then a recursive writer walks it and picks a function by element name; elements without
 * one pass on what their children give. Callers that hold a tree already start at the second step.
 * Letters come out only through runs, so stray text between tags leaves no trace.
 */
import { unescapeXml } from "#protocol/unescapeXml.ts";

/** The formulas of office files as LaTeX, by which documents and presentations know them. */

export interface FormulaNode {
  /** The element's name without its prefix; "" for text. */
  name: string;
  /** That of text, or of the attribute "val", by which formulas say nearly everything. */
  value: string | undefined;
  children: FormulaNode[];
}

/** The LaTeX of a formula, from the XML of one `m:oMath`. */
export const latexOfFormula = (xml: string): string => latexOfNodes(parse(xml));
/** The LaTeX of a formula that has been read already. */
export const latexOfNodes = (formula: FormulaNode): string => write(formula).trim();

/**
 * Reads the XML of a formula, only as far as formulas need it: they have no comments, and no text apart from their
 * letters.
 */
function parse(xml: string): FormulaNode {
  const root: FormulaNode = { name: "", value: undefined, children: [] };
  // The stack of elements not yet closed; the last one receives whatever is read next.
  const open = [root];
  for (const [, closes, name = "", attributes = "", isEmpty, text] of xml.matchAll(
    /<(\/?)(?:\w+:)?(\w+)((?:\s[^<>]*?)?)(\/?)>|([^<]+)/g,
  )) {
    if (text !== undefined) open.at(-1)!.children.push({ name: "", value: unescapeXml(text), children: [] });
    else if (closes) {
      // The root stays even if a closing tag has no partner, since the lines that add children
      // rely on a last element.
      if (open.length > 1) open.pop();
    } else {
      // A missing value stays undefined while val="" becomes an empty string; the settings below
      // tell the two apart.
      const value = /:val\s*=\s*(?:"([^"]*)"|'([^']*)')/.exec(attributes);
      const node = { name, value: value ? unescapeXml(value[1] ?? value[2] ?? "") : undefined, children: [] };
      open.at(-1)!.children.push(node);
      if (!isEmpty) open.push(node);
    }
  }
  return root;
}

const child = (node: FormulaNode, name: string) => node.children.find((one) => one.name === name);
/**
 * Braces are written even around nothing, so a command keeps its number of arguments: a fraction
 * without "num" starts with \frac{}.
 */
const part = (node: FormulaNode, name: string) => group(write(child(node, name)).trim());
const group = (latex: string) => `{${latex}}`;
/** What stands before an index or a power; a single sign needs nothing around it. */
function base(node: FormulaNode): string {
  const latex = write(child(node, "e")).trim();
  // "x" and "\alpha" stay bare, "ab" becomes {ab}; otherwise the index would belong to the b
  // alone.
  return /^(.|\\[a-z]+)$/iu.test(latex) ? latex : group(latex);
}
/** A setting of an element, as `<m:fPr><m:type m:val="…"/></m:fPr>`. */
const setting = (node: FormulaNode, name: string): string | undefined => {
  // Falls back to the element itself if it has no properties child. The result is undefined if the
  // setting is absent and "" if it is there without a value.
  const found = child(child(node, `${node.name}Pr`) ?? node, name);
  return found && (found.value ?? "");
};
/**
 * A setting that is present without a value counts as on, an absent one as off.
 */
const isOn = (value: string | undefined) => value !== undefined && !/^(0|off|false)$/.test(value);

function write(node: FormulaNode | undefined): string {
  if (!node) return "";
  return WRITERS[node.name]?.(node) ?? node.children.map(write).join("");
}

const WRITERS: Record<string, (node: FormulaNode) => string> = {
  r: writeRun,
  f(node) {
    // With 1 over 2 this gives \frac{1}{2}, for "lin" and "skw" {1}/{2}, and for "noBar"
    // \binom{1}{2}.
    const [top, bottom] = [part(node, "num"), part(node, "den")];
    const type = setting(node, "type");
    if (type === "lin" || type === "skw") return `${top}/${bottom}`;
    return type === "noBar" ? `\\binom${top}${bottom}` : `\\frac${top}${bottom}`;
  },
  sSup: (node) => `${base(node)}^${part(node, "sup")}`,
  sSub: (node) => `${base(node)}_${part(node, "sub")}`,
  sSubSup: (node) => `${base(node)}_${part(node, "sub")}^${part(node, "sup")}`,
  // The empty group carries the index and power, which stand before their base here.
  sPre: (node) => `{}_${part(node, "sub")}^${part(node, "sup")}${part(node, "e")}`,
  rad(node) {
    const degree = write(child(node, "deg")).trim();
    return `\\sqrt${degree && !isOn(setting(node, "degHide")) ? `[${degree}]` : ""}${part(node, "e")}`;
  },
  nary(node) {
    // Without a sign of its own this is an integral. With "∑", i=1 below and n above it gives
    // \sum_{i=1}^{n}; a limit that is hidden or empty is left out with its braces.
    const sign = setting(node, "chr") ?? "∫";
    const sub = isOn(setting(node, "subHide")) ? "" : write(child(node, "sub")).trim();
    const sup = isOn(setting(node, "supHide")) ? "" : write(child(node, "sup")).trim();
    return `${COMMANDS[sign] ?? sign}${sub && `_{${sub}}`}${sup && `^{${sup}}`} ${write(child(node, "e"))}`;
  },
  d(node) {
    // Absent and empty differ here: no "begChr" means "(", an empty one means no visible bracket.
    // "[" with an empty "endChr" gives \left[x\right. because LaTeX wants every \left closed by a
    // \right.
    const [open, between, close] = ["begChr", "sepChr", "endChr"].map((name) => setting(node, name));
    const inner = node.children.filter(({ name }) => name === "e").map(write);
    const words = inner.join(delimiter(between ?? "|"));
    return `\\left${delimiter(open ?? "(")}${words}\\right${delimiter(close ?? ")")}`;
  },
  func: (node) => `${write(child(node, "fName")).trim()} ${write(child(node, "e"))}`,
  limLow(node) {
    const [name, below] = [write(child(node, "e")).trim(), part(node, "lim")];
    return /^\\(lim|max|min|sup|inf)$/.test(name) ? `${name}_${below}` : `\\underset${below}{${name}}`;
  },
  limUpp(node) {
    // A sign such as "~" above the base becomes an accent, \tilde{x}; other content goes above it
    // by \overset.
    const accent = ACCENTS[write(child(node, "lim")).trim()];
    return accent ? accent + part(node, "e") : `\\overset${part(node, "lim")}${part(node, "e")}`;
  },
  acc: (node) => `${ACCENTS[setting(node, "chr") ?? "\u0302"] ?? "\\hat"}${part(node, "e")}`,
  bar: (node) => `${setting(node, "pos") === "top" ? "\\overline" : "\\underline"}${part(node, "e")}`,
  groupChr(node) {
    const isTop = setting(node, "pos") === "top" || setting(node, "chr") === "⏞";
    return `${isTop ? "\\overbrace" : "\\underbrace"}${part(node, "e")}`;
  },
  borderBox: (node) => `\\boxed${part(node, "e")}`,
  m: (node) => `\\begin{matrix}${rowsOf(node, "mr")}\\end{matrix}`,
  eqArr: (node) => `\\begin{aligned}${rowsOf(node, "e")}\\end{aligned}`,
};

/**
 * A matrix row "mr" holds its cells as "e" children, while in an equation array each "e" is a
 * whole row. Two rows of two cells become a & b \\ c & d.
 */
const rowsOf = (node: FormulaNode, name: string) =>
  node.children
    .filter((row) => row.name === name)
    .map((row) =>
      name === "mr" ? row.children.filter((cell) => cell.name === "e").map(write) : [write(row)],
    )
    .map((cells) => cells.join(" & "))
    .join(" \\\\ ");

/**
 * An empty sign becomes ".", LaTeX's invisible delimiter; signs not in the table stand for
 * themselves.
 */
const delimiter = (sign: string): string => DELIMITERS[sign] ?? (sign || ".");
const DELIMITERS: Record<string, string> = {
  "{": "\\{",
  "}": "\\}",
  "‖": "\\|",
  "⟨": "\\langle ",
  "⟩": "\\rangle ",
  "〈": "\\langle ",
  "〉": "\\rangle ",
  "⌊": "\\lfloor ",
  "⌋": "\\rfloor ",
  "⌈": "\\lceil ",
  "⌉": "\\rceil ",
};

/**
 * Signs are listed both as combining marks and as characters of their own, since either may be
 * given.
 */
const ACCENTS: Record<string, string> = {
  "\u0302": "\\hat",
  "^": "\\hat",
  "\u0303": "\\tilde",
  "~": "\\tilde",
  "\u0304": "\\bar",
  "\u0305": "\\overline",
  "¯": "\\bar",
  "‾": "\\overline",
  "\u0307": "\\dot",
  "\u0308": "\\ddot",
  "\u20D7": "\\vec",
  "→": "\\vec",
};

/** Signs that LaTeX knows by a name. Letters of other scripts stand for themselves. */
const COMMANDS: Record<string, string> = Object.fromEntries(
  (
    "∑sum ∏prod ∫int ∬iint ∭iiint ∮oint ⋃bigcup ⋂bigcap ±pm ∓mp ×times ÷div ⋅cdot ∙cdot ·cdot ∗ast ≤le ≥ge ≠ne " +
    "≈approx ≡equiv ∼sim ≅cong ∝propto ∞infty ∂partial ∇nabla ∈in ∉notin ⊂subset ⊆subseteq ∪cup ∩cap ∅emptyset " +
    "∀forall ∃exists ¬neg ∧wedge ∨vee →to ←leftarrow ⇒Rightarrow ⇔Leftrightarrow ↦mapsto …dots ⋯cdots ⋮vdots ⋱ddots " +
    "°circ ′prime ℏhbar ℓell αalpha βbeta γgamma δdelta εvarepsilon ϵepsilon ζzeta ηeta θtheta ϑvartheta ιiota " +
    "κkappa λlambda μmu νnu ξxi πpi ρrho σsigma ςvarsigma τtau υupsilon φvarphi ϕphi χchi ψpsi ωomega ΓGamma " +
    "ΔDelta ΘTheta ΛLambda ΞXi ΠPi ΣSigma ΦPhi ΨPsi ΩOmega"
  )
    .split(" ")
    .map((entry) => [entry[0]!, `\\${entry.slice(1)}`]),
);

/**
 * Matches a whole run only: "sin" becomes \sin, while "sinx" is written letter by letter.
 */
const FUNCTIONS =
  /^(arccos|arcsin|arctan|arg|cos|cosh|cot|coth|csc|deg|det|dim|exp|gcd|inf|ker|lg|lim|ln|log|max|min|sec|sin|sinh|sup|tan|tanh)$/;

function writeRun(run: FormulaNode): string {
  const text = run.children
    .flatMap(({ name, children }) => (name === "t" ? children : []))
    .map(({ value }) => value)
    .join("");
  // The space after a command keeps the next letter from becoming part of its name.
  if (FUNCTIONS.test(text.trim())) return `\\${text.trim()} `;
  const isWords = isOn(child(child(run, "rPr") ?? run, "nor") && "on");
  if (isWords) {
    // Leading spaces are written as "\ " before \text, one for each, and signs special to LaTeX
    // are escaped within it.
    const [, lead = "", words = ""] = /^(\s*)([^]*)$/.exec(text)!;
    return `${"\\ ".repeat(lead.length)}\\text{${words.replace(/[{}\\$%&#_]/g, "\\$&")}}`;
  }
  // letters of a formula have places of their own in Unicode, by their look
  const plain = text.replace(/[\u{1D400}-\u{1D7FF}]/gu, (letter) => letter.normalize("NFKC"));
  // Goes by code points, so that a character of two UTF-16 units isn't torn apart. "αx" becomes
  // "\alpha x".
  return Array.from(plain, (letter) => {
    const command = COMMANDS[letter];
    if (command) return `${command} `;
    // "&" stays bare because it marks where the lines of an equation array align.
    if (/[{}$%&#_]/.test(letter)) return letter === "&" ? "&" : `\\${letter}`;
    if (letter === "\\") return "\\backslash ";
    return letter === "−" ? "-" : /\s/.test(letter) ? "\\ " : letter;
  }).join("");
}
