const TAG = /<(\/?)([a-z][a-z\d-]*)(?:"[^"]*"|'[^']*'|[^"'>])*>/gi;
const BLOCKS = "p ul ol h1 h2 h3 h4 h5 h6 blockquote pre table div label".split(" ");
const WITHOUT_END = "br hr img input col wbr".split(" ");

/**
 * Puts the words of list items into paragraphs, where editors write them. Of an item that holds a list beside its words,
 * files for other programs would else get only that list.
 */
export function withItemParagraphs(html: string): string {
  if (!/<li[\s>]/i.test(html)) return html;
  const open = new Array<string>();
  /** How deep the item lies in which a paragraph of ours is open. */
  let ours = -1;
  let read = 0;
  let written = "";
  const begin = () => {
    if (open.at(-1) !== "li" || ours >= 0) return;
    written += "<p>";
    ours = open.length - 1;
  };
  const end = () => {
    if (ours >= 0) written += "</p>";
    ours = -1;
  };
  /** What was left open in there ends with it. */
  const leave = (depth: number) => {
    if (ours >= depth) end();
    open.length = depth;
  };

  for (const match of html.matchAll(TAG)) {
    const [tag, slash, letters = ""] = match;
    const name = letters.toLowerCase();
    const words = html.slice(read, match.index);
    read = match.index + tag.length;
    if (words.trim()) begin();
    written += words;
    if (slash) {
      if (open.includes(name)) leave(open.lastIndexOf(name));
    } else {
      if (name === "li" && open.at(-1) === "li") leave(open.length - 1);
      else if (BLOCKS.includes(name)) end();
      else if (name !== "li") begin();
      if (!WITHOUT_END.includes(name)) open.push(name);
    }
    written += tag;
  }
  return written + html.slice(read);
}
