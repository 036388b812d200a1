/*
 * Wraps the checkbox and the radio group of Radix and joins them to the field around them.
 * `useFieldControl` supplies the attributes that tie a control to its field, and `Labelled` sets
 * the mark beside its text. The parts find each other by id: the control carries the id, the label
 * points to it, and the description has the same id with "-description" behind it. Whoever changes
 * how an id is built must do so in all these places.
 */
import { Check, Minus } from "lucide-react";
import { Checkbox as CheckboxPrimitive, RadioGroup as RadioPrimitive } from "radix-ui";
import { type ComponentProps, type ReactNode, useId } from "react";
import { cx } from "./className.ts";
import { useFieldControl, useFieldLabelId } from "./field.tsx";

export interface CheckboxProps extends Omit<
  ComponentProps<"button">,
  "onChange" | "value" | "defaultChecked"
> {
  /** "indeterminate" when only some of what the box stands for is chosen. */
  checked?: boolean | "indeterminate";
  defaultChecked?: boolean;
  /**
   * Gets a plain boolean: anything but true from Radix, "indeterminate" included, arrives as
   * false.
   */
  onCheckedChange?: (checked: boolean) => void;
  /** The text beside the box. Without one, give an `aria-label`. */
  children?: ReactNode;
  /** A second, quieter line. */
  description?: ReactNode;
  required?: boolean;
}

export function Checkbox({ children, description, className, onCheckedChange, id, ...rest }: CheckboxProps) {
  // Made at every render, as hooks must be, even when the caller gives an id.
  const ownId = useId();
  // with a text of its own the box is named by that, not by the field's label
  const wiring = useFieldControl({ ...rest, id: id ?? (children ? ownId : undefined) });
  // The last resort is for a box without text for which the wiring has no id either.
  const boxId = wiring.id ?? ownId;
  // The order of the props counts: the wiring overrides the caller's props, and the id and
  // description set after it override the wiring. A description of the box's own thus replaces the
  // one from the field. The dash is drawn only for a `checked` of "indeterminate" that the caller
  // passes.
  const box = (
    <CheckboxPrimitive.Root
      {...rest}
      {...wiring}
      id={boxId}
      aria-describedby={description ? `${boxId}-description` : wiring["aria-describedby"]}
      onCheckedChange={(checked) => onCheckedChange?.(checked === true)}
      className={cx(MARK_BOX, "rounded-[4px]", !children && className)}
    >
      <CheckboxPrimitive.Indicator className="flex">
        {rest.checked === "indeterminate" ? (
          <Minus size={12} strokeWidth={3} />
        ) : (
          <Check size={12} strokeWidth={3} />
        )}
      </CheckboxPrimitive.Indicator>
    </CheckboxPrimitive.Root>
  );
  // The caller's `className` goes to the outermost element: here the box itself, below the row
  // around box and text.
  if (!children) return box;
  return (
    <Labelled id={boxId} description={description} disabled={rest.disabled} className={className} mark={box}>
      {children}
    </Labelled>
  );
}

interface RadioOption<Value extends string> {
  value: Value;
  label: ReactNode;
  description?: ReactNode;
  /** What stands at the end of the line: the key that chooses it, for example. */
  aside?: ReactNode;
  disabled?: boolean;
}

export interface RadioGroupProps<Value extends string> {
  /**
   * Undefined while nothing is chosen. It isn't handed to Radix as such, since Radix would then
   * keep the choice itself and no longer follow this prop.
   */
  value: Value | undefined;
  onValueChange: (value: Value) => void;
  options: readonly RadioOption<Value>[];
  /** The question that the group answers; inside a `Field` its label serves. */
  "aria-label"?: string;
  /**
   * Cards stand in a grid whichever is given; Radix gets the orientation all the same.
   */
  orientation?: "vertical" | "horizontal";
  /** "rows" for answers that are worth a line each, "cards" for a few that weigh: all of it can be pressed. */
  look?: "plain" | "rows" | "cards";
  disabled?: boolean;
  className?: string;
}

