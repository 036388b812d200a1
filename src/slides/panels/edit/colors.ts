import { colorWithOpacity } from "#protocol/slides/appearance.ts";
import { normalizeHexColor } from "#protocol/slides/themeColors.ts";

export { opacityOf } from "#protocol/slides/appearance.ts";

const BLACK = "#000000";

/** "#" and six digits of any colour, for pickers; black for what can't be read. */
export const toHexColor = (value: string | undefined): string => normalizeHexColor(value?.trim()) ?? BLACK;

/** The same colour, more or less of which shows through. */
export const withOpacity = (color: string | undefined, opacity: number): string =>
  colorWithOpacity(toHexColor(color), opacity);
