/*
 * Edits the validation rules of a field: one number for a list; two lengths, a pattern and a
 * message for a text. It holds no state: each edit builds a new object from the `rules` it was
 * given, and the caller has to pass that back in. An emptied text stays in the object as an empty
 * string, which `settingsOf` leaves out later.
 */
import { useTranslation } from "react-i18next";
import { coerceRuleNumber, type ValidationRules } from "#protocol/tables/rules.ts";
import { Field, Input } from "#src/ui/input.tsx";
import { NumberField } from "#src/ui/numberField.tsx";

interface RuleSettingsProps {
  /** What is counted: characters, or entries. */
  kind: "text" | "list";
  rules: ValidationRules;
  patternProblem: string | undefined;
  onChange: (rules: ValidationRules) => void;
}

/** What the values of a field have to keep to. */
export function RuleSettings({ kind, rules, patternProblem, onChange }: RuleSettingsProps) {
  const { t } = useTranslation("field");
  // Makes the props of one number field, so that the three limits are read, changed and cleared
  // alike.
  const number = (name: "min_length" | "max_length" | "max_items") => ({
    value: coerceRuleNumber(rules[name]),
    min: 0,
    // Limits are kept as whole numbers: 2.6 becomes 3.
    onChange: (value: number) => onChange({ ...rules, [name]: Math.round(value) }),
    onClear: () => {
      // Clearing takes the key out altogether, so an emptied field doesn't leave a 0 behind.
      const { [name]: _, ...rest } = rules;
      onChange(rest);
    },
  });
  if (kind === "list")
    return (
      <Field label={t("ruleSettings.maxItems", "最多几项")}>
        <NumberField {...number("max_items")} />
      </Field>
    );
  return (
    <>
      <div className="flex gap-2">
        <Field label={t("ruleSettings.minLength", "最少字数")} className="flex-1">
          <NumberField {...number("min_length")} />
        </Field>
        <Field label={t("ruleSettings.maxLength", "最多字数")} className="flex-1">
          <NumberField {...number("max_length")} />
        </Field>
      </div>
      <Field label={t("ruleSettings.pattern", "格式（正则表达式）")} error={patternProblem}>
        <Input
          value={rules.pattern ?? ""}
          maxLength={1000}
          spellCheck={false}
          className="font-mono"
          onChange={({ target }) => onChange({ ...rules, pattern: target.value })}
        />
      </Field>
      <Field label={t("ruleSettings.message", "不符合时的提示")}>
        <Input
          value={rules.message ?? ""}
          maxLength={500}
          onChange={({ target }) => onChange({ ...rules, message: target.value })}
        />
      </Field>
    </>
  );
}
