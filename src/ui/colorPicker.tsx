import { labelled } from "#src/services/phrases.ts";
import { type CSSProperties, type ReactNode, useState } from "react";
import { cx } from "./className.ts";
import {
  colorWithOpacity,
  hexToHsv,
  type Hsv,
  hsvToHex,
  normalizeHexColor,
  normalizeHexPanel,
} from "./colors.ts";
import { ShadeArea } from "./colors/shadeArea.tsx";
import { CONTROL_BOX, Input } from "./input.tsx";
import { useKitTexts } from "./kitTexts.ts";
import { Popover, PopoverContent, PopoverTrigger } from "./popover.tsx";
import { Slider } from "./slider.tsx";

export interface ColorPickerProps {
  /** A hex colour; nothing while none is chosen. */
  color: string | undefined;
  /** How much the colour covers, from 0 to 1. */
  opacity?: number;
  /** The opacity comes only with `showOpacity`. */
  onChange: (color: string, opacity?: number) => void;
  showOpacity?: boolean;
  /** Whether only the colour shows, without its value beside it. */
  small?: boolean;
  /** What is being coloured. */
  "aria-label"?: string;
  disabled?: boolean;
  className?: string;
  /** Further colours to choose from, such as those of a theme. */
  children?: ReactNode;
}

/** A button in the colour it stands for; it opens the choice of another. */
export function ColorPicker({
  color,
  opacity = 1,
  small = false,
  disabled,
  className,
  children,
  ...rest
}: ColorPickerProps) {
  const t = useKitTexts();
  const hex = color && normalizeHexColor(color);
  const label = rest["aria-label"] ?? t("colorPicker.open");
  return (
    <Popover>
      <PopoverTrigger>
        <button
          type="button"
          disabled={disabled}
          aria-label={hex ? labelled(label, hex) : label}
          className={cx(
            CONTROL_BOX,
            "inline-flex h-7 shrink-0 items-center gap-2 p-1 disabled:opacity-50",
            small ? "w-7" : "pr-2",
            className,
          )}
        >
          <span
            style={swatch(hex, opacity)}
            className="h-full min-w-4.5 flex-1 rounded-[3px] border forced-color-adjust-none border-line"
          />
          {!small && <span className="font-mono text-sm uppercase">{hex ?? "—"}</span>}
        </button>
      </PopoverTrigger>
      <PopoverContent aria-label={label} className="flex w-60 flex-col gap-3">
        {children}
        <ColorPanel color={hex ?? "#000000"} opacity={opacity} {...rest} />
      </PopoverContent>
    </Popover>
  );
}

type ColorPanelProps = Pick<ColorPickerProps, "onChange" | "showOpacity"> & {
  color: string;
  opacity: number;
};

function ColorPanel({ color, opacity, onChange, showOpacity = false }: ColorPanelProps) {
  const t = useKitTexts();
  // black and white have no hue and grey no saturation: the position is kept beside the colour it gives
  const [position, setPosition] = useState(() => hexToHsv(color));
  const shown = hsvToHex(position) === color ? position : hexToHsv(color);

  const report = (hex: string, nextOpacity = opacity) =>
    showOpacity ? onChange(hex, nextOpacity) : onChange(hex);
  const moveTo = (next: Hsv) => {
    setPosition(next);
    report(hsvToHex(next));
  };
  return (
    <div className="flex flex-col gap-2.5">
      <ShadeArea color={shown} onChange={moveTo} />
      <Slider
        title={t("colorPicker.hue")}
        max={360}
        value={Math.round(shown.h)}
        onChange={(h) => moveTo({ ...shown, h })}
        trackStyle={{ background: RAINBOW }}
      />
      {showOpacity && (
        <Slider
          title={t("colorPicker.opacity")}
          value={Math.round(opacity * 100)}
          onChange={(percent) => report(color, percent / 100)}
          trackStyle={{ background: `linear-gradient(to right, transparent, ${color}), ${CHECKS}` }}
        />
      )}
      <HexField color={color} onCommit={report} />
      <div role="group" aria-label={t("colorPicker.presets")} className="grid grid-cols-10 gap-1">
        {PRESETS.map((preset) => (
          <button
            key={preset}
            type="button"
            aria-label={preset}
            aria-pressed={preset === color}
            onClick={() => report(preset)}
            style={{ background: preset }}
            className="aspect-square rounded-[3px] border border-line forced-color-adjust-none aria-pressed:ring-2 aria-pressed:ring-ring"
          />
        ))}
      </div>
    </div>
  );
}

/** Takes a colour with or without its "#"; anything else goes back to what was there. */
function HexField({ color, onCommit }: { color: string; onCommit: (color: string) => void }) {
  const t = useKitTexts();
  /** What the person types; nothing while nobody does: then the field follows the colour. */
  const [typed, setTyped] = useState<string>();
  const commit = () => {
    const hex = typed && normalizeHexPanel(typed);
    setTyped(undefined);
    if (hex && hex !== color) onCommit(hex);
  };
  return (
    <Input
      size="small"
      aria-label={t("colorPicker.hex")}
      value={typed ?? color}
      spellCheck={false}
      onChange={({ target }) => {
        setTyped(target.value);
        // whole, it shows at once as every other choice here does
        if (/^#?[\da-f]{6}$/i.test(target.value)) onCommit(normalizeHexPanel(target.value)!);
      }}
      onBlur={commit}
      onEnter={commit}
      className="font-mono uppercase"
    />
  );
}

const CHECKS = "repeating-conic-gradient(#bbb 0 25%, #fff 0 50%) 0 0 / 8px 8px";
const RAINBOW = "linear-gradient(to right, #f00, #ff0, #0f0, #0ff, #00f, #f0f, #f00)";

/** A colour over a chequered ground, so that a see-through one looks like one. */
function swatch(hex: string | undefined, opacity: number): CSSProperties {
  if (!hex) return { background: CHECKS };
  const color = colorWithOpacity(hex, opacity);
  return { background: `linear-gradient(${color}, ${color}), ${CHECKS}` };
}

const PRESETS = [
  "#000000",
  "#4a4a4a",
  "#9b9b9b",
  "#d9d9d9",
  "#ffffff",
  "#7a4a2b",
  "#c0392b",
  "#e67e22",
  "#f1c40f",
  "#8bc34a",
  "#27ae60",
  "#16a085",
  "#3498db",
  "#2b5fb8",
  "#5b4fc4",
  "#8e44ad",
  "#d6508f",
  "#f8b4b4",
  "#b5dfc3",
  "#b3d4f5",
];
