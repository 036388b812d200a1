import { colorWithOpacity } from "#protocol/slides/appearance.ts";
import { normalizeHexColor } from "#protocol/slides/themeColors.ts";

const BLACK = "#000000";

/** "#" and six digits of any colour, for pickers; black for what can't be read. */
export const toHexColor = (value: string | undefined): string => normalizeHexColor(value?.trim()) ?? BLACK;

/** Colours carry what shows through them; 1 when nothing does. */
export function opacityOf(color: string | undefined): number {
  const share = /^rgba\([^)]*,\s*([\d.]+)\s*\)$/i.exec(color?.trim() ?? "")?.[1];
  return share === undefined ? 1 : Math.min(1, Number(share));
}

/** The same colour, more or less of which shows through. */
export const withOpacity = (color: string | undefined, opacity: number): string =>
  colorWithOpacity(toHexColor(color), opacity);
