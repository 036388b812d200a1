import { groundOfElement, groundOfPage, type Ink, inkOn, isVisible, PLAIN_INK } from "./inks.ts";
import type { SlideBackground, SlideElement, SlidePage, SlideTheme } from "./model.ts";
import { isSame } from "./same.ts";
import { inTheme } from "./themeNames.ts";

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
  const groundBefore = (element: SlideElement, at: number) =>
    groundOfElement(element, page.elements.slice(0, at), page, theme);
  return { ...next, elements: seenOn(next, page.elements, theme, { groundBefore }) };
}

/** A page as it looks in a deck with another theme. */
export function pageInTheme(page: SlidePage, before: SlideTheme, theme: SlideTheme): SlidePage {
  if (isSame(before, theme)) return page;
  const own = inTheme(page, before, theme);
  const { elements, masterElements } = own;
  return {
    ...own,
    elements: seenOn(own, elements, theme),
    ...(masterElements && { masterElements: seenOn(own, masterElements, theme) }),
  };
}

interface Arrival {
  /** The elements that lie there already. */
  beneath?: readonly SlideElement[];
  /** Whatever couldn't be seen there either stays as it is. */
  groundBefore?(element: SlideElement, at: number): string | undefined;
}

/** Elements as they come to lie on a page, with words and lines in a colour that is seen there. */
export function seenOn(
  page: Pick<SlidePage, "background">,
  elements: readonly SlideElement[],
  theme: SlideTheme,
  { beneath = [], groundBefore }: Arrival = {},
): SlideElement[] {
  const paper = groundOfPage(page, theme);
  if (!paper) return [...elements];
  return elements.map((element, at) => {
    // another background is lost on those alone that it doesn't let see: what lies between is asked for few
    let ground: { now: string | undefined; before: string | undefined } | undefined;
    const grounds = () =>
      (ground ??= {
        now: groundOfElement(element, [...beneath, ...elements.slice(0, at)], page, theme),
        before: groundBefore?.(element, at),
      });
    const isLost = (color: string) => {
      if (groundBefore && isVisible(color, paper)) return false;
      const { now, before } = grounds();
      return now !== undefined && !isVisible(color, now) && (!before || isVisible(color, before));
    };
    return inInk(element, isLost, () => inkOn(grounds().now, theme));
  });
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
