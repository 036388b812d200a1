/**
 * What stands in a page, as Markdown. It runs in the page itself, so that it sees what people see, and therefore uses
 * nothing from outside.
 */
export function readPageText(): { title: string; type: string; markdown: string } {
  // A match is dropped with everything inside it.
  const LEFT_OUT =
    "script, style, noscript, template, svg, canvas, iframe, object, video, audio, button, input, select, textarea, dialog:not([open]), [hidden], [aria-hidden=true], [role=navigation], nav";
  const BLOCKS = /^(block|flex|grid|list-item|table|table-row|flow-root|table-caption)$/;
  // Neighbouring blocks each bring blank lines, so three or more breaks shrink to two. Blanks
  // before a break go first, as they would keep the breaks apart.
  const tidy = (text: string) =>
    text
      .replace(/[ \t]+\n/g, "\n")
      .replace(/\n{3,}/g, "\n\n")
      .trim();
  const oneLine = (text: string) => text.replace(/\s+/g, " ").trim();

  function textOf(node: Node, isPlain = false): string {
    if (node.nodeType === 3) {
      const text = (node as Text).data;
      // A run of blanks becomes one blank and not none, so that words in neighbouring elements
      // stay apart.
      return isPlain ? text : text.replace(/\s+/g, " ");
    }
    if (!(node instanceof Element) || node.matches(LEFT_OUT)) return "";
    const style = getComputedStyle(node);
    if (style.display === "none" || style.visibility === "hidden") return "";
    // A function, so that the children are walked only where a case needs them. An open shadow
    // root is read in place of the element's own children.
    const inner = () =>
      [...(node.shadowRoot ?? node).childNodes].map((child) => textOf(child, isPlain)).join("");
    const name = node.localName;
    if (/^h[1-6]$/.test(name)) {
      const words = oneLine(inner());
      return words && `\n\n${"#".repeat(Number(name[1]))} ${words}\n\n`;
    }
    switch (name) {
      case "br":
        return "\n";
      case "hr":
        return "\n\n---\n\n";
      case "pre":
        // Takes textContent, because inner would fold the line breaks into blanks. One last break
        // goes, as the fence brings its own.
        return `\n\n\`\`\`\n${textOfAll(node).replace(/\n$/, "")}\n\`\`\`\n\n`;
      case "code":
        return isPlain ? inner() : `\`${inner()}\``;
      case "img": {
        const words = oneLine(node.getAttribute("alt") ?? "");
        return words && `[picture: ${words}]`;
      }
      case "a": {
        const words = oneLine(inner());
        const { href, protocol } = node as HTMLAnchorElement;
        // Addresses that differ only after the # lead to the same page, so such a link leaves just
        // its words.
        const isPlace = href.split("#")[0] === location.href.split("#")[0];
        return words && /^https?:$/.test(protocol) && !isPlace ? `[${words}](${href})` : words;
      }
      case "blockquote":
        return `\n\n${tidy(inner()).replace(/^/gm, "> ")}\n\n`;
      case "li": {
        const list = node.parentElement;
        // Numbers follow the position in the list, starting at 1; 0 means a dash.
        const place = list?.localName === "ol" ? [...list.children].indexOf(node) + 1 : 0;
        // Further lines of an item are indented by two blanks, which puts a nested list below its
        // item.
        const words = tidy(inner()).replace(/\n+/g, "\n  ");
        return words && `\n${place ? `${place}.` : "-"} ${words}`;
      }
      case "ul":
      case "ol":
        return `\n${inner()}\n\n`;
      case "table":
        return tableOf(node as HTMLTableElement) ?? `\n\n${inner()}\n\n`;
    }
    if (BLOCKS.test(style.display)) return `\n\n${inner()}\n\n`;
    return inner();
  }

  function textOfAll(node: Node): string {
    return node.textContent ?? "";
  }

  /** A table as text; nothing for one that only arranges the page. */
  function tableOf(table: HTMLTableElement): string | undefined {
    const rows = [...table.rows].map((row) =>
      [...row.cells].map((cell) => oneLine(textOf(cell)).replace(/\|/g, "\\|")),
    );
    const width = Math.max(0, ...rows.map((row) => row.length));
    // A single row or column, or a table inside, counts as mere arrangement, and the caller then
    // writes the content as a block.
    if (rows.length < 2 || width < 2 || table.querySelector("table")) return undefined;
    // Short rows are filled up: at width 3, a row of a and b gets an empty third cell.
    const lines = rows.map((row) => `| ${[...row, ...Array(width - row.length).fill("")].join(" | ")} |`);
    // Markdown needs this divider below the first row, which thereby becomes the header.
    lines.splice(1, 0, `|${" --- |".repeat(width)}`);
    return `\n\n${lines.join("\n")}\n\n`;
  }

  const { body, title, contentType: type } = document;
  if (!body) return { title, type, markdown: "" };
  const isText = !/html/.test(type);
  if (isText) return { title, type, markdown: body.textContent?.trim() ?? "" };
  const whole = tidy(textOf(body));
  // headers and sidebars go, where the page says what it is about
  const main = document.querySelectorAll("main, [role=main], article");
  const best = main.length > 0 ? tidy(textOf(main[0]!)) : "";
  // With 3000 characters in the whole, a main part of 1200 is taken alone, but one of 900 isn't,
  // as too much would be lost.
  return { title: oneLine(title), type, markdown: best.length > whole.length / 3 ? best : whole };
}
