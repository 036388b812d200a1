import { type KeyboardEvent, useState } from "react";
import { decimalSign, typedNumber, withDecimalPoints, withoutGaps } from "#protocol/tables/numberText.ts";
import { getCurrentLanguage } from "#src/services/i18n.ts";
import { evaluateExpression } from "./expression.ts";
import { typedKey } from "./ime.ts";
import { Input, type InputProps } from "./input.tsx";

export interface NumberFieldProps extends Omit<
  InputProps,
  "value" | "defaultValue" | "onChange" | "type" | "min" | "max" | "step" | "onEnter" | "onEscape"
> {
  value: number | undefined;
  onChange: (value: number) => void;
  /** Called when the person has emptied a field in which there may be no number. Without it the last one comes back. */
  onClear?: () => void;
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
  min = -Infinity,
  max = Infinity,
  step = 1,
  onBlur,
  onKeyDown,
  ...rest
}: NumberFieldProps) {
  /** What the person types; nothing while nobody does: then the field follows its value. */
  const [typed, setTyped] = useState<string>();

  const change = (next = NaN) => {
    setTyped(undefined);
    const bounded = Math.min(max, Math.max(min, withoutNoise(next)));
    if (Number.isFinite(bounded) && bounded !== value) onChange(bounded);
    return bounded;
  };
  const read = (text: string) => {
    // "-5" corrected to "-6" is a new number, not a change by six
    const isNegativeEdited = value !== undefined && value < 0 && text.trim().startsWith("-");
    const figures = withDecimalPoints(withoutGaps(text), decimalSign(getCurrentLanguage()));
    return evaluateExpression(figures, isNegativeEdited ? undefined : value);
  };
  /** Whether the field goes on showing what was typed. */
  const commit = (): boolean => {
    if (typed === undefined) return true;
    const isKept = change(read(typed)) === typedNumber(typed, decimalSign(getCurrentLanguage()));
    if (typed.trim() !== "") return isKept;
    onClear?.();
    return true;
  };
  const stepByKey = (event: KeyboardEvent<HTMLInputElement>) => {
    onKeyDown?.(event);
    const added = changeByKey(event, step);
    if (added) change(((typed === undefined ? value : read(typed)) ?? 0) + added);
  };
  return (
    <Input
      {...rest}
      inputMode="decimal"
      autoComplete="off"
      value={typed ?? shown(value)}
      onChange={(event) => setTyped(event.target.value)}
      onKeyDown={stepByKey}
      onEnter={(event) => {
        // a form isn't sent with a number that nobody has seen
        if (!commit()) event.preventDefault();
      }}
      onEscape={() => setTyped(undefined)}
      onBlur={(event) => {
        commit();
        onBlur?.(event);
      }}
    />
  );
}

interface NumberAnswerProps extends Omit<NumberFieldProps, "value" | "onChange" | "onClear"> {
  /** The number, or the text itself where it is none. */
  value: number | string | undefined;
  onChange: (value: number | string | undefined) => void;
}

/** A number that somebody tells: it stays as they typed it, and whoever asked says what is wrong with it. */
export function NumberAnswer({
  value,
  onChange,
  min = -Infinity,
  max = Infinity,
  step = 1,
  onKeyDown,
  ...rest
}: NumberAnswerProps) {
  const [typed, setTyped] = useState("");
  const read = (text: string) =>
    text.trim() ? (typedNumber(text, decimalSign(getCurrentLanguage())) ?? text) : undefined;
  return (
    <Input
      {...rest}
      inputMode="decimal"
      autoComplete="off"
      value={read(typed) === value ? typed : shown(value)}
      onChange={({ target }) => {
        setTyped(target.value);
        onChange(read(target.value));
      }}
      onKeyDown={(event) => {
        onKeyDown?.(event);
        const change = changeByKey(event, step);
        if (change && typeof value !== "string")
          onChange(Math.min(max, Math.max(min, withoutNoise((value ?? 0) + change))));
      }}
    />
  );
}

const shown = (value: number | string | undefined): string =>
  typeof value === "number" ? String(value).replace(".", decimalSign(getCurrentLanguage())) : (value ?? "");

/** What an arrow key adds. */
function changeByKey(event: KeyboardEvent<HTMLInputElement>, step: number): number {
  const direction = { ArrowUp: 1, ArrowDown: -1 }[typedKey(event) ?? ""];
  if (!direction || event.defaultPrevented) return 0;
  event.preventDefault();
  return direction * step * (event.shiftKey ? 10 : 1);
}

/** A number without the noise of reckoning: 0.1 + 0.2 is 0.3 to the person who typed it. */
function withoutNoise(value: number): number {
  return Number(value.toPrecision(12));
}
