/*
 * Offers two pickers, one for a field's choices and one for people, which both turn their data
 * into options for the same `ListSelect`. That shows the current value in a button and opens a
 * searchable list under it. It keeps only the open state and the search text; the value belongs to
 * the caller and goes back through `onChange` as a whole new list of ids, also where a single one
 * may be chosen.
 */
import { Check, ChevronDown, Plus } from "lucide-react";
import { type KeyboardEvent, type ReactNode, useId, useState } from "react";
import { useTranslation } from "react-i18next";
import type { TableField } from "#protocol/tables/model.ts";
import { ChoiceChip } from "#src/tables/data/cellValueContent.tsx";
import { toggled, withChosen } from "#src/tables/data/listValues.ts";
import type { TablePerson } from "#src/tables/data/members.ts";
import { MemberAvatar } from "#src/ui/avatar.tsx";
import { cx } from "#src/ui/className.ts";
import { Command, CommandEmpty, CommandInput, CommandItem, CommandList } from "#src/ui/command.tsx";
import { useFieldControl, useFieldLabelId } from "#src/ui/field.tsx";
import { CONTROL_BOX } from "#src/ui/input.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "#src/ui/popover.tsx";

interface ChoiceSelectProps {
  field: Pick<TableField, "field_type" | "options">;
  value: readonly string[];
  onChange: (value: string[]) => void;
  mayAddChoices?: boolean | undefined;
  className?: string | undefined;
}

/** One or several of a field's choices, in their colours. */
export function ChoiceSelect({ field, value, onChange, mayAddChoices, className }: ChoiceSelectProps) {
  const { t } = useTranslation("table");
  // Anything but an array counts as no choices, so a field without them still gets a working,
  // empty list.
  const choices = Array.isArray(field.options.choices) ? field.options.choices : [];
  // A choice without a label is searched and compared by its value. Unless `mayAddChoices` is set,
  // `addLabel` stays undefined, and that alone turns off the offer of a new option.
  return (
    <ListSelect
      options={withChosen(choices, value).map((choice) => ({
        id: choice.value,
        words: choice.label || choice.value,
        content: <ChoiceChip field={field} value={choice.value} />,
      }))}
      shown={value.map((one) => (
        <ChoiceChip key={one} field={field} value={one} />
      ))}
      value={value}
      isMultiple={field.field_type === "multi_select"}
      onChange={onChange}
      searchLabel={t("select.search", "搜索选项")}
      noResults={t("select.empty", "没有匹配的选项")}
      addLabel={mayAddChoices ? t("select.newChoice", "新选项") : undefined}
      className={className}
    />
  );
}

interface PersonSelectProps {
  people: readonly TablePerson[];
  /** The names of people, also of those who have left. */
  userDisplayNameById: Readonly<Record<string, string>>;
  value: readonly string[];
  isMultiple: boolean;
  onChange: (value: string[]) => void;
  className?: string | undefined;
}

/**
 * The options come from `people`, but the chosen ids are looked up more widely. Somebody who is no
 * longer among `people` therefore still shows in the closed list, though the open one doesn't
 * offer them.
 */
export function PersonSelect({
  people,
  userDisplayNameById,
  value,
  isMultiple,
  onChange,
  className,
}: PersonSelectProps) {
  const { t } = useTranslation("table");
  const unknown = t("cell.unknownPerson", "未知用户");
  // Tries the person's own entry, then the bare name, then the word for unknown, so any id gives
  // something to show and to use as a key.
  const personOf = (id: string): TablePerson =>
    people.find((person) => person.id === id) ?? { id, name: userDisplayNameById[id] ?? unknown };
  // `words` holds name and email, so the search finds a person by either; a missing email adds an
  // empty string instead of "undefined".
  return (
    <ListSelect
      options={people.map((person) => ({
        id: person.id,
        words: `${person.name} ${person.email ?? ""}`,
        content: (
          <>
            <MemberAvatar user={person} size="sm" decorative />
            <span className="truncate">{person.name}</span>
            {person.email && <span className="truncate text-sm text-faint">{person.email}</span>}
          </>
        ),
      }))}
      shown={value.map(personOf).map((person) => (
        <span key={person.id} className="flex min-w-0 items-center gap-1.5">
          <MemberAvatar user={person} size="sm" decorative />
          <span className="truncate">{person.name}</span>
        </span>
      ))}
      value={value}
      isMultiple={isMultiple}
      onChange={onChange}
      searchLabel={t("members.search", "搜索成员")}
      noResults={t("members.empty", "无匹配成员")}
      className={className}
    />
  );
}

