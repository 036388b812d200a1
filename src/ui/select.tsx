/*
 * Draws a drop-down choice in one of two forms, by the number of options. Below 150 a Radix select
 * is drawn here; from 150 on the props go to `ComboboxSelect`, some under other names. The short
 * form first brings the mixed list of options into sections, and from these come both the icon and
 * label in the trigger and the rows of the list. Values pass through `toItemValue` on their way
 * into the primitive and through `fromItemValue` on their way out, so that an empty text can be
 * chosen as well.
 */
import { Check, ChevronDown } from "lucide-react";
import { Select as Primitive } from "radix-ui";
import { Fragment, type ReactNode, useId } from "react";
import { cx } from "./className.ts";
import { ComboboxSelect } from "./combobox.tsx";
import { useFieldControl, useFieldLabelId } from "./field.tsx";
import { CONTROL_BOX } from "./input.tsx";
import { COVERS_WINDOW, FLOATING_BOX, OPTION_ROW } from "./overlay/floatingBox.ts";
import { useOverlayContainer } from "./overlayContainer.tsx";

export interface SelectOption<Value extends string> {
  value: Value;
  /**
   * Plain text, since it also serves as the text that typing ahead is matched with.
   */
  label: string;
  icon?: ReactNode;
  /** A second, quieter line in the list. */
  description?: string;
  disabled?: boolean;
}

/** Options under a heading; a rule parts them from what comes before. */
export interface SelectSection<Value extends string> {
  heading?: string;
  options: readonly SelectOption<Value>[];
}

export interface SelectProps<Value extends string> {
  value: Value | undefined;
  onValueChange: (value: Value) => void;
  options: readonly (SelectOption<Value> | SelectSection<Value>)[];
  placeholder?: string;
  /** The field's name; inside a `Field` its label serves. */
  "aria-label"?: string;
  size?: "small" | "medium" | "large";
  disabled?: boolean;
  invalid?: boolean;
  /** Whether the control has no border, for toolbars and headings. */
  quiet?: boolean;
  align?: "start" | "center" | "end";
  className?: string;
  listClassName?: string;
  /** Where the list opens; without it in the overlay container, with nothing at document level. */
  portalContainer?: HTMLElement | null;
}

/** More than this the browser takes too long to lay out, and nobody finds an entry by looking. */
const SEARCHED_FROM = 150;

export function Select<Value extends string>(props: SelectProps<Value>) {
  // A section counts by its options, not its heading, and a loose option counts as one: two loose
  // options and a section of 148 make 150, which is enough for the combobox.
  const count = props.options.reduce(
    (sum, entry) => sum + ("options" in entry ? entry.options.length : 1),
    0,
  );
  // The two forms are different components: if the count crosses the limit while the control is
  // shown, React mounts the other one afresh and the state of the first, such as an open list, is
  // gone.
  if (count < SEARCHED_FROM) return <ShortSelect {...props} />;
  const { onValueChange, quiet, align, ...rest } = props;
  return (
    <ComboboxSelect
      {...rest}
      onSelect={onValueChange}
      variant={quiet ? "ghost" : "secondary"}
      popoverAlign={align}
      popoverWidth="max(var(--radix-popover-trigger-width), 14rem)"
    />
  );
}

