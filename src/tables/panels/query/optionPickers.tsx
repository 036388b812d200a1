/*
 * Lets somebody pick one or several values from a searchable list in a popover, and shows what is
 * chosen on the button that opens it. The chosen values belong to the parent: the picker itself
 * keeps just whether it is open, looks each value up among the options to draw it, and hands a
 * whole new list to onChange after a pick. choiceOptions turns the choices of a field into such
 * options, drawn as coloured chips.
 */
import { Check, ChevronDown } from "lucide-react";
import { type CSSProperties, type ReactNode, useState } from "react";
import { useTranslation } from "react-i18next";
import type { FieldChoice } from "#protocol/tables/model.ts";
import { Button } from "#src/ui/button.tsx";
import { choiceChipColors } from "#src/ui/colors.ts";
import { Command, CommandEmpty, CommandInput, CommandItem, CommandList } from "#src/ui/command.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "#src/ui/popover.tsx";

export interface PickedOption {
  /**
   * Identifies the option: values and onChange carry it, and it is the React key in the list, so
   * no two options may share one.
   */
  value: string;
  /**
   * Needed as plain text even where view is set, as the button's aria-label and the list's search
   * keywords are made from it.
   */
  label: string;
  /** How it shows, instead of its plain name. */
  view?: ReactNode;
}

interface OptionPickerProps {
  options: readonly PickedOption[];
  values: readonly string[];
  onChange: (values: string[]) => void;
  /** Several can be chosen; the list then stays open. */
  isMultiple: boolean;
  placeholder: string;
  disabled: boolean;
}

/** Options of a field, or people, to compare with. */
export function OptionPicker({
  options,
  values,
  onChange,
  isMultiple,
  placeholder,
  disabled,
}: OptionPickerProps) {
  const { t } = useTranslation("view");
  const [isOpen, setIsOpen] = useState(false);
  // one that isn't offered any more still shows
  const chosen = values.map(
    (value) => options.find((option) => option.value === value) ?? { value, label: value },
  );

  // Builds a new list and leaves values untouched. Where several can be chosen a pick toggles:
  // from ["a", "b"], picking "a" gives ["b"], and picking "c" gives ["a", "b", "c"].
  const pick = (value: string) => {
    if (isMultiple)
      return onChange(values.includes(value) ? values.filter((one) => one !== value) : [...values, value]);
    // A single pick replaces whatever was there; picking the chosen option again keeps it rather
    // than clearing it.
    onChange([value]);
    setIsOpen(false);
  };

  return (
    <Popover open={isOpen} onOpenChange={setIsOpen}>
      <PopoverTrigger>
        <Button
          aria-label={`${placeholder}: ${chosen.map(({ label }) => label).join(", ")}`}
          disabled={disabled}
          className="min-w-0 flex-1 justify-between px-2"
        >
          <span className="flex min-w-0 flex-1 gap-1 overflow-hidden">
            {chosen.length === 0 && <span className="truncate text-faint">{placeholder}</span>}
            {chosen.map(({ value, label, view }) => (
              <span key={value} className="shrink-0">
                {view ?? label}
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
              <CommandItem key={value} value={value} keywords={[label]} onSelect={() => pick(value)}>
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

/**
 * Missing choices count as none, so the picker gets an empty list.
 */
export const choiceOptions = (choices: readonly FieldChoice[] = []): PickedOption[] =>
  choices.map((choice) => ({
    ...choice,
    view: <Chip label={choice.label} style={choiceChipColors(choice)} />,
  }));

function Chip({ label, style }: { label: string; style: CSSProperties }) {
  return (
    <span className="inline-block max-w-40 truncate rounded-[4px] px-1.5 text-sm leading-5" style={style}>
      {label}
    </span>
  );
}
