import { groundOfElement, groundOfPage, type Ink, inkOn, isVisible, PLAIN_INK } from "./inks.ts";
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
  const paper = groundOfPage(next, theme);
  if (!paper) return next;
  const elements = page.elements.map((element, at) => {
    // most colours are seen on the page itself: what lies between is asked for the others alone
    let grounds: (string | undefined)[] | undefined;
    const groundsNow = () =>
      (grounds ??= [page, next].map((sheet) =>
        groundOfElement(element, page.elements.slice(0, at), sheet, theme),
      ));
    const isLost = (color: string) => {
      if (isVisible(color, paper)) return false;
      const [before, after] = groundsNow();
      return after !== undefined && !isVisible(color, after) && (!before || isVisible(color, before));
    };
    return inInk(element, isLost, () => inkOn(groundsNow()[1], theme));
  });
  return { ...next, elements };
}

function inInk(element: SlideElement, isLost: (color: string) => boolean, inkFor: () => Ink): SlideElement {
  switch (element.type) {
    case "text": {
      if (!isLost(element.defaultColor)) return element;
      const { color, key } = inkFor();
      const { defaultColorThemeKey: _key, ...rest } = element;
      return { ...rest, defaultColor: color, ...(key && { defaultColorThemeKey: key }) };
    }
    case "shape": {
      if (!element.text || !isLost(element.text.defaultColor)) return element;
      const { color, key } = inkFor();
      const { defaultColorThemeKey: _key, ...text } = element.text;
      return {
        ...element,
        text: { ...text, defaultColor: color, ...(key && { defaultColorThemeKey: key }) },
      };
    }
    case "line": {
      if (!isLost(element.color)) return element;
      const { color, key } = inkFor();
      const { colorThemeKey: _key, ...rest } = element;
      return { ...rest, color, ...(key && { colorThemeKey: key }) };
    }
    case "chart":
      return isLost(element.textColor ?? PLAIN_INK) ? { ...element, textColor: inkFor().color } : element;
    case "table": {
      const isCellLost = ({ style }: (typeof element.data)[0][0]) =>
        !style?.bgColor && isLost(style?.color ?? PLAIN_INK);
      const lost = new Set(element.data.flat().filter(isCellLost));
      if (lost.size === 0) return element;
      const { color, key } = inkFor();
      const data = element.data.map((row) =>
        row.map((cell) =>
          lost.has(cell) ? { ...cell, style: { ...cell.style, color, colorThemeKey: key ?? "" } } : cell,
        ),
      );
      return { ...element, data };
    }
    case "latex": {
      if (!element.latex || !isLost(element.color ?? PLAIN_INK)) return element;
      const { rasterSrc: _picture, ...rest } = element;
      return { ...rest, color: inkFor().color };
    }
    default:
      return element;
  }
}
