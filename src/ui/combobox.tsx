import { defaultFilter } from "cmdk";
import { Check, ChevronDown } from "lucide-react";
import { type ReactNode, useId, useState } from "react";
import { Button } from "./button.tsx";
import { cx } from "./className.ts";
import { Command, CommandEmpty, CommandGroup, CommandInput, CommandItem, CommandList } from "./command.tsx";
import { useFieldControl, useFieldLabelId } from "./field.tsx";
import { Popover, PopoverContent, type PopoverContentProps, PopoverTrigger } from "./popover.tsx";

export interface ComboboxOption<Value extends string> {
  value: Value;
  label: string;
  icon?: ReactNode;
}

export interface ComboboxSelectProps<Value extends string> {
  value?: Value | null;
  options: readonly ComboboxOption<Value>[];
  onSelect: (value: Value) => void;
  placeholder?: string;
  searchPlaceholder?: string;
  noResults?: string;
  disabled?: boolean;
  /** Pixels, or a width as the stylesheet writes it. */
  popoverWidth?: number | string;
  popoverAlign?: PopoverContentProps["align"];
  className?: string;
  "aria-label"?: string;
}

/** A choice among many: the list has a search field. */
export function ComboboxSelect<Value extends string>({
  value,
  options,
  onSelect,
  placeholder = "",
  searchPlaceholder = "Search...",
  noResults = "No results",
  disabled,
  popoverWidth = 200,
  popoverAlign = "start",
  className,
  ...rest
}: ComboboxSelectProps<Value>) {
  const [open, setOpen] = useState(false);
  const chosen = options.find((option) => option.value === value);
  const listId = useId();
  const labelId = useFieldLabelId();
  const { required, ...wiring } = useFieldControl({});

  const pick = (option: ComboboxOption<Value>) => {
    onSelect(option.value);
    setOpen(false);
  };

  return (
    <Popover open={open} onOpenChange={setOpen}>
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
          className={cx("min-w-0 justify-between px-2 font-normal", !chosen && "text-faint", className)}
        >
          {chosen?.icon}
          <span className="min-w-0 flex-1 truncate text-left">{chosen?.label ?? placeholder}</span>
          <ChevronDown size={14} aria-hidden className="text-faint" />
        </Button>
      </PopoverTrigger>
      <PopoverContent
        id={listId}
        align={popoverAlign}
        aria-label={rest["aria-label"] ?? searchPlaceholder}
        className="flex flex-col overflow-hidden p-0"
        style={{ width: popoverWidth }}
      >
        <Command
          label={searchPlaceholder}
          defaultValue={chosen && String(options.indexOf(chosen))}
          filter={(_, search, labels = []) => defaultFilter(labels.join(" "), search)}
        >
          <CommandInput placeholder={searchPlaceholder} />
          <CommandList>
            <CommandEmpty>{noResults}</CommandEmpty>
            <CommandGroup>
              {options.map((option, index) => (
                <CommandItem
                  key={option.value}
                  value={String(index)}
                  keywords={[option.label]}
                  onSelect={() => pick(option)}
                >
                  <Check
                    size={14}
                    aria-hidden
                    className={cx("text-muted", option !== chosen && "invisible")}
                  />
                  {option.icon}
                  <span className="min-w-0 truncate">{option.label}</span>
                </CommandItem>
              ))}
            </CommandGroup>
          </CommandList>
        </Command>
      </PopoverContent>
    </Popover>
  );
}
