/**
 * The accent colours, as HSL triplets for the light and the dark look. This table is the only one: the build
 * puts it into the page's head, so that the right accent shows before any module has loaded.
 */
export const COLOR_SCHEMES = {
  blue: { light: "215 65% 52%", dark: "215 65% 62%" },
  teal: { light: "178 55% 42%", dark: "178 55% 55%" },
  orange: { light: "28 75% 52%", dark: "28 75% 60%" },
  rose: { light: "350 55% 52%", dark: "350 55% 62%" },
  slate: { light: "220 10% 42%", dark: "220 10% 60%" },
  violet: { light: "270 16% 38%", dark: "270 16% 55%" },
  sky: { light: "194 76% 50%", dark: "194 70% 58%" },
} as const;

export type ColorSchemeId = keyof typeof COLOR_SCHEMES;

export const DEFAULT_COLOR_SCHEME: ColorSchemeId = "orange";
