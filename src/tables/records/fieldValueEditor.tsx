import { ExternalLink } from "lucide-react";
import { type ReactNode, use, useState } from "react";
import { flushSync } from "react-dom";
import { useTranslation } from "react-i18next";
import { isSystemField } from "#protocol/tables/fieldTypes.ts";
import type { CellValue, FieldOptions, TableField } from "#protocol/tables/model.ts";
import { formatNumberFieldValue } from "#protocol/tables/shownText.ts";
import { type CellWords, exactNumber, maxRating } from "#src/tables/data/cellDisplay.ts";
import { CellValueContent } from "#src/tables/data/cellValueContent.tsx";
import { parseDateInput } from "#src/ui/dateInput.ts";
import { listOf } from "#src/tables/data/listValues.ts";
import type { TablePerson } from "#src/tables/data/members.ts";
import { normalizeOpenableUrl } from "#src/tables/data/openableUrl.ts";
import { IconButton } from "#src/ui/button.tsx";
import { Checkbox } from "#src/ui/choice.tsx";
import { cx } from "#src/ui/className.ts";
import { DatePicker } from "#src/ui/datePicker.tsx";
import { Input, Textarea } from "#src/ui/input.tsx";
import { LinkContext } from "#src/ui/linkContext.ts";
import { ChoiceSelect, PersonSelect } from "./form/choiceSelect.tsx";
import { RatingEditor } from "./form/ratingEditor.tsx";

export interface FieldValueEditorProps {
  field: Pick<TableField, "id" | "name" | "field_type" | "options">;
  /** What the cell holds, or a text as it was typed. */
  value: unknown;
  onChange: (value: unknown) => void;
  disabled?: boolean;
  /** How the field looks; "bare" is like a text to read until somebody goes there. */
  look?: "boxed" | "bare";
  /** The people whom a field of people can name. */
  people: readonly TablePerson[];
  words: CellWords;
  /** Whether other words than the choices' become one, with the record that holds them. */
  mayAddChoices?: boolean;
  renderLink?: (() => ReactNode) | undefined;
  renderAttachment?: (() => ReactNode) | undefined;
}

/**
 * The control for a value of any field, also where there is no table around it. It gives texts as they were typed:
 * `readEntered()` makes cells of them. Stands in a `Field`, which names it.
 */
export function FieldValueEditor(props: FieldValueEditorProps) {
  const { field, value, onChange, disabled = false, look = "boxed", people, words, mayAddChoices } = props;
  const { field_type: type, options } = field;
  const bare = look === "bare" ? BARE : undefined;
  if (type === "link" && props.renderLink) return props.renderLink();
  if (type === "attachment" && props.renderAttachment) return props.renderAttachment();
  if (disabled || isSystemField(type) || type === "link" || type === "attachment")
    return (
      <output className={cx("block min-w-0 break-words select-text", bare && "px-2 py-1")}>
        <CellValueContent field={field} value={value as CellValue} words={words} />
      </output>
    );

  switch (type) {
    case "select":
    case "single_select":
    case "multi_select":
      return (
        <ChoiceSelect
          field={field}
          value={listOf(value as CellValue).map(String)}
          onChange={(chosen) =>
            onChange(type === "multi_select" ? (chosen.length > 0 ? chosen : null) : (chosen[0] ?? null))
          }
          mayAddChoices={mayAddChoices}
          className={bare}
        />
      );
    case "user":
      return (
        <PersonSelect
          people={people}
          userDisplayNameById={words.userDisplayNameById ?? {}}
          value={listOf(value as CellValue).map(String)}
          isMultiple={options.multiple === true}
          onChange={(chosen) => onChange(chosen.length > 0 ? chosen : null)}
          className={bare}
        />
      );
    case "date":
      return (
        <DatePicker
          value={typeof value === "string" ? value : null}
          options={options}
          onChange={onChange}
          readTyped={(text) => parseDateInput(text, options.formatting)}
          takesDraft
          className={bare && BARE_DATE}
        />
      );
    case "checkbox":
      return (
        <span className={cx("flex h-7 items-center", bare && "px-2")}>
          <Checkbox checked={value === true} onCheckedChange={onChange} />
        </span>
      );
    case "rating":
      return (
        <RatingEditor
          value={Number(value ?? 0)}
          max={maxRating(field)}
          onChange={(stars) => onChange(stars || null)}
          className={bare && "px-2"}
        />
      );
    case "number":
    case "currency":
    case "percent":
      return <NumberEditor {...{ type, options, value, onChange, words }} className={bare} />;
    case "text":
    case "long_text":
    case "url":
    case "email":
    case "phone":
      return <TextEditor type={type} text={textOf(value)} onChange={onChange} className={bare} />;
  }
}

const BARE = "border-transparent bg-transparent hover:border-line-strong";
/**
 * The style of a date's field without its own box: that lies within what gets the classes. Which form a date has shows
 * where somebody types one.
 */
const BARE_DATE =
  "[&>span]:border-transparent [&>span]:bg-transparent hover:[&>span]:border-line-strong [&:not(:hover,:focus-within)_svg]:invisible [&:not(:focus-within)_input]:placeholder:text-transparent";

const textOf = (value: unknown) => (value === undefined || value === null ? "" : String(value as string));

interface TextEditorProps {
  type: string;
  text: string;
  onChange: (text: string) => void;
  className: string | undefined;
}

function TextEditor({ type, text, onChange, className }: TextEditorProps) {
  // also in other texts somebody may have pasted lines, which a field of one line would drop
  const [hasLines] = useState(type === "long_text" || text.includes("\n"));
  if (hasLines)
    return (
      <Textarea
        autoGrow
        rows={1}
        value={text}
        onChange={(event) => onChange(event.target.value)}
        className={cx("min-h-7", className)}
      />
    );
  return (
    <Input
      // "email" and "url" would have the browser check in its own way
      type={type === "phone" ? "tel" : "text"}
      value={text}
      onChange={(event) => onChange(event.target.value)}
      trailing={type === "url" && <OpenAddress address={text} />}
      boxClassName={className}
    />
  );
}

interface NumberEditorProps extends Pick<FieldValueEditorProps, "value" | "onChange" | "words"> {
  type: "number" | "currency" | "percent";
  options: FieldOptions;
  className: string | undefined;
}

/** Edits a number. It is written as people read it, with all its digits while it is edited. */
function NumberEditor({ type, options, value, onChange, words, className }: NumberEditorProps) {
  const [hasFocus, setHasFocus] = useState(false);
  const text =
    typeof value !== "number"
      ? textOf(value)
      : hasFocus
        ? exactNumber(type, value, words.language)
        : formatNumberFieldValue(value, type, words.language, options);
  return (
    <Input
      inputMode="decimal"
      value={text}
      onChange={(event) => onChange(event.target.value)}
      onFocus={({ target }) => {
        const isWhole = target.selectionStart === 0 && target.selectionEnd === target.value.length;
        // who comes by the tab key writes over the whole number
        flushSync(() => setHasFocus(true));
        if (isWhole) target.select();
      }}
      onBlur={() => setHasFocus(false)}
      trailing={type === "percent" && hasFocus && "%"}
      className="tabular-nums"
      boxClassName={className}
    />
  );
}

function OpenAddress({ address }: { address: string }) {
  const { t } = useTranslation("record");
  const open = use(LinkContext);
  const url = normalizeOpenableUrl(address);
  return (
    url && (
      <IconButton size="small" label={t("form.openAddress", "打开链接")} onClick={() => open(url)}>
        <ExternalLink size={14} />
      </IconButton>
    )
  );
}
