/*
 * Joins a number field to a list of presets that opens when the field gets the focus or its arrow
 * is pressed. Typed and chosen numbers both go out through `onChange`; the caller holds the value,
 * and only whether the list is open is kept here. The keyboard focus is meant to stay in the input
 * throughout, so the buttons refuse the mouse's focus and the list takes none when it opens or
 * closes.
 */
import { ChevronDown } from "lucide-react";
import { useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { cx } from "#src/ui/className.ts";
import { NumberField, type NumberFieldProps } from "#src/ui/numberField.tsx";
import { Popover, PopoverAnchor, PopoverContent } from "#src/ui/popover.tsx";

/**
 * `value` is also the row's React key, so no two presets of a list may share it.
 */
interface NumberPreset {
  value: number;
  label: string;
}

export interface NumberComboFieldProps extends Pick<
  NumberFieldProps,
  "min" | "max" | "step" | "placeholder" | "aria-label" | "boxClassName"
> {
  /**
   * With no value, the comparison with a preset runs against NaN, which is never close to
   * anything, so no row is marked.
   */
  value: number | undefined;
  /** Called with the new number; with nothing when the person has emptied the field. */
  onChange: (value: number | undefined) => void;
  presets: readonly NumberPreset[];
  /** The number's unit. */
  suffix?: string;
}

/**
 * Fractions that were calculated rarely match exactly: 0.1 + 0.2 still marks a preset of 0.3.
 */
const SAME = 0.001;
/**
 * In pixels. The row height has to agree with the class `h-6.5` of the rows, and the 8 added below
 * is the list's padding. Two presets would need 60 and get 84, five get 138, ten would need 268
 * and get 160.
 */
const [ROW_HEIGHT, MIN_HEIGHT, MAX_HEIGHT] = [26, 84, 160];

/** A number that is typed or chosen from a list, which opens below the field. */
export function NumberComboField({ value, onChange, presets, suffix, ...rest }: NumberComboFieldProps) {
  const { t } = useTranslation("kivslide");
  const [isOpen, setOpen] = useState(false);
  const box = useRef<HTMLDivElement>(null);
  const choose = (preset: number) => {
    onChange(preset);
    setOpen(false);
    // whoever types after all means another number
    box.current?.querySelector("input")?.select();
  };
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverAnchor>
        <div ref={box} className="flex shrink-0">
          <NumberField
            {...rest}
            value={value}
            onChange={onChange}
            onClear={() => onChange(undefined)}
            onFocus={() => setOpen(true)}
            trailing={
              <>
                {suffix}
                <button
                  type="button"
                  tabIndex={-1}
                  aria-label={t("property.choose", "选择")}
                  aria-expanded={isOpen}
                  className="-mr-1 flex size-5 items-center justify-center text-faint hover:text-foreground"
                  // the field keeps the keyboard
                  onMouseDown={(event) => event.preventDefault()}
                  onClick={() => setOpen(!isOpen)}
                >
                  <ChevronDown size={12} aria-hidden />
                </button>
              </>
            }
          />
        </div>
      </PopoverAnchor>
      <PopoverContent
        className="w-24 p-1"
        style={{ height: Math.max(MIN_HEIGHT, Math.min(MAX_HEIGHT, presets.length * ROW_HEIGHT + 8)) }}
        onOpenAutoFocus={(event) => event.preventDefault()}
        onCloseAutoFocus={(event) => event.preventDefault()}
        onInteractOutside={(event) => {
          // The field lies outside the list, so a press on it would count as leaving and close the
          // list. The arrow lies there too and does its own opening and closing.
          if (box.current?.contains(event.target as Node)) event.preventDefault();
        }}
      >
        {presets.map((preset) => (
          <button
            key={preset.value}
            type="button"
            tabIndex={-1}
            ref={Math.abs(preset.value - (value ?? NaN)) < SAME ? showInList : undefined}
            className={cx(
              "flex h-6.5 w-full items-center rounded-control px-2 hover:bg-hover",
              Math.abs(preset.value - (value ?? NaN)) < SAME && "bg-selected font-semibold",
            )}
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => choose(preset.value)}
          >
            {suffix ? `${preset.label} ${suffix}` : preset.label}
          </button>
        ))}
      </PopoverContent>
    </Popover>
  );
}

/**
 * React calls this with the row when it appears and with null when it goes. As one lasting
 * function it isn't called anew at each render, which would pull the list back while somebody
 * scrolls.
 */
const showInList = (row: HTMLElement | null) => row?.scrollIntoView({ block: "nearest" });
