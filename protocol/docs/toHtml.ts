/*
 * Writes a document tree as an HTML string, node by node. `writeNode` picks the form by type and
 * calls `writeAll` for the children, so the two recurse into each other, with `options` handed
 * down unchanged. Marks are put around finished HTML by `wrapHtmlMarks`, and tags get their
 * attributes from `write`, which escapes the values. Nodes whose address or id is missing or
 * refused give an empty string and so vanish from the result.
 */
import { isColor, isHtmlBlockSource, isImageSource, isLinkTarget, youtubeEmbedAddress } from "./addresses.ts";
import { normalizeHtmlBlockHeight } from "./directives.ts";
import { escapeHtml } from "./escape.ts";
import { headingName } from "./headingName.ts";
import { DEFAULT_HTML_TITLE, DEFAULT_TABLE_TITLE, type DocumentMark, type DocumentNode } from "./nodes.ts";
import { type WriterOptions, textOf } from "./toMarkdown.ts";

/**
 * A document as HTML. With `whole`, also stored pictures, joined cells, columns' sides, whiteboards, names of headings
 * and the side where lists begin. An editor reads all of it back.
 */
export function documentToHtml(document: DocumentNode, options: WriterOptions = {}): string {
  return writeAll(document.content, options);
}

const writeAll = (nodes: DocumentNode[] = [], options: WriterOptions): string =>
  nodes.map((node) => writeNode(node, options)).join("");

function writeNode(node: DocumentNode, options: WriterOptions): string {
  const { type, attrs = {}, content } = node;
  // A function and not a value, so that children are written only for the types that ask for them.
  const inner = () => writeAll(content, options);
  switch (type) {
    case "text":
      return wrapHtmlMarks(escapeHtml(node.text ?? ""), node.marks);
    case "hardBreak":
      return "<br>";
    case "emoji":
      return `<span${write({ "data-type": "emoji", "data-name": attrs.name })}>${escapeHtml(String(attrs.name ?? ""))}</span>`;
    case "paragraph":
      return `<p>${inner()}</p>`;
    case "heading": {
      // Fractions are cut and the result is kept from 1 to 6: 2.7 gives h2, 0 gives h1, 9 gives
      // h6. What isn't a number counts as 1.
      const level = Number.isFinite(attrs.level) ? Math.trunc(attrs.level as number) : 1;
      const tag = `h${Math.min(6, Math.max(1, level))}`;
      // A heading without a usable name gets null here, and `write` then leaves out the `id`.
      const id = options.whole ? headingName(textOf(node)) || null : null;
      return `<${tag}${write({ id })}>${inner()}</${tag}>`;
    }
    case "blockquote":
      return `<blockquote${sideOf(options)}>${inner()}</blockquote>`;
    case "codeBlock": {
      const language =
        typeof attrs.language === "string" && attrs.language ? `language-${attrs.language}` : null;
      // Only the bare text is taken; marks within code are not written.
      return `<pre><code${write({ class: language })}>${escapeHtml(textOf(node))}</code></pre>`;
    }
    case "bulletList":
    case "orderedList":
    case "taskList":
      return writeList(node, options);
    case "table":
      return writeTable(node, options);
    case "horizontalRule":
      return "<hr>";
    case "image":
      return writeImage(node, options);
    case "youtube":
      return writeVideo(attrs);
    case "mathematics":
    case "math":
      return writeFormula(attrs.latex, attrs.display === true, node.marks);
    case "mathematicsBlock":
      return writeFormula(attrs.latex, true);
    case "kivdataBlock":
      return writeEmbeddedTable(attrs);
    case "htmlBlock":
      return writeHtmlBlock(attrs);
    case "kivwhiteboard": {
      const { canvasId, title } = attrs;
      const data = write({ "data-type": "kivwhiteboard", "data-canvas-id": canvasId, "data-title": title });
      // A whiteboard has no content of its own to show, so without `whole` or an id nothing is
      // left of it.
      return options.whole && canvasId ? `<div${data}></div>` : "";
    }
    default:
      // An unknown type loses its own tag but keeps its children, so their words aren't lost.
      return inner();
  }
}

/** Wraps words in their marks, from the innermost to the outermost, whatever their order on the words. */
function wrapHtmlMarks(html: string, marks: DocumentMark[] = []): string {
  // The table sets the nesting, not the node: "a" with the marks link and bold gives `<a
  // href="…"><strong>a</strong></a>` in either order. Marks that the table doesn't name are passed
  // over.
  return MARKS_INNERMOST_FIRST.reduce((wrapped, [names, open, tag]) => {
    const mark = marks.find(({ type }) => names.includes(type));
    const attributes = mark && open(mark.attrs ?? {});
    return attributes === undefined ? wrapped : `<${tag}${attributes}>${wrapped}</${tag}>`;
  }, html);
}

