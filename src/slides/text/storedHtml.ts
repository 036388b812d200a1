import { DOMSerializer, type Node } from "@tiptap/pm/model";
import { hexOf } from "#protocol/slides/themeColors.ts";
import { withoutBulletStyle } from "../elements/text/bullets.ts";
import { storedFlow } from "../elements/text/flow.ts";
import { storedFontFamily } from "../elements/fonts.ts";

/** A text of an editor, as a deck keeps it: browsers write colours in their own way, and fonts are drawn by other names. */
export function storedHtml({ content, type }: Node): string {
  const holder = document.createElement("div");
  holder.append(DOMSerializer.fromSchema(type.schema).serializeFragment(content));
  for (const element of holder.querySelectorAll("[style]")) {
    const style = storedStyle(element.getAttribute("style")!);
    if (style) element.setAttribute("style", style);
    else element.removeAttribute("style");
  }
  const texts = document.createTreeWalker(holder, NodeFilter.SHOW_TEXT);
  // pages draw several spaces as one
  while (texts.nextNode()) {
    const text = texts.currentNode as Text;
    text.data = text.data.replace(/ (?= )/g, "\u00a0");
  }
  return holder.innerHTML;
}

const storedStyle = (style: string) =>
  hexColors(withoutBulletStyle(storedFlow(style)))
    .replace(/font-family:\s*([^;]+)/i, (_, families: string) => `font-family: ${storedFontFamily(families)}`)
    .replace(/;\s*$/, "");

/** "#ff0000" for "rgb(255, 0, 0)"; what shines through stays as it is. */
export const hexColors = (style: string): string =>
  style.replace(/\brgb\((\d+), ?(\d+), ?(\d+)\)/g, (_, ...channels: string[]) =>
    hexOf(channels.slice(0, 3).map(Number)),
  );
