/*
 * Provides the pieces of which the property sections are built: a section with an optional switch,
 * a row with a label, and rows for a switch, a number, a font size, an opacity or a colour. Values
 * come in as props and changes go out through callbacks; none of these pieces keeps a value
 * itself. `ColorSetting` also reads the theme from the store, to offer its colours and to tell the
 * caller which of them was chosen.
 */
import { type ReactNode, useId } from "react";
import { useTranslation } from "react-i18next";
import { resolveThemeColor, type ThemeColorKey } from "#protocol/slides/themeColors.ts";
import { inPercent } from "#src/services/figures.ts";
import { cx } from "#src/ui/className.ts";
import { NumberField, type NumberFieldProps } from "#src/ui/numberField.tsx";
import { Slider } from "#src/ui/slider.tsx";
import { Switch } from "#src/ui/switch.tsx";
import { useSlideEditorStore } from "../../store/deckScope.tsx";
import { FONT_SIZES } from "../../text/fontSizes.ts";
import { ThemeSwatches, UsedSwatches } from "../../text/toolbar/colorSwatches.tsx";
import { ColorSwatch } from "../controls.tsx";
import { NumberComboField } from "../numberComboField.tsx";
import { opacityOf, toHexColor, withOpacity } from "./colors.ts";

/** The lines of which the panel is made: a name on the left, its control on the right. */

interface SettingSectionProps {
  /**
   * Without it there is no heading, and then no switch either, even if `onToggle` is given.
   */
  title?: string;
  /** Whether the thing is there, for one that can be missing: its settings show only while it is. */
  isOn?: boolean;
  onToggle?: (isOn: boolean) => void;
  children?: ReactNode;
}

/**
 * While the section is off, its children are not rendered at all, so any state they hold is lost
 * and begins anew when it is switched on.
 */
export function SettingSection({ title, isOn = true, onToggle, children }: SettingSectionProps) {
  return (
    <section
      aria-label={title}
      className="flex flex-col gap-2 border-t border-line px-3 py-2.5 first:border-t-0"
    >
      {title && (
        <div className="flex h-6 items-center">
          <h2 className="min-w-0 flex-1 truncate text-sm font-semibold">{title}</h2>
          {onToggle && <Switch size="sm" checked={isOn} aria-label={title} onCheckedChange={onToggle} />}
        </div>
      )}
      {isOn && children}
    </section>
  );
}

/**
 * The label is plain text and not tied to the control, so whoever puts a control in here has to
 * name it as well, as the rows below do. A long label is cut off and can be read in full from its
 * title.
 */
export function Setting({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="flex min-h-7 items-center gap-2">
      <span className="min-w-0 flex-1 truncate text-muted" title={label}>
        {label}
      </span>
      {children}
    </div>
  );
}

export const SwitchSetting = (props: { label: string; isOn: boolean; onChange: (isOn: boolean) => void }) => (
  <Setting label={props.label}>
    <Switch size="sm" checked={props.isOn} aria-label={props.label} onCheckedChange={props.onChange} />
  </Setting>
);

/**
 * The name and the width stand after the spread, so they win over what a caller passes; limits,
 * step and unit go through unchanged.
 */
export const NumberSetting = ({ label, ...field }: NumberFieldProps & { label: string }) => (
  <Setting label={label}>
    <NumberField {...field} aria-label={label} boxClassName="w-24" />
  </Setting>
);

const SIZES = FONT_SIZES.map((value) => ({ value, label: String(value) }));

interface FontSizeSettingProps {
  /**
   * May be undefined; the 14 in the field is then a placeholder only and not a size that is set.
   */
  points: number | undefined;
  /** Called with the new size; with nothing when the person has emptied the field. */
  onChange: (points: number | undefined) => void;
}

export function FontSizeSetting({ points, onChange }: FontSizeSettingProps) {
  const { t } = useTranslation("kivslide");
  const label = t("property.style.shapeText.fontSize", "字号");
  return (
    <Setting label={label}>
      <NumberComboField
        aria-label={label}
        boxClassName="w-24"
        value={points}
        presets={SIZES}
        min={1}
        max={400}
        placeholder="14"
        suffix="pt"
        onChange={onChange}
      />
    </Setting>
  );
}

/** Chooses how much of an element is seen, in percent. */
export const OpacitySetting = (props: {
  label: string;
  /**
   * Goes from 0, not seen at all, to 1 in steps of 0.01; only the text beside the slider is in
   * percent.
   */
  value: number;
  onChange: (value: number) => void;
}) => (
  <Setting label={props.label}>
    <Slider
      title={props.label}
      min={0}
      max={1}
      step={0.01}
      value={props.value}
      onChange={props.onChange}
      className="w-24"
    />
    <span className="w-9 text-right text-sm text-muted tabular-nums">{inPercent(props.value)}</span>
  </Setting>
);

/**
 * The theme colours that get a button right in the row. `satisfies` checks the keys but keeps
 * their exact names as the type.
 */
const ACCENTS = ["accent1", "accent2", "accent3", "accent4"] as const satisfies ThemeColorKey[];

interface ColorSettingProps {
  label: string;
  color: string | undefined;
  /**
   * Key of the theme colour that is followed now. It marks the chosen swatch, and while it is set
   * no used colour is marked, even one that looks the same.
   */
  themeKey?: string | undefined;
  /** Sets the colour. With the key of a colour of the theme, it then follows that. */
  onChange: (color: string, themeKey?: ThemeColorKey) => void;
}

/** A colour of the deck by one press, or any other. How much shows through it stays. */
export function ColorSetting({ label, color, themeKey, onChange }: ColorSettingProps) {
  const { t } = useTranslation("kivslide");
  // Names the group by its visible label; the id has to be unique because a panel may hold several
  // of these rows.
  const id = useId();
  const theme = useSlideEditorStore((deck) => deck.presentation?.theme);
  // Taken from the present colour and put on whatever is chosen next, by each of the four ways to
  // choose below. Without that, a half transparent fill would turn solid with a new colour.
  const opacity = opacityOf(color);
  return (
    <div role="group" aria-labelledby={id} className="flex min-h-7 items-center gap-1.5">
      <span id={id} className="min-w-0 flex-1 truncate text-muted">
        {label}
      </span>
      {ACCENTS.map((key) => {
        const own = resolveThemeColor(key, theme);
        // A key for which the theme gives no colour gets no button.
        if (!own) return null;
        const name = `${t(`color.${key}`)} · ${own}`;
        // Passes the key along with the colour. The free colour and the used ones below pass none,
        // so a caller that stores both, as the line settings do, writes undefined for the key and
        // the element no longer follows the theme.
        return (
          <button
            key={key}
            type="button"
            title={name}
            aria-label={name}
            aria-pressed={themeKey === key}
            style={{ background: own }}
            className={cx(
              "size-4.5 shrink-0 rounded-full forced-color-adjust-none",
              themeKey === key && "outline-2 outline-offset-2 outline-foreground",
            )}
            onClick={() => onChange(withOpacity(own, opacity), key)}
          />
        );
      })}
      <ColorSwatch
        title={label}
        value={toHexColor(color)}
        onChange={(next) => onChange(withOpacity(next, opacity))}
      >
        <ThemeSwatches chosen={themeKey} onChoose={(key, own) => onChange(withOpacity(own, opacity), key)} />
        <UsedSwatches
          chosen={themeKey ? "" : toHexColor(color)}
          onChoose={(used) => onChange(withOpacity(used, opacity))}
        />
      </ColorSwatch>
    </div>
  );
}
