/*
 * Shows chosen options in a button and offers the rest in a searchable popover. `OptionPicker`
 * works on lists of values throughout and keeps only the open state; the chosen values belong to
 * the parent, which gets a complete new list on each change. `SelectChipsInput` adapts a choice
 * field to it: it turns a single value into a list and back, and gives each choice a coloured chip
 * as its view.
 */
import { Check, ChevronDown, X } from "lucide-react";
import { type CSSProperties, type ReactNode, type SyntheticEvent, useState } from "react";
import { useTranslation } from "react-i18next";
import type { FieldChoice } from "#protocol/tables/model.ts";
import { labelled, listed } from "#src/services/phrases.ts";
import { Button } from "#src/ui/button.tsx";
import { choiceChipStyle } from "#src/ui/colors.ts";
import { Command, CommandEmpty, CommandInput, CommandItem, CommandList } from "#src/ui/command.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "#src/ui/popover.tsx";

export interface PickedOption {
  value: string;
  label: string;
  /** How the option shows, instead of its plain name. */
  view?: ReactNode;
}

interface OptionPickerProps {
  options: readonly PickedOption[];
  values: readonly string[];
  /**
   * Receives the whole new selection, not just the option that changed.
   */
  onChange: (values: string[]) => void;
  /** Whether several options can be chosen; the list then stays open. */
  isMultiple: boolean;
  placeholder: string;
  disabled?: boolean;
}

/** Options of a field, or people. */
export function OptionPicker({
  options,
  values,
  onChange,
  isMultiple,
  placeholder,
  disabled = false,
}: OptionPickerProps) {
  const { t } = useTranslation("view");
  // Controlled here so that a single choice can close the popover from `pick`.
  const [isOpen, setIsOpen] = useState(false);
  // one that isn't offered any more still shows
  const chosen = values.map(
    (value) => options.find((option) => option.value === value) ?? { value, label: value },
  );

  // Serves both the list and the remove marks. With several allowed it toggles: from ["a", "b"],
  // picking "b" gives ["a"], picking "c" gives ["a", "b", "c"]. The order is that of picking.
  const pick = (value: string) => {
    if (isMultiple)
      return onChange(values.includes(value) ? values.filter((one) => one !== value) : [...values, value]);
    // A single choice replaces the old one; picking it again reports the same value and doesn't
    // clear it.
    onChange([value]);
    setIsOpen(false);
  };

  return (
    <Popover open={isOpen} onOpenChange={setIsOpen}>
      <PopoverTrigger>
        <Button
          aria-label={labelled(placeholder, listed(chosen.map(({ label }) => label)))}
          disabled={disabled}
          className="min-h-7 min-w-0 flex-1 justify-between px-2"
        >
          <span className="flex min-w-0 flex-1 gap-1 overflow-hidden">
            {chosen.length === 0 && <span className="truncate text-faint">{placeholder}</span>}
            {chosen.map(({ value, label, view }) => (
              <span key={value} className="inline-flex shrink-0 items-center">
                {view ?? label}
                {isMultiple && !disabled && <RemoveMark label={label} onRemove={() => pick(value)} />}
              </span>
            ))}
          </span>
          <ChevronDown size={14} aria-hidden className="text-faint" />
        </Button>
      </PopoverTrigger>
      <PopoverContent className="w-60 overflow-hidden p-0">
        <Command>
          <CommandInput placeholder={t("filterPanel.searchPlaceholder", "搜索…")} />
          <CommandList>
            <CommandEmpty>{t("filterPanel.noResults", "没有匹配项")}</CommandEmpty>
            {options.map(({ value, label, view }) => (
              <CommandItem
                key={value}
                // the list finds nothing without a value
                value={value || "__empty__"}
                keywords={[label]}
                onSelect={() => pick(value)}
              >
                <span className="min-w-0 flex-1 truncate">{view ?? label}</span>
                {values.includes(value) && <Check size={14} aria-hidden />}
              </CommandItem>
            ))}
          </CommandList>
        </Command>
      </PopoverContent>
    </Popover>
  );
}

/** Takes an option away without opening the list around it. */
function RemoveMark({ label, onRemove }: { label: string; onRemove: () => void }) {
  // The mark sits inside the popover's trigger button, so the event must stop here, or it would
  // reach that button too. Enter and Space take the same path as a click.
  const act = (event: SyntheticEvent) => {
    event.preventDefault();
    event.stopPropagation();
    onRemove();
  };
  // A span with a button's role, as HTML allows no button inside a button; role, tab stop and key
  // handling therefore have to be supplied by hand.
  return (
    <span
      role="button"
      tabIndex={0}
      aria-label={`${label} remove`}
      className="rounded-control p-0.5 text-faint hover:text-foreground"
      onClick={act}
      onKeyDown={(event) => (event.key === "Enter" || event.key === " ") && act(event)}
    >
      <X size={12} aria-hidden />
    </span>
  );
}

interface SelectChipsInputProps extends Pick<OptionPickerProps, "placeholder" | "disabled"> {
  /** A choice's value, or several of them. */
  value: string | readonly string[] | null | undefined;
  choices: readonly FieldChoice[] | undefined;
  multiple: boolean;
  /**
   * Gives a list if `multiple` is set, otherwise one value, or null for an empty list.
   */
  onChange: (value: string | string[] | null) => void;
}

/** The value of a field with choices. */
export function SelectChipsInput({ value, choices, multiple, onChange, ...rest }: SelectChipsInputProps) {
  // A missing or empty value becomes an empty list; "a" and ["a"] both become ["a"]. On the way
  // back an empty string stays one, since `??` replaces only null and undefined.
  return (
    <OptionPicker
      {...rest}
      options={choiceOptions(choices)}
      values={value ? [value].flat() : []}
      isMultiple={multiple}
      onChange={(values) => onChange(multiple ? values : (values[0] ?? null))}
    />
  );
}

/**
 * Value and label are copied from the choice, so search and screen readers use the plain label
 * while the chip is only what is drawn.
 */
export const choiceOptions = (choices: readonly FieldChoice[] = []): PickedOption[] =>
  choices.map((choice) => ({
    ...choice,
    view: <Chip label={choice.label} style={choiceChipStyle(choice)} />,
  }));

function Chip({ label, style }: { label: string; style: CSSProperties }) {
  return (
    <span className="inline-block max-w-40 truncate rounded-[4px] px-1.5 text-sm leading-5" style={style}>
      {label}
    </span>
  );
}
