import { roundTo } from "#protocol/slides/units.ts";
import { openTag } from "./html.ts";

/** A paragraph on its way into HTML. */
export interface Block {
  style: string;
  content: string;
  /** The size of the block's letters, in points: no line is lower than they would be. */
  size: number;
  /** How deep the block lies within its list. */
  level: number;
  /** How far the block is from the left edge, in points. */
  margin: number;
  list: { tag: "ul" | "ol"; attributes: Record<string, string> } | undefined;
}

/** How much room a number takes, as a share of the letters' size. */
const NUMBER_ROOM = 1.2;

/** Paragraphs that follow each other in lists become these lists, one within the other. `usual` is the size of most words. */
export function writeBlocks(blocks: readonly Block[], usual: number): string {
  const open: { level: number; margin: number; tag: string; kind: string; size: number }[] = [];
  let html = "";
  const close = () => void (html += `</li></${open.pop()!.tag}>`);
  const sized = (size: number, around = usual) => size !== around && `font-size: ${roundTo(size, 2)}pt`;
  const start = (tag: string, ...looks: (string | false)[]) => {
    const style = looks.filter(Boolean).join("; ");
    return openTag(tag, style ? { style } : {});
  };
  for (const { style, content, size, level, margin, list } of blocks) {
    if (!list) {
      // one that stands further in belongs to the point above it, and the next one counts on
      while (open.length > 0 && open.at(-1)!.level >= level) close();
      const point = open.at(-1);
      const inset = Math.max(0, roundTo(margin - (point?.margin ?? 0), 2));
      const placed = point ? style.replace(/padding-left: [^;]+/, `padding-left: ${inset}pt`) : style;
      html += `${start("p", placed, sized(size, point?.size))}${content}</p>`;
      continue;
    }
    const kind = JSON.stringify(list);
    while (
      open.length > 0 &&
      (open.at(-1)!.level > level || (open.at(-1)!.level === level && open.at(-1)!.kind !== kind))
    )
      close();
    const around = open.at(-1);
    if (around?.level === level) html += "</li>";
    else {
      // numbers need more room than some files leave them, whose programs then move the words
      const room = list.tag === "ol" ? size * NUMBER_ROOM : 0;
      const inset = Math.max(margin - (around?.margin ?? 0), margin > 0 ? room : 0);
      const mark = list.attributes["data-bullet-char"];
      const looks = [
        // lists within lists have another mark unless the file says so
        !mark && list.tag === "ul" && around && "list-style-type: disc",
        mark && !/["\\;<>(){}@]/.test(mark) && `list-style-type: "${mark} "`,
        inset > 0 && `padding-left: ${roundTo(inset, 2)}pt`,
      ].filter(Boolean);
      html += openTag(list.tag, { ...list.attributes, ...(looks.length > 0 && { style: looks.join("; ") }) });
      open.push({ level, margin, tag: list.tag, kind, size });
    }
    open.at(-1)!.size = size;
    // its mark is as large as its words
    html += `${start("li", sized(size, open.at(-2)?.size))}${start("p", style)}${content}</p>`;
  }
  while (open.length > 0) close();
  return html;
}