interface ListSelectProps {
  /**
   * `id` is what goes into `value`, `words` is what the search matches, and `content` is what is
   * drawn.
   */
  options: readonly { id: string; words: string; content: ReactNode }[];
  /** What is chosen, as the closed list shows it. */
  shown: readonly ReactNode[];
  value: readonly string[];
  isMultiple: boolean;
  onChange: (value: string[]) => void;
  searchLabel: string;
  noResults: string;
  /** The label that offers what was typed as a new option, which is its own id. */
  addLabel?: string | undefined;
  /**
   * Giving one also takes away the arrow at the button's end.
   */
  className?: string | undefined;
}

function ListSelect(props: ListSelectProps) {
  const { options, shown, value, isMultiple, onChange, searchLabel, noResults, addLabel, className } = props;
  const [isOpen, setIsOpen] = useState(false);
  const [search, setSearch] = useState("");
  const listId = useId();
  const labelId = useFieldLabelId();
  // A button has no `required` attribute, so it is split off and passed on as `aria-required`.
  const { required, ...wiring } = useFieldControl({});
  const typed = search.trim();
  // Compares the trimmed text exactly, with case: beside an option "Red", typing " Red " offers
  // nothing new, while "red" does. The id counts as well, since the typed text would become the id
  // and must not appear twice.
  const isNew = addLabel && typed !== "" && !options.some(({ id, words }) => words === typed || id === typed);

  // The popover calls this too when it opens or closes by itself. Clearing the search both ways
  // lets the list start unfiltered next time.
  const open = (next: boolean) => {
    setSearch("");
    setIsOpen(next);
  };
  // With several choices the list stays open for the next one.
  const choose = (id: string) => {
    onChange(toggled(value, id, isMultiple));
    if (!isMultiple) open(false);
  };
  // The typed text itself becomes the id. Where several may be chosen, `choose` leaves the list
  // open and the search as it was, so the search is cleared here.
  const addNew = () => {
    choose(typed);
    setSearch("");
  };
  // Keys on the button itself. The arrows open the list, and Backspace or Delete takes off the
  // last entry, so ["a", "b"] becomes ["a"]. Other keys return before `preventDefault`, which
  // leaves Enter, Space and Tab their usual effect.
  const readKey = (event: KeyboardEvent) => {
    if (event.key === "ArrowDown" || event.key === "ArrowUp") open(true);
    else if ((event.key === "Backspace" || event.key === "Delete") && value.length > 0)
      onChange(value.slice(0, -1));
    else return;
    event.preventDefault();
  };

  // The button is named by the field's label together with the shown value, hence the id ending in
  // "-value". Each option has its id as the item's value and its words as keywords, so two people
  // with the same name stay separate items. The item for a new option matches no filter by itself:
  // `forceMount` keeps it in the list, and the "new " before its text keeps it apart from an
  // option's id. While it is there, the message about no results is left out.
  return (
    <Popover open={isOpen} onOpenChange={open}>
      <PopoverTrigger>
        <button
          {...wiring}
          type="button"
          role="combobox"
          aria-haspopup="listbox"
          aria-expanded={isOpen}
          aria-controls={isOpen ? listId : undefined}
          aria-required={required}
          aria-labelledby={labelId && `${labelId} ${listId}-value`}
          onKeyDown={readKey}
          className={cx(
            CONTROL_BOX,
            "flex min-h-7 w-full items-center px-2 py-0.5 text-left disabled:opacity-50",
            className,
          )}
        >
          <span id={`${listId}-value`} className="flex min-w-0 flex-1 flex-wrap gap-1">
            {shown}
          </span>
          {/* an empty frame alone looks like one for words */}
          {!className && <ChevronDown size={14} aria-hidden className="ml-1 shrink-0 text-muted" />}
        </button>
      </PopoverTrigger>
      <PopoverContent className="w-[max(240px,var(--radix-popover-trigger-width))] overflow-hidden p-0">
        <Command label={searchLabel}>
          <CommandInput
            placeholder={searchLabel}
            aria-label={searchLabel}
            value={search}
            onValueChange={setSearch}
          />
          <CommandList id={listId}>
            {!isNew && <CommandEmpty>{noResults}</CommandEmpty>}
            {options.map(({ id, words, content }) => (
              <CommandItem key={id} value={id} keywords={[words]} onSelect={() => choose(id)}>
                <span className="flex min-w-0 flex-1 items-center gap-2">{content}</span>
                {value.includes(id) && <Check size={14} aria-hidden className="shrink-0 text-muted" />}
              </CommandItem>
            ))}
            {isNew && (
              <CommandItem forceMount value={`new ${typed}`} onSelect={addNew}>
                <Plus size={14} aria-hidden className="shrink-0 text-muted" />
                <span className="truncate">
                  {addLabel} “{typed}”
                </span>
              </CommandItem>
            )}
          </CommandList>
        </Command>
      </PopoverContent>
    </Popover>
  );
}
