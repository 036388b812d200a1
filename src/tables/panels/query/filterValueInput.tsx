/*
 * Picks the control for a condition's value from the class of its field and from its operator, and
 * converts between the stored value and what that control works with. Pickers, checkbox and dates
 * report at once. Numbers and text go through a debounced input that holds the typed text locally
 * until the person pauses, presses Escape or leaves. A value that comes back from the parent
 * replaces that text only if it means something else.
 */
import { type ComponentProps, useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { isDateFilterValue } from "#protocol/tables/dateFilter.ts";
import { readDay, zoneOfField } from "#protocol/tables/dates.ts";
import { classOfField } from "#protocol/tables/fieldTypes.ts";
import type { FilterRule, TableField } from "#protocol/tables/model.ts";
import { takesList, takesNoValue } from "#protocol/tables/operators.ts";
import { useTableMemberDisplayNames } from "#src/tables/data/members.ts";
import { choiceOptions, OptionPicker } from "#src/tables/data/optionPicker.tsx";
import { MemberAvatar } from "#src/ui/avatar.tsx";
import { Checkbox } from "#src/ui/choice.tsx";
import { DateFilterPicker, type DateFilterValue } from "#src/ui/dateFilterPicker.tsx";
import { Input } from "#src/ui/input.tsx";
import { numberIn, textOfNumber } from "./filterRules.ts";

interface FilterValueInputProps {
  rule: FilterRule;
  field: TableField | undefined;
  disabled: boolean;
  onChange: (value: unknown) => void;
}

/** What a condition compares with, in the form that its field and operator ask for. */
export function FilterValueInput({
  rule: { operator, value },
  field,
  disabled,
  onChange,
}: FilterValueInputProps) {
  const { t } = useTranslation("view");
  if (takesNoValue(operator)) return null;
  const fieldClass = field ? classOfField(field.field_type) : "text";
  const isMultiple = takesList(operator);
  const picker = {
    values: valuesOf(value),
    // A single choice is stored as plain text, and clearing it stores "" instead of undefined.
    onChange: (values: string[]) => onChange(isMultiple ? values : (values[0] ?? "")),
    isMultiple,
    disabled,
  };

  if (fieldClass === "user")
    return <PersonPicker {...picker} placeholder={t("filterPanel.selectPerson", "选择成员")} />;
  // A multi_select with an operator that takes one value isn't handled here; it falls through to
  // the text input at the end.
  if (fieldClass === "select" || (fieldClass === "multi_select" && isMultiple)) {
    // Its value is the same "" that a cleared choice has, so it appears as chosen then. Lists
    // don't offer it.
    const none = { value: "", label: t("filterPanel.emptyOption", "无选项") };
    const options = choiceOptions(field?.options.choices);
    return (
      <OptionPicker
        {...picker}
        options={isMultiple ? options : [none, ...options]}
        placeholder={t("filterPanel.selectValuePlaceholder", "选择选项")}
      />
    );
  }
  if (fieldClass === "checkbox")
    return (
      <Checkbox
        aria-label={t("filterPanel.checked", "已勾选")}
        checked={value === true}
        disabled={disabled}
        onCheckedChange={(isChecked) => onChange(isChecked ? true : null)}
      />
    );
  // The field's zone is only a default: a timeZone within the stored value is spread later and
  // wins.
  if (field && fieldClass === "date")
    return (
      <DateFilterPicker
        value={{ timeZone: zoneOfField(field), ...periodIn(value) } as DateFilterValue}
        onChange={onChange}
        disabled={disabled}
      />
    );
  // A percent stored as 0.4 is shown as "40", and typing "7.3" reports 0.073. Text that isn't a
  // number yet, such as "-", is reported as it stands.
  if (field && fieldClass === "number")
    return (
      <DebouncedFilterInput
        inputMode="decimal"
        placeholder={t("filterPanel.numberPlaceholder", "输入数字")}
        value={textOfNumber(field.field_type, value)}
        normalize={(text) => textOfNumber(field.field_type, numberIn(field.field_type, text))}
        disabled={disabled}
        trailing={field.field_type === "percent" && "%"}
        onSettled={(text) => onChange(numberIn(field.field_type, text))}
      />
    );
  return (
    <DebouncedFilterInput
      placeholder={t("filterPanel.valuePlaceholder", "输入内容")}
      value={String(value ?? "")}
      disabled={disabled}
      onSettled={onChange}
    />
  );
}

/** Other programs write a day as text. */
const periodIn = (value: unknown) =>
  isDateFilterValue(value) ? value : { mode: "exactDate", exactDate: readDay(String(value ?? "")) ?? "" };

/**
 * null and undefined mean nothing chosen, while "" becomes [""] and so selects the entry for no
 * option. A single 42 becomes ["42"].
 */
const valuesOf = (value: unknown): string[] =>
  Array.isArray(value) ? value.map(String) : value === null || value === undefined ? [] : [String(value)];

/** Chooses members; those who have left keep their names. */
export function PersonPicker(props: Omit<ComponentProps<typeof OptionPicker>, "options">) {
  const { people, userDisplayNameById } = useTableMemberDisplayNames();
  const options = people.map((person) => ({
    value: person.id,
    label: person.name,
    view: (
      <span className="inline-flex max-w-40 items-center gap-1.5">
        <MemberAvatar user={person} size="sm" decorative />
        <span className="truncate">{person.name}</span>
      </span>
    ),
  }));
  // Covers only ids that are chosen but not among the current people, so those who left stay
  // visible without being offered elsewhere. An id without a known name is shown as itself.
  const left = props.values
    .filter((id) => !people.some((person) => person.id === id))
    .map((id) => ({ value: id, label: userDisplayNameById[id] ?? id }));
  return <OptionPicker {...props} options={[...options, ...left]} />;
}

const PAUSE_MS = 400;

interface DebouncedFilterInputProps extends Omit<ComponentProps<typeof Input>, "value" | "onChange"> {
  value: string;
  /** The value that a text will become, where it is written in several ways. */
  normalize?: (text: string) => string;
  /** Called once the person rests, or leaves; never in the middle of a word of an input method. */
  onSettled: (text: string) => void;
}

function DebouncedFilterInput({ value, normalize = String, onSettled, ...rest }: DebouncedFilterInputProps) {
  /** What the person types; null while nobody is typing. */
  const [typed, setTyped] = useState<string | null>(null);
  // The value last seen by render, kept to notice when the parent passes another.
  const [known, setKnown] = useState(value);
  const isComposing = useRef(false);
  const pause = useRef<ReturnType<typeof setTimeout>>(undefined);
  // Setting state during render makes React start over before the input shows a stale text;
  // updating known first keeps this from repeating. After "4." settles, the value returns as "4",
  // normalize("4.") is also "4", and the typed text stays.
  if (known !== value) {
    setKnown(value);
    // whoever rests after "4." goes on with "4.05"
    if (typed !== null && normalize(typed) !== value) setTyped(null);
  }
  // Lets a timer that began in an earlier render compare with the current value instead of the one
  // it closed over.
  const received = useRef(value);
  useEffect(() => {
    received.current = value;
    // another value from outside, or the end of the field, drops what hasn't settled
    return () => clearTimeout(pause.current);
  }, [value]);

  const settle = (text: string) => {
    // Blur and Escape can come before the pause is over; without this the same text would be
    // reported again when the timer fires.
    clearTimeout(pause.current);
    // Typing a letter and deleting it again within the pause reports nothing.
    if (text !== received.current) onSettled(text);
  };
  return (
    <Input
      {...rest}
      value={typed ?? value}
      onChange={({ target }) => {
        setTyped(target.value);
        clearTimeout(pause.current);
        // Text still being composed isn't final, so no pause starts until the composition ends.
        if (!isComposing.current) pause.current = setTimeout(settle, PAUSE_MS, target.value);
      }}
      onCompositionStart={() => {
        isComposing.current = true;
      }}
      onCompositionEnd={({ currentTarget }) => {
        isComposing.current = false;
        // Changes during the composition started no timer, so the wait for the finished text
        // begins here.
        pause.current = setTimeout(settle, PAUSE_MS, currentTarget.value);
      }}
      // by which people close the panel to see what it has found
      onKeyDown={({ key }) => {
        // Closing may remove the input, and its cleanup drops a waiting timer, so the text is
        // reported before that. During a composition Escape belongs to the input method.
        if (key === "Escape" && typed !== null && !isComposing.current) settle(typed);
      }}
      onBlur={() => {
        isComposing.current = false;
        // Reports first and then lets go of the typed text, after which the box shows the value in
        // its stored form: "4.0500" becomes "4.05".
        if (typed !== null) settle(typed);
        setTyped(null);
      }}
      boxClassName="min-w-28 flex-1"
    />
  );
}
