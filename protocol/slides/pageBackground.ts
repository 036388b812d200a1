import { groundOfElement, type Ink, inkOn, isVisible } from "./inks.ts";
import type { SlideBackground, SlideElement, SlidePage, SlideTheme } from "./model.ts";

/**
 * The page with another background. Words and lines that would be lost on it get a colour in which they are seen; all that
 * is seen there anyway stays as somebody has chosen it.
 */
export function withBackground(
  page: SlidePage,
  background: SlideBackground | undefined,
  theme: SlideTheme,
): SlidePage {
  const { background: _before, ...rest } = page;
  const next: SlidePage = background ? { ...rest, background } : rest;
  const elements = page.elements.map((element, at) => {
    const beneath = page.elements.slice(0, at);
    const [before, after] = [page, next].map((each) => groundOfElement(element, beneath, each, theme));
    if (!after || before === after) return element;
    const isLost = (color: string) => !isVisible(color, after) && (!before || isVisible(color, before));
    return inInk(element, isLost, inkOn(after, theme));
  });
  return { ...next, elements };
}

/** Charts and tables have it where they say nothing. */
const PLAIN = "#333333";

function inInk(element: SlideElement, isLost: (color: string) => boolean, ink: Ink): SlideElement {
  const { color, key } = ink;
  switch (element.type) {
    case "text": {
      if (!isLost(element.defaultColor)) return element;
      const { defaultColorThemeKey: _key, ...rest } = element;
      return { ...rest, defaultColor: color, ...(key && { defaultColorThemeKey: key }) };
    }
    case "shape": {
      if (!element.text || !isLost(element.text.defaultColor)) return element;
      const { defaultColorThemeKey: _key, ...text } = element.text;
      return {
        ...element,
        text: { ...text, defaultColor: color, ...(key && { defaultColorThemeKey: key }) },
      };
    }
    case "line": {
      if (!isLost(element.color)) return element;
      const { colorThemeKey: _key, ...rest } = element;
      return { ...rest, color, ...(key && { colorThemeKey: key }) };
    }
    case "chart":
      return isLost(element.textColor ?? PLAIN) ? { ...element, textColor: color } : element;
    case "table": {
      const isCellLost = ({ style }: (typeof element.data)[0][0]) =>
        !style?.bgColor && isLost(style?.color ?? PLAIN);
      if (!element.data.flat().some(isCellLost)) return element;
      const data = element.data.map((row) =>
        row.map((cell) =>
          isCellLost(cell) ? { ...cell, style: { ...cell.style, color, colorThemeKey: key ?? "" } } : cell,
        ),
      );
      return { ...element, data };
    }
    case "latex": {
      if (!element.latex || !isLost(element.color ?? PLAIN)) return element;
      const { rasterSrc: _picture, ...rest } = element;
      return { ...rest, color };
    }
    default:
      return element;
  }
}