/**
 * Gives the attributes for the opening tag. An empty string means a tag without any, and undefined
 * means no tag at all, as for a link whose address is refused; the words stay.
 */
type Open = (attributes: Record<string, unknown>) => string | undefined;
const MARKS_INNERMOST_FIRST: [names: string[], open: Open, tag: string][] = [
  [["code"], () => "", "code"],
  [["strong", "bold"], () => "", "strong"],
  [["em", "italic"], () => "", "em"],
  [["strike"], () => "", "del"],
  [["underline"], () => "", "u"],
  [
    ["highlight"],
    ({ color }) => write({ "data-color": typeof color === "string" && color ? color : "yellow" }),
    "mark",
  ],
  [["textStyle"], ({ color }) => (isColor(color) ? write({ style: `color: ${color}` }) : undefined), "span"],
  [["link"], ({ href }) => (isLinkTarget(href) ? write({ href }) : undefined), "a"],
];

function writeList({ type, attrs = {}, content = [] }: DocumentNode, options: WriterOptions): string {
  if (type === "taskList") {
    const items = content.map((item) => {
      // Only a real `true` counts as checked. The state is written twice, in the box that people
      // see and in `data-checked`.
      const isChecked = item.attrs?.checked === true;
      const box = `<label><input type="checkbox" disabled${isChecked ? " checked" : ""}><span></span></label>`;
      const data = write({ "data-type": "taskItem", "data-checked": String(isChecked) });
      return `<li${data}>${box}<div>${writeAll(item.content, options)}</div></li>`;
    });
    return `<ul data-type="taskList" class="task-list"${sideOf(options)}>${items.join("")}</ul>`;
  }
  const items = content.map((item) => `<li>${writeAll(item.content, options)}</li>`).join("");
  if (type === "bulletList") return `<ul${sideOf(options)}>${items}</ul>`;
  // What isn't a number counts as 1. The attribute is written only above 1, since HTML begins
  // there by itself.
  const start = Number.isFinite(attrs.start) ? Math.trunc(attrs.start as number) : 1;
  return `<ol${write({ start: start > 1 ? start : null })}${sideOf(options)}>${items}</ol>`;
}

/** Where the words begin: right for Arabic, left for English. */
const sideOf = ({ whole }: WriterOptions) => (whole ? ' dir="auto"' : "");

function writeTable({ content = [] }: DocumentNode, options: WriterOptions): string {
  const rows = content.map(({ content: cells = [] }) => {
    const written = cells.map((cell) => {
      const tag = cell.type === "tableHeader" ? "th" : "td";
      const { colspan, rowspan, align } = cell.attrs ?? {};
      const spans = {
        colspan: Number(colspan) > 1 ? colspan : null,
        rowspan: Number(rowspan) > 1 ? rowspan : null,
      };
      // Only these three words get into the style, whatever else the document holds as `align`.
      const side = /^(left|center|right)$/.test(String(align)) ? `text-align: ${String(align)}` : null;
      const attributes = options.whole ? write({ ...spans, style: side }) : "";
      return `<${tag}${attributes}>${writeAll(cell.content, options)}</${tag}>`;
    });
    return `<tr>${written.join("")}</tr>`;
  });
  // The first row alone decides whether there is a head.
  const hasHeader = content[0]?.content?.some(({ type }) => type === "tableHeader") ?? false;
  const headRows = options.whole ? rowsJoined(content) : 1;
  // `splice` takes the head's rows out of `rows`, so this must come before the body is written
  // from the rest. A table that is all head gets no `tbody`; one without a head gets one even when
  // it is empty.
  const head = hasHeader ? `<thead>${rows.splice(0, headRows).join("")}</thead>` : "";
  const body = rows.length > 0 || !hasHeader ? `<tbody>${rows.join("")}</tbody>` : "";
  return `<table>${head}${body}</table>`;
}

/** A cell can't go on from the head of a table into its body. */
function rowsJoined(rows: DocumentNode[]): number {
  // Counts the rows that the head needs. `end` grows while rows are visited: a cell over two rows
  // in the first makes it 2, and another such cell in the second makes it 3. A missing or zero
  // `rowspan` counts as 1.
  let end = 1;
  for (let row = 0; row < end && row < rows.length; row++)
    for (const { attrs } of rows[row]!.content ?? [])
      end = Math.max(end, row + (Number(attrs?.rowspan) || 1));
  return end;
}

