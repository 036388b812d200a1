/*
 * Draws groups of small buttons that pick a colour: named ones from the caller, those of the
 * deck's theme, and those already used in the deck. The groups share one frame and one button.
 * None of them remembers a choice: the chosen value comes in as a prop, and a click goes out
 * through onChoose.
 */
import { Check } from "lucide-react";
import { type ReactNode, useState } from "react";
import { useTranslation } from "react-i18next";
import { normalizeHexColor, resolveThemeColor, type ThemeColorKey } from "#protocol/slides/themeColors.ts";
import { useDeck, useSlideEditorStore } from "../../store/deckScope.tsx";
import { type NamedColor, THEME_SLOTS } from "./textColors.ts";
import { usedColors } from "./usedColors.ts";

export interface SwatchesProps {
  title: string;
  colors: readonly NamedColor[];
  /** The chosen colour; "" when there is none. */
  chosen: string;
  /**
   * Gets the colour just as the list has it.
   */
  onChoose: (color: string) => void;
}

export function ColorSwatches({ title, colors, chosen, onChoose }: SwatchesProps) {
  const { t } = useTranslation();
  // If normalizing gives nothing, the value is compared as it stands, so one that isn't a hex
  // colour can still match its swatch.
  const current = normalizeHexColor(chosen) ?? chosen;
  return (
    <SwatchGroup title={title}>
      {colors.map(({ name, color }) => (
        <Swatch
          key={name}
          label={t(name)}
          color={color}
          isChosen={color === current}
          onClick={() => onChoose(color)}
        />
      ))}
    </SwatchGroup>
  );
}

export interface ThemeSwatchesProps {
  /**
   * The name of a slot, not a colour; it is put in lower case before it is compared.
   */
  chosen: string | null | undefined;
  /**
   * Gets the slot together with the colour that it has in the present theme.
   */
  onChoose: (slot: ThemeColorKey, color: string) => void;
}

/** The deck's own colours, which change with its theme. */
export function ThemeSwatches({ chosen, onChoose }: ThemeSwatchesProps) {
  const { t } = useTranslation();
  const theme = useSlideEditorStore((deck) => deck.presentation?.theme);
  // Slots for which the theme yields no colour are dropped, so each swatch has something to show.
  const slots = THEME_SLOTS.flatMap(({ slot, name }) => {
    const color = resolveThemeColor(slot, theme);
    return color ? [{ slot, name, color }] : [];
  });
  // Without this, a title would stand above an empty group.
  if (slots.length === 0) return null;
  return (
    <SwatchGroup title={t("kivslide:color.themeColors")}>
      {slots.map(({ slot, name, color }) => (
        <Swatch
          key={slot}
          label={t(name)}
          color={color}
          isChosen={slot === chosen?.toLowerCase()}
          onClick={() => onChoose(slot, color)}
        />
      ))}
    </SwatchGroup>
  );
}

/** How many used colours show: two rows of them. */
const MOST_USED = 16;

/** The colours that somebody has already taken in this deck, as it was when the choice opened. */
export function UsedSwatches({ chosen, onChoose }: Pick<SwatchesProps, "chosen" | "onChoose">) {
  const { t } = useTranslation();
  const { store } = useDeck();
  // The initializer runs once per mounting, and getState doesn't subscribe, so the swatches keep
  // their places while colours are tried out, and the pages aren't searched at each render.
  const [colors] = useState(() => usedColors(store.getState().presentation?.pages ?? [], MOST_USED));
  if (colors.length === 0) return null;
  // A value that can't be normalized matches no swatch here.
  const current = normalizeHexColor(chosen);
  return (
    <SwatchGroup title={t("kivslide:colorPicker.documentColors")}>
      {colors.map((color) => (
        <Swatch
          key={color}
          label={color}
          color={color}
          isChosen={color === current}
          onClick={() => onChoose(color)}
        />
      ))}
    </SwatchGroup>
  );
}

/**
 * The title is given twice, as visible words and as the name of the group for screen readers.
 */
function SwatchGroup({ title, children }: { title: string; children: ReactNode }) {
  return (
    <div role="group" aria-label={title}>
      <div className="mb-1 text-xs font-semibold text-muted">{title}</div>
      <div className="flex flex-wrap gap-1">{children}</div>
    </div>
  );
}

interface SwatchProps {
  label: string;
  color: string;
  isChosen: boolean;
  onClick: () => void;
}

/**
 * Fills a swatch that has no colour: 4px of nothing, then a 1px line, repeated diagonally.
 */
const STRIPES = "repeating-linear-gradient(135deg, transparent 0 4px, hsl(var(--border-strong)) 4px 5px)";

const Swatch = ({ label, color, isChosen, onClick }: SwatchProps) => (
  <button
    type="button"
    title={label}
    aria-label={label}
    aria-pressed={isChosen}
    // the words stay selected
    onMouseDown={(event) => event.preventDefault()}
    onClick={onClick}
    style={{ background: color || STRIPES, color: isLight(color) ? "#000000" : "#ffffff" }}
    className="grid size-5 place-items-center rounded-[4px] border border-line forced-color-adjust-none"
  >
    {isChosen && <Check size={12} strokeWidth={3} aria-hidden />}
  </button>
);

/**
 * Weighs the first three pairs of hex digits as red, green and blue, so it needs six digits.
 * #ff0000 gives 0.299 × 255, about 76, and gets a white check; #ffff00 gives about 226 and gets a
 * black one. Without any pairs the channels default to 255, so the stripes count as light.
 */
function isLight(color: string): boolean {
  const [red = 255, green = 255, blue = 255] =
    color.match(/[\da-f]{2}/gi)?.map((pair) => parseInt(pair, 16)) ?? [];
  return 0.299 * red + 0.587 * green + 0.114 * blue > 150;
}
