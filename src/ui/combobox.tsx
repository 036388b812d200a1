/*
 * Shows the chosen option on a button and opens a searchable list to choose another. Options and
 * sections are flattened into one row of entries, which serves both to find the chosen one and to
 * fill the list. Only the open state lives here; the value belongs to the caller, so a pick is
 * reported through `onSelect` and shows on the button once the new `value` comes in. The button
 * also takes its label and state from the form field around it.
 */
import { ChevronDown } from "lucide-react";
import { type KeyboardEvent, type ReactNode, useId, useMemo, useState } from "react";
import { Button, type ButtonProps } from "./button.tsx";
import { cx } from "./className.ts";
import { useFieldControl, useFieldLabelId } from "./field.tsx";
import { useKitTexts } from "./kitTexts.ts";
import { type PickEntry, PickList, type PickOption } from "./overlay/pickList.tsx";
import { Popover, PopoverContent, type PopoverContentProps, PopoverTrigger } from "./popover.tsx";

type ComboboxOption<Value extends string> = PickOption<Value>;

/** Options under a heading. */
interface ComboboxSection<Value extends string> {
  /**
   * Without a heading, or with an empty one, the options join the list with nothing above them.
   */
  heading?: string;
  options: readonly ComboboxOption<Value>[];
}

export interface ComboboxSelectProps<Value extends string> {
  /**
   * A value that no option has counts as no choice: the button shows the placeholder.
   */
  value?: Value | null;
  /**
   * Single options and sections may be mixed; the list keeps their order.
   */
  options: readonly (ComboboxOption<Value> | ComboboxSection<Value>)[];
  onSelect: (value: Value) => void;
  /** Called when a press or a key opens the list, for what may only be asked then. */
  onOpen?: () => void;
  placeholder?: string;
  /** What stands before the placeholder. */
  placeholderIcon?: ReactNode;
  searchPlaceholder?: string;
  noResults?: string;
  /** From how many entries on the search field always shows; with fewer it does only once somebody types. */
  searchFrom?: number;
  /** What stands below the list; its own actions close the list by `PopoverClose`. */
  footer?: ReactNode;
  disabled?: boolean;
  /** The list's width in pixels, or as the stylesheet writes it. */
  popoverWidth?: number | string;
  popoverAlign?: PopoverContentProps["align"];
  popoverSide?: PopoverContentProps["side"];
  /** Where the list opens; without it in the overlay container, with nothing at document level. */
  portalContainer?: HTMLElement | null;
  size?: ButtonProps["size"];
  variant?: ButtonProps["variant"];
  invalid?: boolean;
  className?: string;
  "aria-label"?: string;
}

/** A choice among many: the list has a search field. */
export function ComboboxSelect<Value extends string>({
  value,
  options,
  onSelect,
  onOpen,
  placeholder = "",
  placeholderIcon,
  searchPlaceholder,
  noResults,
  searchFrom,
  footer,
  disabled,
  popoverWidth = 200,
  popoverAlign = "start",
  popoverSide,
  portalContainer,
  size,
  variant,
  invalid,
  className,
  ...rest
}: ComboboxSelectProps<Value>) {
  const t = useKitTexts();
  const [open, setOpen] = useState(false);
  const searchLabel = searchPlaceholder ?? t("common.search");
  const changeOpen = (next: boolean) => {
    // Only the change from closed to open counts, so an arrow key on the button of an open list
    // doesn't call `onOpen` again.
    if (next && !open) onOpen?.();
    setOpen(next);
  };
  // A caller that builds the array anew on each render has the entries rebuilt each time; a
  // constant array avoids that.
  const entries = useMemo(() => options.flatMap(entriesOf<Value>), [options]);
  // Headings have no `value` and are passed over. Where two options share a value, the first one
  // shows.
  const chosen = entries.find((entry) => "value" in entry && entry.value === value) as
    | ComboboxOption<Value>
    | undefined;
  const listId = useId();
  const labelId = useFieldLabelId();
  // `required` is taken out because a button has no such attribute; it is passed on as
  // `aria-required` instead.
  const { required, ...wiring } = useFieldControl({}, invalid);

  // Picking the option already chosen is reported too, so `onSelect` must bear being called with
  // the current value.
  const pick = (next: Value) => {
    onSelect(next);
    setOpen(false);
  };
  // A button answers Enter and Space by itself but not the arrows. Their default is stopped, as
  // they would scroll the page.
  const openByArrow = (event: KeyboardEvent) => {
    if (event.key !== "ArrowDown" && event.key !== "ArrowUp") return;
    event.preventDefault();
    changeOpen(true);
  };

  // `aria-labelledby` would win over `aria-label`, so the field's label is left out when the
  // caller gives a name. `aria-controls` names the list only while it is open.
  return (
    <Popover open={open} onOpenChange={changeOpen}>
      <PopoverTrigger>
        <Button
          {...wiring}
          role="combobox"
          aria-haspopup="listbox"
          aria-expanded={open}
          aria-controls={open ? listId : undefined}
          aria-required={required}
          aria-label={rest["aria-label"]}
          aria-labelledby={rest["aria-label"] ? undefined : labelId}
          disabled={disabled}
          size={size}
          variant={variant}
          onKeyDown={openByArrow}
          className={cx(
            "min-w-0 justify-between px-2 aria-invalid:border-danger",
            !chosen && "text-faint",
            className,
          )}
        >
          {chosen ? chosen.icon : placeholderIcon}
          <span className="min-w-0 flex-1 truncate text-left" style={chosen?.style}>
            {chosen?.label ?? placeholder}
          </span>
          <ChevronDown size={size === "small" ? 12 : 14} aria-hidden className="text-faint" />
        </Button>
      </PopoverTrigger>
      <PopoverContent
        id={listId}
        align={popoverAlign}
        side={popoverSide}
        {...(portalContainer !== undefined && { container: portalContainer })}
        aria-label={rest["aria-label"] ?? searchLabel}
        className="flex flex-col overflow-hidden p-0"
        style={{ width: popoverWidth }}
      >
        <PickList
          entries={entries}
          value={value}
          onPick={pick}
          searchLabel={searchLabel}
          noResults={noResults ?? t("common.noResults")}
          searchFrom={searchFrom}
        />
        {footer && <div className="border-t border-line p-1">{footer}</div>}
      </PopoverContent>
    </Popover>
  );
}

/**
 * A section "Fruit" with two options becomes three entries, the heading first; a single option
 * becomes a list of one. `flatMap` then joins these lists.
 */
function entriesOf<Value extends string>(
  entry: ComboboxOption<Value> | ComboboxSection<Value>,
): readonly PickEntry<Value>[] {
  // The key `options` alone tells a section from an option, so an option must never carry one.
  if (!("options" in entry)) return [entry];
  return entry.heading ? [{ heading: entry.heading }, ...entry.options] : entry.options;
}
