/*
 * Edits the default value of a field draft in two steps: first the kind of default, then, for a
 * fixed value, the value itself. The class of the field's type decides which kinds are offered and
 * which input takes the value. Changes travel upward through onChange to the owner of the draft.
 * The plain text input is the exception in that it also holds what was typed, so it has to be
 * mounted anew when the type changes.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { classOfField } from "#protocol/tables/fieldTypes.ts";
import type { FieldDefault } from "#protocol/tables/model.ts";
import { exactNumber } from "#src/tables/data/cellDisplay.ts";
import { parseDateInput } from "#src/ui/dateInput.ts";
import { SelectChipsInput } from "#src/tables/data/optionPicker.tsx";
import { readCellText } from "#src/tables/data/readCellText.ts";
import { DatePicker } from "#src/ui/datePicker.tsx";
import { Field, Input } from "#src/ui/input.tsx";
import { Select } from "#src/ui/select.tsx";
import { PersonPicker } from "../query/filterValueInput.tsx";
import type { FieldDraft } from "./fieldSettings.ts";

interface DefaultValueSettingsProps {
  draft: FieldDraft;
  problem: string | undefined;
  onChange: (value: FieldDefault | null) => void;
}

/** What a new record gets in this field when nobody says anything else. */
export function DefaultValueSettings({ draft, problem, onChange }: DefaultValueSettingsProps) {
  const { t } = useTranslation("field");
  const { type, defaultValue } = draft;
  const fieldClass = classOfField(type);
  // A draft without a default has null here, while the select needs a value of its own, so null
  // and "none" are translated into each other on the way in and out.
  const mode = defaultValue?.mode ?? "none";
  // A date field gets none, literal and created_time; a user field gets creator as its third;
  // other classes have the first two.
  const modes = [
    { value: "none" as const, label: t("defaultValue.none", "无") },
    { value: "literal" as const, label: t("defaultValue.literal", "固定值") },
    ...(fieldClass === "date"
      ? [{ value: "created_time" as const, label: t("defaultValue.createdTime", "创建记录的时间") }]
      : []),
    ...(fieldClass === "user"
      ? [{ value: "creator" as const, label: t("defaultValue.creator", "创建记录的人") }]
      : []),
  ];
  // Choosing the fixed value starts a checkbox at true, since an unticked default would do nothing
  // visible, and other classes at null. The remaining modes carry no value at all.
  return (
    <Field label={t("defaultValue.title", "默认值")} error={problem}>
      <div className="flex flex-col gap-1">
        <Select
          aria-label={t("defaultValue.title", "默认值")}
          value={mode}
          onValueChange={(next) =>
            onChange(
              next === "none"
                ? null
                : next === "literal"
                  ? { mode: next, value: fieldClass === "checkbox" ? true : null }
                  : { mode: next },
            )
          }
          options={modes}
        />
        {defaultValue?.mode === "literal" && (
          <Literal
            draft={draft}
            value={defaultValue.value}
            onChange={(value) => onChange({ mode: "literal", value })}
          />
        )}
      </div>
    </Field>
  );
}

interface LiteralProps {
  draft: FieldDraft;
  /**
   * Its shape depends on the type: a string, a list of strings, a boolean, a number or null. The
   * casts below rely on the default having been made for this same type.
   */
  value: unknown;
  onChange: (value: unknown) => void;
}

function Literal({ draft: { type, options }, value, onChange }: LiteralProps) {
  const { t } = useTranslation("field");
  const name = t("defaultValue.literal", "固定值");
  // The class picks the input, but the type itself still matters inside a case: both select
  // classes share one input, and "multi_select" is what makes it take several.
  switch (classOfField(type)) {
    case "select":
    case "multi_select":
      // Choices with an empty value are left out, as a choice that is still being written in the
      // same panel has nothing a default could refer to.
      return (
        <SelectChipsInput
          placeholder={t("view:filterPanel.selectValuePlaceholder", "选择选项")}
          choices={options.choices?.filter((choice) => choice.value)}
          multiple={type === "multi_select"}
          value={value as string | string[] | null}
          onChange={onChange}
        />
      );
    case "user": {
      // The stored shape follows this option. Wrapping and flattening turns both "a" and ["a"]
      // into ["a"] for the picker; going back, several people stay a list, while a single one
      // becomes the first id, or null once nobody is chosen.
      const isMultiple = options.multiple === true;
      return (
        <PersonPicker
          placeholder={t("view:filterPanel.selectPerson", "选择成员")}
          values={value ? [value as string | string[]].flat() : []}
          isMultiple={isMultiple}
          onChange={(ids) => onChange(isMultiple ? ids : (ids[0] ?? null))}
        />
      );
    }
    case "date":
      return (
        <DatePicker
          value={value as string | null}
          options={options}
          onChange={onChange}
          readTyped={(text) => parseDateInput(text, options.formatting)}
          takesDraft
        />
      );
    case "checkbox":
      // Anything other than true counts as off, so null shows as unticked.
      return (
        <Select
          aria-label={name}
          value={value === true ? "on" : "off"}
          onValueChange={(state) => onChange(state === "on")}
          options={[
            { value: "on", label: t("defaultValue.checked", "已勾选") },
            { value: "off", label: t("defaultValue.unchecked", "未勾选") },
          ]}
        />
      );
    default:
      return <Text label={name} type={type} options={options} value={value} onChange={onChange} />;
  }
}

/** The field for a text, which is kept as it was typed until it means something in this field. */
function Text({
  label,
  type,
  options,
  value,
  onChange,
}: Omit<LiteralProps, "draft"> & Pick<FieldDraft, "type" | "options"> & { label: string }) {
  const { i18n } = useTranslation();
  // Runs once, on mount. A later change of value from outside does not reach the input, which
  // keeps the text from being rewritten under the cursor. Numbers are turned into text by
  // exactNumber in the person's language, and null becomes an empty text.
  const [typed, setTyped] = useState(() =>
    typeof value === "number"
      ? exactNumber(type, value, i18n.language)
      : String((value as string | null) ?? ""),
  );
  return (
    <Input
      aria-label={label}
      value={typed}
      onChange={({ target }) => {
        setTyped(target.value);
        // The draft's own validation rules are left out of this reading, so what counts here is
        // whether the text fits the type and its options.
        const read = readCellText({ field_type: type, options, validation_rules: null }, target.value);
        // Text that can't be read goes up unchanged instead of being dropped, so the check of the
        // whole draft can report it. In an email field "ann" is handed on as "ann", and problemsOf
        // answers with "default".
        onChange(read.valid ? read.value : target.value);
      }}
    />
  );
}
