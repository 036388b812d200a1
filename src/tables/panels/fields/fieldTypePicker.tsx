/*
 * Shows a field's type on a button and offers the others in a popover with a search box and two
 * groups. The value is controlled from outside: picking an entry hands its type to `onChange` and
 * closes the popover, and only the open state is kept here. Entries that may not be picked stay
 * visible but disabled.
 */
import { Check, ChevronDown } from "lucide-react";
import { useId, useState } from "react";
import { useTranslation } from "react-i18next";
import { type FieldType, isPrimaryFieldAllowedType } from "#protocol/tables/fieldTypes.ts";
import { Button } from "#src/ui/button.tsx";
import {
  Command,
  CommandEmpty,
  CommandGroup,
  CommandInput,
  CommandItem,
  CommandList,
} from "#src/ui/command.tsx";
import { useFieldControl, useFieldLabelId } from "#src/ui/field.tsx";
import { FieldTypeIcon } from "#src/ui/fieldIcons.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "#src/ui/popover.tsx";
import { ADVANCED_TYPES, offeredType, STANDARD_TYPES, useFieldTypeNames } from "./fieldTypeNames.ts";

export interface FieldTypePickerProps {
  value: FieldType;
  onChange: (type: FieldType) => void;
  disabled?: boolean;
  /** Whether the field names the records. */
  isPrimary?: boolean;
  /** The type with which the field is saved. */
  currentFieldType?: FieldType | undefined;
  /**
   * Can only refuse further types: it is joined to the rule for primary fields by "or", so
   * returning false doesn't lift that rule.
   */
  isOptionDisabled?: (type: FieldType) => boolean;
}

export function FieldTypePicker({
  value,
  onChange,
  disabled = false,
  isPrimary = false,
  currentFieldType,
  isOptionDisabled,
}: FieldTypePickerProps) {
  const { t } = useTranslation("field");
  const names = useFieldTypeNames();
  const [isOpen, setIsOpen] = useState(false);
  const listId = useId();
  const labelId = useFieldLabelId();
  // `required` is taken out because a button element has no such attribute; the rest ties the
  // button to the field around it.
  const { required: _, ...wiring } = useFieldControl({});
  // A value of "single_select" shows the icon, name and check mark of "select". The value itself
  // stays as it is until something is picked.
  const chosen = offeredType(value);
  // A primary field takes only the allowed types, except that the type it is saved with stays open
  // to it, so a person can go back after trying another. Both sides are compared as offered types:
  // for a field saved as "single_select", "select" is not refused by this rule. Without
  // `currentFieldType` there is no such exception.
  const isRefused = (type: FieldType) =>
    (isPrimary &&
      type !== (currentFieldType && offeredType(currentFieldType)) &&
      !isPrimaryFieldAllowedType(type)) ||
    isOptionDisabled?.(type) === true;

  // The heading also serves as React key of its group, so the two must differ in each translation.
  const groups = [
    { heading: t("fieldSettingPanel.standardTypes", "基础字段"), types: STANDARD_TYPES },
    { heading: t("fieldSettingPanel.advancedTypes", "高级字段"), types: ADVANCED_TYPES },
  ];
  return (
    <Popover open={isOpen} onOpenChange={setIsOpen}>
      <PopoverTrigger>
        <Button
          {...wiring}
          role="combobox"
          aria-haspopup="listbox"
          aria-expanded={isOpen}
          aria-controls={isOpen ? listId : undefined}
          aria-labelledby={labelId}
          disabled={disabled}
          className="justify-start px-2"
        >
          <FieldTypeIcon type={chosen} />
          <span className="flex-1 truncate text-start">{names[chosen]}</span>
          <ChevronDown size={14} aria-hidden className="text-faint" />
        </Button>
      </PopoverTrigger>
      <PopoverContent id={listId} className="w-80 overflow-hidden p-0">
        {/* found by the name that shows */}
        <Command filter={(_value, search, keywords = []) => Number(has(keywords[0], search))}>
          <CommandInput placeholder={t("fieldSettingPanel.searchType", "搜索字段类型...")} />
          <CommandList className="max-h-[300px]">
            <CommandEmpty>{t("fieldSettingPanel.noTypeFound", "没有匹配的类型")}</CommandEmpty>
            {groups.map(({ heading, types }) => (
              <CommandGroup
                key={heading}
                heading={heading}
                className="[&_[cmdk-group-items]]:grid-cols-2 [&_[cmdk-group-items]]:grid"
              >
                {types.map((type) => (
                  <CommandItem
                    key={type}
                    value={type}
                    keywords={[names[type]]}
                    disabled={isRefused(type)}
                    onSelect={() => {
                      // Runs for the type already chosen as well, so the caller may be handed the
                      // type it has.
                      onChange(type);
                      setIsOpen(false);
                    }}
                  >
                    <FieldTypeIcon type={type} />
                    <span className="min-w-0 flex-1 truncate">{names[type]}</span>
                    {type === chosen && <Check size={14} aria-hidden />}
                  </CommandItem>
                ))}
              </CommandGroup>
            ))}
          </CommandList>
        </Command>
      </PopoverContent>
    </Popover>
  );
}

/**
 * Ignores case and spaces around the search: " TEX " finds "Text". An empty search matches each
 * name, so the whole list shows at first.
 */
const has = (name = "", search: string) => name.toLowerCase().includes(search.trim().toLowerCase());
