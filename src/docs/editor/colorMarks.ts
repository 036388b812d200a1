import { Highlight } from "@tiptap/extension-highlight";
import { Color, TextStyle } from "@tiptap/extension-text-style";
import { isColor } from "#protocol/docs/addresses.ts";
import { type ColorSide as Side, nearestColor } from "#protocol/docs/colors.ts";
import { colorId } from "./selection/colors.ts";

/** Colours show as the theme needs them, and keep what was chosen for other programs. */

/** Other programs put all their words into elements with styles; only a colour is worth a mark. */
export const WordStyle = TextStyle.extend({
  parseHTML: () => [
    {
      tag: "span[style]",
      consuming: false,
      getAttrs: (element) => (readColor(element, "text") ? null : false),
    },
  ],
});

export const TextColor = Color.extend({
  addGlobalAttributes: () => [
    { types: ["textStyle"], attributes: { color: colorAttribute("text", (color) => `color: ${color}`) } },
  ],
});

export const BackgroundColor = Highlight.extend({
  addAttributes: () => ({
    color: colorAttribute("background", (color) => `background-color: ${color}; color: inherit`),
  }),
  parseHTML: () => [
    { tag: "mark" },
    {
      tag: "span[style*=background]",
      consuming: false,
      getAttrs: (element) => (readColor(element, "background") ? null : false),
    },
  ],
}).configure({ multicolor: true });

function colorAttribute(side: Side, styleOf: (color: string) => string) {
  return {
    default: null,
    parseHTML: (element: HTMLElement) => readColor(element, side),
    renderHTML: ({ color }: Record<string, unknown>) => {
      // it may have come past everything that cleans documents, and would bring any style along
      if (!isColor(color)) return {};
      const shown = colorId(side, nearestColor(side, color)) ?? "default";
      return { "data-color": color, "data-tint": shown, style: styleOf(color) };
    },
  };
}

function readColor(element: HTMLElement, side: Side): string | null {
  const own = element.getAttribute("data-color");
  if (own) return own;
  const color = side === "text" ? element.style.color : element.style.backgroundColor;
  return color ? nearestColor(side, color) : null;
}
