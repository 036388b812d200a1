/*
 * Prepares a document for readers outside its editor, in two stages. While it is still a node
 * tree, blocks that need an address or would call another site are swapped for plain paragraphs.
 * Once it is HTML text, patterns find the formulas and the table cells, so they depend on exactly
 * how that markup is written. Breaking long words steps over annotation elements, which KaTeX's
 * MathML carries, so formulas that are already drawn keep their source whole. No state is shared
 * between the steps.
 */
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { PALETTE } from "../core/quietPage.ts";

/**
 * Pages get an address that this reader may open, or only say what they are called; films get a link, since playing them
 * tells others who reads.
 */
export function withoutOthers(
  node: DocumentNode,
  addressOf: (blockId: string) => string | undefined,
): DocumentNode {
  const { type, attrs = {}, content } = node;
  if (type === "htmlBlock") {
    // A block without a file never asks for an address, so it ends as its title, just like one
    // whose address is refused.
    const src = attrs.fileId ? addressOf(String(attrs.blockId)) : undefined;
    return src ? { ...node, attrs: { ...attrs, src } } : line(String(attrs.title ?? ""));
  }
  // The address is both the words and the target of the link. A film without a textual address
  // falls through and stays as it is.
  if (type === "youtube" && typeof attrs.src === "string") return line(attrs.src, attrs.src);
  // Each child gives exactly one node, so order and number stay the same. Nodes on the way are
  // copied, the given tree isn't changed.
  return content ? { ...node, content: content.map((child) => withoutOthers(child, addressOf)) } : node;
}

function line(text: string, href?: string): DocumentNode {
  const marks = href === undefined ? [] : [{ type: "link", attrs: { href } }];
  // An empty text spreads to nothing, which leaves a paragraph without content instead of one with
  // an empty text node.
  return { type: "paragraph", ...(text && { content: [{ type: "text", text, marks }] }) };
}

/** Formulas as browsers draw them by themselves. */
export async function withFormulas(text: string): Promise<string> {
  // Spares pages without formulas the loading of KaTeX, which is imported only below.
  if (!text.includes('<code class="math">')) return text;
  const { default: katex } = await import("katex");
  // The closing div or span lies outside the match and stays in the text, so only the opening tag
  // is written anew, without its attributes. The source has to be unescaped first: "a &lt; b" must
  // reach KaTeX as "a < b". A formula with an error is drawn as such and doesn't stop the page.
  return text.replace(
    /<(div|span) class="math-\w+" data-latex="[^"]*"><code class="math">([^<]*)<\/code>/g,
    (_, tag: string, latex: string) =>
      `<${tag}>${katex.renderToString(unescapeHtml(latex), { output: "mathml", throwOnError: false, displayMode: tag === "div" })}`,
  );
}

/**
 * A text whose words and amounts stay whole in a table's cells; very long ones may go on in the next line, at these
 * places.
 */
export const withWholeWords = (text: string): string =>
  text.replace(/<(t[hd])[\s>][^]*?<\/\1>/g, (cell) =>
    cell.replace(/<annotation[^]*?<\/annotation>|>[^<]+/g, (words) =>
      words.startsWith("<") ? words : words.replace(/(?:&#?\w+;|[^\s&>]){12}(?=[^\s]{2})/gu, "$&<wbr>"),
    ),
  );

/**
 * The names have to match those in the pattern below, as the lookup there takes for granted that
 * each is found.
 */
const ENTITIES: Record<string, string> = { lt: "<", gt: ">", quot: '"', "#39": "'", amp: "&" };
/**
 * One pass for all names, so that nothing is unescaped twice: "&amp;lt;" becomes "&lt;" and not
 * "<".
 */
const unescapeHtml = (text: string) =>
  text.replace(/&(lt|gt|quot|#39|amp);/g, (_, name: string) => ENTITIES[name]!);

/** How a document looks outside of its editor. */
export const STYLE = `${PALETTE}
* { box-sizing: border-box; }
body {
  margin: 0; background: var(--card); color: var(--text);
  font: 16px/1.7 system-ui, -apple-system, "Segoe UI", Roboto, var(--signs), sans-serif;
}
.fixed { user-select: none; }
.cover { display: block; width: 100%; height: 30vh; max-height: 280px; object-fit: cover; }
main { max-width: 768px; margin: 0 auto; padding: 48px 24px 96px; overflow-wrap: anywhere; }
h1, h2, h3, h4, h5, h6 { margin: 1.6em 0 0.5em; line-height: 1.3; text-wrap: balance; }
h1 { font-size: 1.75em; } h2 { font-size: 1.4em; } h3 { font-size: 1.2em; } h4, h5, h6 { font-size: 1em; }
.title { margin: 0 0 1em; font-size: 2.25em; }
p, h1, h2, h3, h4, h5, h6 { unicode-bidi: plaintext; }
p { margin: 0.6em 0; min-height: 1.7em; }
li > p, td > p, th > p, li > div > p { margin: 0.2em 0; }
li:dir(ltr) > p, li:dir(ltr) > div > p { text-align: left; }
li:dir(rtl) > p, li:dir(rtl) > div > p { text-align: right; }
ol ol { list-style: lower-alpha; } ol ol ol { list-style: lower-roman; }
a { color: var(--fill); }
main img { max-width: 100%; height: auto; border-radius: 6px; }
hr { margin: 2em 0; border: 0; border-top: 1px solid var(--line); }
blockquote { margin: 1em 0; padding-inline-start: 16px; border-inline-start: 3px solid var(--line); color: var(--muted); }
pre { padding: 16px; overflow-x: auto; background: var(--back); border: 1px solid var(--line); border-radius: 8px; }
code { font: 0.875em/1.6 ui-monospace, "Cascadia Code", Menlo, Consolas, monospace; }
:not(pre) > code { padding: 2px 5px; background: var(--back); border-radius: 4px; }
table { display: block; width: max-content; max-width: 100%; margin: 1em 0; overflow-x: auto; border-collapse: collapse; }
th, td { min-width: 112px; padding: 4px 12px; border: 1px solid var(--line); text-align: start; vertical-align: top; }
table:not(:has(tr > :nth-child(6))) :is(th, td) { overflow-wrap: break-word; }
th { background: var(--back); }
mark { padding: 0 2px; color: inherit; background: hsl(45 95% 60% / 0.4); border-radius: 2px; }
@media (prefers-color-scheme: dark) { span[style^="color:"] { filter: invert(1) hue-rotate(180deg); } }
.task-list { padding: 0; list-style: none; }
.task-list li { display: flex; gap: 8px; }
.task-list li > label { padding-top: 3px; }
.task-list li > div { flex: 1; min-width: 0; }
.kivdata-block, .html-block { margin: 1em 0; border: 1px solid var(--line); border-radius: 8px; overflow: hidden; }
.kivdata-block { padding: 4px 16px; color: var(--muted); }
.html-block iframe { display: block; background: #fff; }
`;
