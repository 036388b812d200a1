/*
 * Asks a person for several answers in one question card and sends them to the session. The panel
 * keeps the answers as one record by field key; each render works out from it which fields are
 * shown, whether sending is allowed and which errors to say, and the controls write back through
 * `onChange`. In the `text_fallback` mode one text area stands in place of the fields, with its
 * own state and its own submit call.
 */
import { type ReactNode, useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import {
  submitAskUserFieldValuesForSession,
  submitAskUserTextForSession,
} from "#src/chat/runtime/answerQuestion.ts";
import type { PendingAskUser } from "#src/chat/runtime/types.ts";
import { Checkbox } from "#src/ui/choice.tsx";
import { Field, Input, Textarea } from "#src/ui/input.tsx";
import { NumberField } from "#src/ui/numberField.tsx";
import { Select } from "#src/ui/select.tsx";
import { QuestionCard } from "./questionCard.tsx";
import {
  answeredValues,
  attachmentsOf,
  type FieldValue,
  type FieldValues,
  type FormField,
  problemWith,
  readFields,
  shownFields,
  stringsOf,
} from "./formFields.ts";
import { FileField } from "./fileField.tsx";

type FormQuestion = Extract<PendingAskUser, { kind: "form" }>;

/** Several fields at once. What is wrong with one is said as soon as the person has left it. */
export function FormPanel({ question }: { question: FormQuestion }) {
  const { t } = useTranslation("chat");
  const fields = useMemo(() => readFields(question.fields), [question.fields]);
  // The initialiser runs on the first render only. Should `question.fields` change while the panel
  // stays mounted, the answers already given stay and the new fields' initial values are not
  // filled in.
  const [values, setValues] = useState<FieldValues>(() =>
    Object.fromEntries(fields.map(({ key, initial }) => [key, initial])),
  );
  // Keys of the fields that have lost focus; none is taken out again. React's blur bubbles, so
  // moving between two checkboxes of one multiselect already counts as leaving that field. An
  // error goes away when the value is put right, not through this set.
  const [left, setLeft] = useState<ReadonlySet<string>>(new Set());
  // This return stands below the hooks because React needs the same hooks in the same order on
  // each render, even when `formMode` changes.
  if (question.formMode === "text_fallback") return <TextPanel question={question} fields={fields} />;

  const shown = shownFields(fields, values);
  // Only files of shown fields count, so a failed upload in a hidden field does not block sending.
  // A file still uploading sets the busy text; one with the status "error" turns `canSend` off.
  const files = shown.flatMap(({ key }) => attachmentsOf(values[key]));
  const isUploading = files.some(({ status }) => status === "uploading");
  // `canSend` looks at all shown fields, also those not yet left, so sending can be off while no
  // error is in view.
  return (
    <QuestionCard
      question={question}
      title={question.title || t("askUser.fieldsTitle", "请填写以下信息")}
      canSend={
        shown.every((field) => !problemWith(field, values[field.key])) &&
        files.every(({ status }) => status !== "error")
      }
      busyText={isUploading ? t("askUser.uploading", "上传中...") : undefined}
      onSend={() =>
        void submitAskUserFieldValuesForSession(question.sessionId, answeredValues(fields, values))
      }
    >
      {question.message && <p className="mb-2 text-muted">{question.message}</p>}
      <div className="flex flex-col gap-2 pb-1">
        {shown.map((field) => (
          <div key={field.key} onBlur={() => setLeft((before) => new Set(before).add(field.key))}>
            <Field
              label={field.label}
              hint={field.description}
              required={field.isRequired}
              error={left.has(field.key) && problemWith(field, values[field.key])}
            >
              <Control
                field={field}
                value={values[field.key]}
                onChange={(change) =>
                  setValues((before) => ({
                    ...before,
                    [field.key]: typeof change === "function" ? change(before[field.key]) : change,
                  }))
                }
              />
            </Field>
          </div>
        ))}
      </div>
    </QuestionCard>
  );
}

export interface ControlProps {
  field: FormField;
  value: FieldValue | undefined;
  /** A function where the value may have changed meanwhile. */
  onChange: (
    value: FieldValue | undefined | ((before: FieldValue | undefined) => FieldValue | undefined),
  ) => void;
}

function Control({ field, value, onChange }: ControlProps): ReactNode {
  const { placeholder, options, limits } = field;
  switch (field.type) {
    case "textarea":
      return (
        <Textarea
          autoGrow
          rows={2}
          placeholder={placeholder}
          value={String(value ?? "")}
          onChange={({ target }) => onChange(target.value)}
        />
      );
    case "number":
      return (
        <NumberField
          placeholder={placeholder}
          value={typeof value === "number" ? value : undefined}
          min={limits.min}
          max={limits.max}
          onChange={onChange}
        />
      );
    case "select":
      return (
        <Select
          className="w-full"
          placeholder={placeholder}
          value={typeof value === "string" ? value : undefined}
          onValueChange={onChange}
          options={options.map(({ id, label }) => ({ value: id, label }))}
        />
      );
    case "multiselect": {
      // The choices stand in the order of ticking, not in that of the options: ticking b and then
      // a gives [b, a], and unticking b leaves [a].
      const chosen = stringsOf(value);
      return (
        <div role="group" aria-label={field.label} className="flex flex-wrap gap-x-5 gap-y-1">
          {options.map(({ id, label }) => (
            <Checkbox
              key={id}
              checked={chosen.includes(id)}
              onCheckedChange={(isOn) =>
                onChange(isOn ? [...chosen, id] : chosen.filter((other) => other !== id))
              }
            >
              {label}
            </Checkbox>
          ))}
        </div>
      );
    }
    case "upload":
      return <FileField field={field} value={value} onChange={onChange} />;
    // A type without a case above is answered as one line of text. Emptying it stores an empty
    // string, not undefined.
    default:
      return (
        <Input
          placeholder={placeholder}
          value={String(value ?? "")}
          onChange={({ target }) => onChange(target.value)}
        />
      );
  }
}

/** One text in place of the fields. */
function TextPanel({ question, fields }: { question: FormQuestion; fields: readonly FormField[] }) {
  const { t } = useTranslation("chat");
  const [words, setWords] = useState("");
  const labels = (isRequired: boolean) =>
    fields.flatMap((field) => (field.isRequired === isRequired ? field.label : [])).join(", ");
  // With A and C required and B optional, this gives "A, C" and "B". Where no field fits, the
  // string is empty and its paragraph is left out.
  const [required, optional] = [labels(true), labels(false)];
  // Blank text cannot be sent, and spaces around the words are cut off: " yes " goes out as "yes".
  return (
    <QuestionCard
      question={question}
      title={question.title || t("askUser.textFallbackTitle", "请用文本补充信息")}
      canSend={words.trim() !== ""}
      onSend={() => void submitAskUserTextForSession(question.sessionId, words.trim())}
    >
      {required && (
        <p className="text-muted">
          {t("askUser.textFallbackRequiredFields", "请尽量在文本里补充这些关键信息：{{fields}}", {
            fields: required,
          })}
        </p>
      )}
      {optional && (
        <p className="text-muted">
          {t("askUser.textFallbackOptionalFields", "如果方便，也可以一并说明：{{fields}}", {
            fields: optional,
          })}
        </p>
      )}
      <Textarea
        className="mt-2"
        rows={5}
        value={words}
        onChange={({ target }) => setWords(target.value)}
        aria-label={t("askUser.textFallbackTitle", "请用文本补充信息")}
        placeholder={t("askUser.textFallbackPlaceholder", "直接输入补充信息，Agent 会继续往下执行")}
      />
    </QuestionCard>
  );
}