function ShortSelect<Value extends string>({
  value,
  onValueChange,
  options,
  placeholder,
  size = "medium",
  disabled,
  invalid,
  quiet = false,
  align = "start",
  className,
  listClassName,
  portalContainer,
  ...rest
}: SelectProps<Value>) {
  const host = useOverlayContainer(portalContainer);
  // In ARIA `aria-labelledby` wins over `aria-label`, so the field's label is passed on only if
  // the caller gave no name.
  const labelId = useFieldLabelId();
  // `required` belongs on the root, while the rest of the wiring goes to the trigger, the element
  // that takes the focus.
  const { required, ...wiring } = useFieldControl({}, invalid);
  const sections = sectionsOf(options);
  // Found among the options rather than taken from the list, so the trigger has its icon and label
  // before the list was ever open. The first match counts; a value that no option has leaves the
  // trigger without both.
  const chosen = sections.flatMap((section) => section.options).find((option) => option.value === value);
  // An undefined value becomes the empty text, for which the primitive shows the placeholder.
  return (
    <Primitive.Root
      value={value === undefined ? "" : toItemValue(value)}
      onValueChange={(next) => onValueChange(fromItemValue(next) as Value)}
      disabled={disabled}
      required={required}
    >
      <Primitive.Trigger
        {...wiring}
        aria-label={rest["aria-label"]}
        aria-labelledby={rest["aria-label"] ? undefined : labelId}
        className={cx(
          CONTROL_BOX,
          "inline-flex min-w-0 items-center justify-between gap-1.5 px-2 text-left whitespace-nowrap select-none",
          "disabled:opacity-50 data-placeholder:text-faint",
          SIZES[size],
          quiet &&
            "border-transparent bg-transparent disabled:border-transparent not-disabled:hover:border-transparent not-disabled:hover:bg-hover",
          className,
        )}
      >
        {chosen?.icon}
        <span className="min-w-0 flex-1 truncate">
          <Primitive.Value placeholder={placeholder}>{chosen?.label}</Primitive.Value>
        </span>
        <Primitive.Icon className="shrink-0 text-faint">
          <ChevronDown size={14} />
        </Primitive.Icon>
      </Primitive.Trigger>
      <Primitive.Portal container={host}>
        <Primitive.Content
          position="popper"
          align={align}
          sideOffset={4}
          collisionPadding={8}
          {...COVERS_WINDOW}
          className={cx(
            FLOATING_BOX,
            "max-h-[min(20rem,var(--radix-select-content-available-height))] min-w-(--radix-select-trigger-width) overflow-hidden",
            listClassName,
          )}
        >
          <Primitive.Viewport className="p-1">
            {sections.map(({ heading, options }, index) => {
              const entries = options.map((option) => <Option key={option.value} {...option} />);
              // The heading is the key where there is one, so two sections of one list must not
              // share a heading; those without one go by their index.
              return (
                <Fragment key={heading ?? index}>
                  {index > 0 && <Primitive.Separator className="-mx-1 my-1 h-px bg-line" />}
                  {heading ? (
                    <Primitive.Group>
                      <Primitive.Label className="px-2 py-1 text-xs font-semibold text-muted">
                        {heading}
                      </Primitive.Label>
                      {entries}
                    </Primitive.Group>
                  ) : (
                    entries
                  )}
                </Fragment>
              );
            })}
          </Primitive.Viewport>
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  );
}

/**
 * The description lies outside `ItemText`, so it is no part of the option's text in the primitive.
 * `aria-describedby` is set only when there is a description, as the id would otherwise lead
 * nowhere.
 */
function Option({ value, label, icon, description, disabled }: SelectOption<string>) {
  const descriptionId = useId();
  return (
    <Primitive.Item
      value={toItemValue(value)}
      disabled={disabled}
      textValue={label}
      aria-describedby={description ? descriptionId : undefined}
      className={cx(OPTION_ROW, "pr-7")}
    >
      {icon}
      <div className="min-w-0">
        <Primitive.ItemText>{label}</Primitive.ItemText>
        {description && (
          <div id={descriptionId} className="text-sm text-muted">
            {description}
          </div>
        )}
      </div>
      <Primitive.ItemIndicator className="absolute right-2 flex text-muted">
        <Check size={14} />
      </Primitive.ItemIndicator>
    </Primitive.Item>
  );
}

/** Loose options form a section of their own, up to the next one with a heading. */
function sectionsOf<Value extends string>(options: SelectProps<Value>["options"]): SelectSection<Value>[] {
  // Options a, b, a section H with c, then d become three sections: [a, b], H with [c], and [d].
  // No options give no sections.
  const sections: { heading?: string; options: SelectOption<Value>[] }[] = [];
  // The same array that lies in the last section pushed, so adding to it lengthens that section.
  // It is undefined while no run of loose options is open.
  let loose: SelectOption<Value>[] | undefined;
  for (const entry of options) {
    if ("options" in entry) {
      sections.push({ heading: entry.heading, options: [...entry.options] });
      // Ends the run even if the section has no heading; the next loose option then starts a new
      // section.
      loose = undefined;
    } else if (loose) loose.push(entry);
    else sections.push({ options: (loose = [entry]) });
  }
  return sections;
}

/** The primitive takes an empty text for "nothing chosen", while to our callers it is a value like any other. */
const EMPTY = "\u0000";
/**
 * Turns only the empty text into `EMPTY`, and `fromItemValue` turns it back. No option may
 * therefore have that single character as its own value, since it would come back as an empty
 * text.
 */
const toItemValue = (value: string) => value || EMPTY;
const fromItemValue = (value: string) => (value === EMPTY ? "" : value);

const SIZES = { small: "h-6 text-sm", medium: "h-7 text-base", large: "h-9 px-3 text-base" };
