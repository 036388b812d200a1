import { type KeyboardEvent, useState } from "react";
import { withDecimalPoints } from "#protocol/tables/numberText.ts";
import { evaluateExpression } from "./expression.ts";
import { typedKey } from "./ime.ts";
import { Input, type InputProps } from "./input.tsx";

export interface NumberFieldProps extends Omit<
  InputProps,
  "value" | "defaultValue" | "onChange" | "type" | "min" | "max" | "step" | "onEnter" | "onEscape"
> {
  value: number | undefined;
  onChange: (value: number) => void;
  /** Where there may be no number: the person has emptied the field. Without it the last one comes back. */
  onClear?: () => void;
  /** False where the number is an answer: there "-3" is one, and no change by three. */
  takesChanges?: boolean;
  min?: number;
  max?: number;
  /** What an arrow key adds; ten times as much with Shift. */
  step?: number;
}

/** A number that may be typed as a small calculation: "120/3", "50%", "+8". */
export function NumberField({
  value,
  onChange,
  onClear,
  takesChanges = true,
  min = -Infinity,
  max = Infinity,
  step = 1,
  onBlur,
  onKeyDown,
  ...rest
}: NumberFieldProps) {
  /** Nothing while nobody is typing: then the field follows its value. */
  const [typed, setTyped] = useState<string>();

  const change = (next: number | undefined) => {
    setTyped(undefined);
    if (next === undefined || Number.isNaN(next)) return;
    const bounded = Math.min(max, Math.max(min, withoutNoise(next)));
    if (Number.isFinite(bounded) && bounded !== value) onChange(bounded);
  };
  const read = (text: string) => {
    // "-5" corrected to "-6" is a new number, not a change by six
    const isNegativeEdited = value !== undefined && value < 0 && text.trim().startsWith("-");
    return evaluateExpression(withDecimalPoints(text), takesChanges && !isNegativeEdited ? value : undefined);
  };
  const commit = () => {
    if (typed !== undefined) change(read(typed));
    if (typed?.trim() === "") onClear?.();
  };
  const stepByKey = (event: KeyboardEvent<HTMLInputElement>) => {
    onKeyDown?.(event);
    const direction = { ArrowUp: 1, ArrowDown: -1 }[typedKey(event) ?? ""];
    if (!direction || event.defaultPrevented) return;
    event.preventDefault();
    const from = (typed === undefined ? value : read(typed)) ?? 0;
    change(from + direction * step * (event.shiftKey ? 10 : 1));
  };
  return (
    <Input
      {...rest}
      inputMode="decimal"
      autoComplete="off"
      value={typed ?? value ?? ""}
      onChange={(event) => setTyped(event.target.value)}
      onKeyDown={stepByKey}
      onEnter={commit}
      onEscape={() => setTyped(undefined)}
      onBlur={(event) => {
        commit();
        onBlur?.(event);
      }}
    />
  );
}

/** 0.1 + 0.2 is 0.3 to the person who typed it. */
function withoutNoise(value: number): number {
  return Number(value.toPrecision(12));
}
