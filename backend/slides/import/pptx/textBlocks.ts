import { roundTo } from "#protocol/slides/units.ts";
import { openTag } from "./html.ts";

/** A paragraph on its way into HTML. */
export interface Block {
  style: string;
  content: string;
  /** How deep it lies within its list. */
  level: number;
  /** Points from the left edge. */
  margin: number;
  list: { tag: "ul" | "ol"; attributes: Record<string, string> } | undefined;
}

/** Paragraphs that follow each other in lists become these lists, one within the other. */
export function writeBlocks(blocks: readonly Block[]): string {
  const open: { level: number; margin: number; tag: string; kind: string }[] = [];
  let html = "";
  const close = () => void (html += `</li></${open.pop()!.tag}>`);
  for (const { style, content, level, margin, list } of blocks) {
    const paragraph = `${openTag("p", style ? { style } : {})}${content}</p>`;
    if (!list) {
      while (open.length > 0) close();
      html += paragraph;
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
      const inset = margin - (around?.margin ?? 0);
      const mark = list.attributes["data-bullet-char"];
      const looks = [
        // lists within lists have another mark unless the file says so
        !mark && list.tag === "ul" && around && "list-style-type: disc",
        mark && !/["\\;<>(){}@]/.test(mark) && `list-style-type: "${mark} "`,
        inset > 0 && `padding-left: ${roundTo(inset, 2)}pt`,
      ].filter(Boolean);
      html += openTag(list.tag, { ...list.attributes, ...(looks.length > 0 && { style: looks.join("; ") }) });
      open.push({ level, margin, tag: list.tag, kind });
    }
    html += `<li>${paragraph}`;
  }
  while (open.length > 0) close();
  return html;
}