export function RadioGroup<Value extends string>({
  value,
  onValueChange,
  options,
  orientation = "vertical",
  look = "plain",
  className,
  ...rest
}: RadioGroupProps<Value>) {
  // Prefix of the options' ids, so that two groups on a page can both have an option "a" without
  // their labels pointing to the same control.
  const name = useId();
  const labelId = useFieldLabelId();
  // The field's attributes come before the caller's props, so that an `aria-label` or `disabled`
  // given to the group wins. Only `required` is set after them.
  const { required, ...wiring } = useFieldControl({});
  return (
    <RadioPrimitive.Root
      {...wiring}
      aria-labelledby={rest["aria-label"] ? undefined : labelId}
      {...rest}
      required={required}
      value={value ?? ""}
      onValueChange={(next) => onValueChange(next as Value)}
      orientation={orientation}
      className={cx(
        look === "cards" ? "grid grid-cols-[repeat(auto-fit,minmax(14rem,1fr))] gap-2" : "flex",
        look !== "cards" &&
          (orientation === "horizontal"
            ? "flex-wrap gap-x-4 gap-y-2"
            : look === "rows"
              ? "flex-col gap-0.5"
              : "flex-col gap-2"),
        className,
      )}
    >
      {options.map((option) => (
        <Labelled
          key={option.value}
          id={`${name}-${option.value}`}
          description={option.description}
          aside={option.aside}
          className={LOOKS[look]}
          disabled={rest.disabled || option.disabled}
          mark={
            <RadioPrimitive.Item
              id={`${name}-${option.value}`}
              value={option.value}
              disabled={option.disabled}
              aria-describedby={option.description ? `${name}-${option.value}-description` : undefined}
              className={cx(MARK_BOX, "rounded-full")}
            >
              <RadioPrimitive.Indicator className="size-1.5 rounded-full bg-current" />
            </RadioPrimitive.Item>
          }
        >
          {option.label}
        </Labelled>
      ))}
    </RadioPrimitive.Root>
  );
}

interface LabelledProps {
  /**
   * Must be the id of the control in `mark`, or a press on the label reaches nothing.
   */
  id: string;
  mark: ReactNode;
  description?: ReactNode;
  aside?: ReactNode;
  disabled?: boolean;
  className?: string;
  children: ReactNode;
}

/**
 * The mark is centred in a box of fixed height, which keeps it beside the first line when the
 * label wraps. Disabled, the mark and the label fade, but the description stays readable.
 */
function Labelled({ id, mark, description, aside, disabled, className, children }: LabelledProps) {
  return (
    <div className={cx("flex items-start gap-2", className)}>
      <span className={cx("flex h-5 items-center", disabled && "opacity-50")}>{mark}</span>
      <div className="min-w-0">
        <label htmlFor={id} className={cx("block select-none", disabled && "opacity-50")}>
          {children}
        </label>
        {/* often says why nobody can choose it */}
        {description && (
          <div id={`${id}-description`} className="text-sm text-muted">
            {description}
          </div>
        )}
      </div>
      {aside && <span className="ml-auto shrink-0 text-xs text-faint">{aside}</span>}
    </div>
  );
}

/** The label reaches over the whole row or card. */
const PRESSED_ANYWHERE = "relative [&_label]:after:absolute [&_label]:after:inset-0";
/**
 * `relative` keeps the label's cover within its own row; without it, the cover would stretch over
 * a larger ancestor. It lies over the description and the aside as well, so a press there chooses
 * the option, and a link in them would be out of reach. The checked colours follow the
 * `data-state` that Radix sets on the item.
 */
const LOOKS = {
  plain: undefined,
  rows: cx(PRESSED_ANYWHERE, "rounded-control px-1.5 py-1 hover:bg-hover has-data-[state=checked]:bg-hover"),
  cards: cx(
    PRESSED_ANYWHERE,
    "rounded-card border border-line p-2.5 hover:bg-hover has-data-[state=checked]:border-muted has-data-[state=checked]:bg-hover [&_label]:font-semibold",
  ),
};

/**
 * Shared by checkbox and radio, which add only their corners. "Not unchecked" takes in
 * "indeterminate", so a partly chosen box is filled like a checked one.
 */
const MARK_BOX =
  "flex size-4 shrink-0 items-center justify-center border border-faint bg-control text-on-primary " +
  "transition-colors duration-(--motion-fast) not-disabled:data-[state=unchecked]:hover:border-foreground " +
  "not-data-[state=unchecked]:border-transparent not-data-[state=unchecked]:bg-primary aria-invalid:border-danger";
