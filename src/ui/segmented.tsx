import { RadioGroup as Primitive } from "radix-ui";
import type { ReactNode } from "react";
import { cx } from "./className.ts";
import { useFieldControl, useFieldLabelId } from "./field.tsx";
import { FLAT_TAB, FLAT_TABS, SEGMENT, SEGMENTS } from "./tabLooks.ts";

interface SegmentOption<Value extends string> {
  value: Value;
  label: ReactNode;
  icon?: ReactNode;
  /** Whether only the icon shows; the name is heard, and seen under the pointer. */
  isIconOnly?: boolean;
  disabled?: boolean;
}

export interface SegmentedControlProps<Value extends string> {
  value: Value;
  onValueChange: (value: Value) => void;
  options: readonly SegmentOption<Value>[];
  /** The control's name; inside a `Field` its label serves. */
  "aria-label"?: string;
  disabled?: boolean;
  /** "flat" for what makes a list shorter. */
  look?: "segments" | "flat";
  /** The class of the names, which may hide behind their signs where there is little room. */
  labelClassName?: string;
  className?: string;
}

/** A choice among two to five short answers, all in sight. Where each has a panel of its own, take `Tabs`. */
export function SegmentedControl<Value extends string>({
  value,
  onValueChange,
  options,
  look = "segments",
  labelClassName,
  className,
  ...rest
}: SegmentedControlProps<Value>) {
  const labelId = useFieldLabelId();
  const { required, ...wiring } = useFieldControl({});
  return (
    <Primitive.Root
      {...wiring}
      required={required}
      aria-labelledby={rest["aria-label"] ? undefined : labelId}
      {...rest}
      value={value}
      onValueChange={(next) => onValueChange(next as Value)}
      orientation="horizontal"
      className={cx(look === "flat" ? FLAT_TABS : SEGMENTS, className)}
    >
      {options.map((option) => (
        <Primitive.Item
          key={option.value}
          value={option.value}
          disabled={option.disabled}
          title={
            (option.isIconOnly || labelClassName) && typeof option.label === "string"
              ? option.label
              : undefined
          }
          className={look === "flat" ? FLAT_TAB : SEGMENT}
        >
          {option.icon}
          {option.isIconOnly ? (
            <span className="sr-only">{option.label}</span>
          ) : labelClassName && option.icon ? (
            <span className={labelClassName}>{option.label}</span>
          ) : (
            option.label
          )}
        </Primitive.Item>
      ))}
    </Primitive.Root>
  );
}
