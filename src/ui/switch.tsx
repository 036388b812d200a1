/*
 * Draws an on/off button whose state belongs either to the caller, through `checked`, or to the
 * component itself, starting from `defaultChecked`. A click runs the caller's `onClick` first,
 * then changes the component's own state if it holds one, and reports the new value.
 */
import { type ComponentProps, type MouseEvent, useState } from "react";
import { cx } from "./className.ts";
import { useFieldControl } from "./field.tsx";

export interface SwitchProps extends Omit<ComponentProps<"button">, "type" | "role" | "value" | "onChange"> {
  checked?: boolean;
  defaultChecked?: boolean;
  onCheckedChange?: (checked: boolean) => void;
  size?: "default" | "sm";
}

/** Something that is on or off and changes at once. Inside a `Field` its label serves, else give an `aria-label`. */
export function Switch({
  checked,
  defaultChecked = false,
  onCheckedChange,
  onClick,
  size = "default",
  disabled,
  className,
  ...rest
}: SwitchProps) {
  const [own, setOwn] = useState(defaultChecked);
  // A given `checked`, even false, wins over `own`; only undefined falls back to it.
  const isOn = checked ?? own;
  // `required` is taken out because a button has no such attribute; it goes on as `aria-required`.
  const { required, ...wiring } = useFieldControl(rest);

  const toggle = (event: MouseEvent<HTMLButtonElement>) => {
    onClick?.(event);
    // A caller's `onClick` can stop the change with `preventDefault`.
    if (event.defaultPrevented || disabled) return;
    // When controlled, nothing moves until the caller passes a new `checked`.
    if (checked === undefined) setOwn(!isOn);
    onCheckedChange?.(!isOn);
  };
  return (
    <button
      {...rest}
      {...wiring}
      type="button"
      role="switch"
      aria-checked={isOn}
      aria-required={required}
      data-state={isOn ? "checked" : "unchecked"}
      data-disabled={disabled ? "" : undefined}
      disabled={disabled}
      onClick={toggle}
      className={cx(
        "inline-flex shrink-0 items-center rounded-full p-0.5 transition-[background-color,filter] duration-(--motion-fast) disabled:opacity-50",
        "not-disabled:hover:brightness-95",
        isOn ? "bg-primary" : "bg-faint/75",
        size === "sm" ? "h-3.5 w-6" : "h-4 w-7",
        className,
      )}
    >
      <span
        className={cx(
          "rounded-full bg-white transition-transform duration-(--motion-fast)",
          size === "sm" ? "size-2.5" : "size-3",
          isOn && (size === "sm" ? "translate-x-2.5" : "translate-x-3"),
        )}
      />
    </button>
  );
}