function writeImage({ attrs = {}, marks }: DocumentNode, { whole, assets }: WriterOptions): string {
  const { src, fileId, alt, title, width, height } = attrs;
  // A picture known only by its file id. It is written even when `assets` has no address for it:
  // the `src` is then left out, and `data-file-id` still tells which one it is.
  const stored = whole && fileId && !src ? { "data-file-id": fileId } : null;
  const source = stored ? assets?.[String(fileId)]?.url : src;
  // The other pictures need an address that is allowed, or they are left out.
  if (!stored && !isImageSource(source)) return "";
  const size = { width: sizeOf(width), height: sizeOf(height) };
  return wrapHtmlMarks(
    `<img${write({ src: source, alt: alt ?? "", title: title || null, ...size, ...stored })}>`,
    marks,
  );
}

/**
 * Zero, negative sizes and what isn't a number give null, so the attribute is left out; "12.6"
 * gives 13.
 */
const sizeOf = (size: unknown) => (Number(size) > 0 ? Math.round(Number(size)) : null);

function writeVideo({ src, width, height }: Record<string, unknown>): string {
  const address = youtubeEmbedAddress(src);
  if (!address) return "";
  // Unlike a picture, a video needs some size, so missing ones are filled in.
  const size = { width: sizeOf(width) ?? 640, height: sizeOf(height) ?? 480 };
  // `write` turns the empty string into the bare attribute `allowfullscreen`.
  const limits = { allowfullscreen: "", sandbox: "allow-scripts allow-same-origin allow-presentation" };
  return `<div data-youtube-video><iframe${write({ src: address, ...size, ...limits })}></iframe></div>`;
}

function writeFormula(latex: unknown, isDisplay: boolean, marks?: DocumentMark[]): string {
  if (typeof latex !== "string" || !latex) return "";
  const [tag, name] = isDisplay ? ["div", "math-display"] : ["span", "math-inline"];
  // The formula stands twice: in the attribute for programs, and as escaped text for whoever only
  // reads the page.
  const data = write({ class: name, "data-latex": latex });
  const formula = `<${tag}${data}><code class="math">${escapeHtml(latex)}</code></${tag}>`;
  // A display formula is a `div`, so no inline marks are put around it.
  return isDisplay ? formula : wrapHtmlMarks(formula, marks);
}

const titleOf = (title: unknown, otherwise: string) =>
  typeof title === "string" && title.trim() ? title : otherwise;

function writeEmbeddedTable({ tableId, viewId, title, maxHeight }: Record<string, unknown>): string {
  // Without an id there is no table to point to, and the title alone isn't written.
  if (typeof tableId !== "string" || !tableId) return "";
  const name = titleOf(title, DEFAULT_TABLE_TITLE);
  const data = write({
    "data-type": "kivdata-block",
    "data-table-id": tableId,
    "data-table-title": name,
    "data-view-id": viewId || null,
    "data-max-height": Number.isFinite(maxHeight) && Number(maxHeight) > 0 ? maxHeight : null,
    class: "kivdata-block",
  });
  return `<div${data}><p>📊 ${escapeHtml(name)}</p></div>`;
}

function writeHtmlBlock({ fileId, src, title, height }: Record<string, unknown>): string {
  const source = isHtmlBlockSource(src) ? src.trim() : null;
  const file = typeof fileId === "string" && fileId ? fileId : null;
  // Either a stored file or an address is enough. With the file alone the frame has no `src`, as
  // `write` leaves out null.
  if (!file && !source) return "";
  const name = titleOf(title, DEFAULT_HTML_TITLE);
  const pixels = normalizeHtmlBlockHeight(height);
  // Without a file, `data-file-id` is still there, as a bare attribute.
  const data = write({
    "data-type": "html-block",
    "data-file-id": file ?? "",
    "data-src": source,
    "data-title": name,
    "data-height": pixels,
    class: "html-block",
  });
  // As `allow-same-origin` is missing, the browser gives the frame an origin of its own: its
  // scripts run but can't reach into the page around it.
  const frame = write({
    src: source,
    sandbox: "allow-scripts allow-popups",
    loading: "lazy",
    title: name,
    style: `width:100%;height:${pixels}px;border:0`,
  });
  return `<div${data}><iframe${frame}></iframe></div>`;
}

/** The attributes of a tag, as HTML; those without a value are left out. */
function write(attributes: Record<string, unknown>): string {
  // Each attribute brings its own leading blank, so the result follows a tag's name directly: `{
  // id: null, allowfullscreen: "", width: 640 }` gives ` allowfullscreen width="640"`. An empty
  // `alt` or `data-name` is written with its quotes.
  return Object.entries(attributes)
    .filter(([, value]) => value !== null && value !== undefined)
    .map(([name, value]) =>
      value === "" && name !== "alt" && name !== "data-name"
        ? ` ${name}`
        : ` ${name}="${escapeHtml(String(value))}"`,
    )
    .join("");
}
