import { PERSIST_KEY_ALIASES, PERSIST_KEYS } from "#src/services/persist.ts";

/** The font of a table, for this person on this computer. */
export interface TableAppearance {
  style: (typeof FONT_STYLES)[number];
  weight: (typeof FONT_WEIGHTS)[number];
  /** The size of letters, in pixels. */
  size: (typeof FONT_SIZES)[number];
}

export const FONT_STYLES = ["system", "serif", "mono", "rounded"] as const;
export const FONT_WEIGHTS = ["thin", "regular", "medium", "semibold"] as const;
export const FONT_SIZES = [12, 13, 14, 16] as const;

/** The fonts of each style; empty: that of the window. Each also has Chinese letters. */
const FAMILIES: Record<TableAppearance["style"], string> = {
  system: "",
  serif: 'Georgia, "Noto Serif", "Noto Serif CJK SC", "Songti SC", SimSun, serif',
  mono: '"JetBrains Mono", ui-monospace, Menlo, Consolas, "Noto Sans Mono CJK SC", monospace',
  rounded:
    'ui-rounded, "SF Pro Rounded", Nunito, Quicksand, "Yuanti SC", "Hiragino Maru Gothic ProN", sans-serif',
};
const WEIGHTS: Record<TableAppearance["weight"], number> = {
  thin: 300,
  regular: 400,
  medium: 500,
  semibold: 600,
};
const HEAVIEST_HEADER = 700;

/** Whatever was stored: what isn't offered is as in a table without a font of its own. */
export function normalizeTableAppearance(stored: {
  style?: unknown;
  weight?: unknown;
  size?: unknown;
}): TableAppearance {
  const weight = stored.weight === "bold" ? "semibold" : stored.weight;
  return {
    style: FONT_STYLES.find((one) => one === stored.style) ?? "system",
    weight: FONT_WEIGHTS.find((one) => one === weight) ?? "regular",
    size: FONT_SIZES.find((one) => one === Number(stored.size)) ?? 12,
  };
}

/**
 * A table's fonts as variables of CSS. They stand on the element that shows it, so that two tables side by side keep
 * their own.
 */
export function tableFontVariables({ style, weight, size }: TableAppearance) {
  return {
    "--table-font-family": FAMILIES[style],
    "--table-font-weight": WEIGHTS[weight],
    "--table-header-font-weight": Math.min(HEAVIEST_HEADER, WEIGHTS[weight] + 200),
    "--table-font-size": `${size}px`,
  };
}

/** The font that older versions had for all tables. */
export function readLegacyTableFontPrefs(): TableAppearance {
  const keys = [PERSIST_KEYS.ui, ...Object.keys(PERSIST_KEY_ALIASES)];
  for (const key of keys.filter(
    (one) => one === PERSIST_KEYS.ui || PERSIST_KEY_ALIASES[one] === PERSIST_KEYS.ui,
  )) {
    try {
      const stored = JSON.parse(localStorage.getItem(key) ?? "null") as Record<string, unknown> | null;
      const { tableFontStyle, tableFontWeight, tableFontSize } = (stored?.["state"] ??
        stored ??
        {}) as Record<string, unknown>;
      if (tableFontStyle || tableFontWeight || tableFontSize)
        return normalizeTableAppearance({
          style: tableFontStyle,
          weight: tableFontWeight,
          size: tableFontSize,
        });
    } catch {
      // a broken record says nothing
    }
  }
  return normalizeTableAppearance({});
}
