/*
 * Shows a form question of the agent and sends what the person fills in. The question's fields and
 * add-ons are read into one answer that useHalfAnswer holds, together with the chosen add-ons and
 * a free text. From this answer each render works out which fields count, which are in sight,
 * whether anything is wrong and whether a file is still on its way. Changes come back from the
 * field lists as functions on the values before them, and sending passes the values and their
 * files to the runtime. In the "text_fallback" mode a single text takes the place of all this.
 */
import { Fragment, useMemo } from "react";
import { useTranslation } from "react-i18next";
import {
  submitAskUserFieldValuesForSession,
  submitAskUserTextForSession,
} from "#src/chat/runtime/answerQuestion.ts";
import type { PendingAskUser } from "#src/chat/runtime/types.ts";
import { Textarea } from "#src/ui/input.tsx";
import { ToggleChip } from "#src/ui/chips.tsx";
import { FieldBox, FieldGroupList } from "./fieldGroupList.tsx";
import {
  answeredValues,
  answersAround,
  type FieldValues,
  filesIn,
  isUploading,
  keptValues,
  problemIn,
  shownFields,
  valuesInSight,
  writtenIn,
} from "./formAnswers.ts";
import { type FormAddon, type FormField, readAddons, readFields } from "./formFields.ts";
import { QuestionCard } from "./questionCard.tsx";
import { useHalfAnswer } from "../useHalfAnswer.ts";
import { listed } from "#src/services/phrases.ts";

type FormQuestion = Extract<PendingAskUser, { kind: "form" }>;

/**
 * All that the person has done with one question, held as one value so that it is kept and found
 * again together. Values of an add-on that was taken away stay in here.
 */
interface FormAnswer {
  values: FieldValues;
  /** The keys of what the person has added. */
  added: readonly string[];
  /** The words that take the place of the fields. */
  words: string;
}

/** Several fields at once, and more that the person can add. */
export function AskFormPanel({ question }: { question: FormQuestion }) {
  const { t } = useTranslation("chat");
  // The panel renders at every keystroke, so fields and add-ons are read again only when the
  // question brings new ones.
  const own = useMemo(() => readFields(question.fields), [question.fields]);
  const addons = useMemo(() => readAddons(question.addons), [question.addons]);
  // Covers add-ons that aren't chosen as well, so that their answers are kept too. The form's own
  // fields come last: if an add-on and the form both have a field "note", the form's default wins
  // in Object.fromEntries.
  const possible = [...addons.flatMap((addon) => addon.fields), ...own];
  // The functions give, in this order, the answer to start with, the answer as it is to be kept
  // with the words and files that stand for it, and a form of it for the time of an upload. The
  // last returns undefined when no file is on its way.
  const [{ values, added, words }, setAnswer] = useHalfAnswer<FormAnswer>(
    question,
    () => ({
      values: Object.fromEntries(possible.map(({ key, defaultValue }) => [key, defaultValue])),
      added: addons.flatMap(({ key, defaultActive }) => (defaultActive ? key : [])),
      words: "",
    }),
    (answer) => {
      // Files are gathered from the values that remain after keptValues. A text typed by the
      // person goes before one made from the fields, so the fields only speak where the text is
      // blank.
      const kept = { ...answer, values: keptValues(possible, answer.values) };
      const words = answer.words.trim() || writtenIn(possible, kept.values);
      return { answer: kept, words, files: filesIn(kept.values) };
    },
    (answer) =>
      isUploading(answer.values)
        ? { ...answer, values: keptValues(possible, answer.values, true) }
        : undefined,
  );
  // This return has to stay below the hooks, which must run in the same order whatever the mode
  // is.
  if (question.formMode === "text_fallback")
    return (
      <AskTextFallbackPanel
        question={question}
        fields={own}
        addons={addons}
        words={words}
        onChange={(next) => setAnswer((before) => ({ ...before, words: next }))}
      />
    );

  // Add-ons appear in the order of the question, not in the order in which they were pressed.
  const active = addons.filter(({ key }) => added.includes(key));
  // Only chosen add-ons count from here on. A required upload in an add-on that isn't chosen
  // therefore can't block sending.
  const fields = [...own, ...active.flatMap((addon) => addon.fields)];
  const shown = shownFields(fields, values);
  // Waiting and the files to send both go by these values alone, so a file in a hidden field
  // neither holds the form up nor is sent.
  const seen = valuesInSight(fields, values);
  // Shared by the list of own fields and those of the add-ons, since all of them write into the
  // same flat values.
  const list = {
    values,
    around: answersAround(fields, shown, values),
    // The change is applied to the newest values. A file that arrives late thus can't undo what
    // was typed since its upload began.
    onChange: (change: (before: FieldValues) => FieldValues) =>
      setAnswer((before) => ({ ...before, values: change(before.values) })),
  };
  // Only the key is added or removed. The values are left alone, so an add-on that is pressed
  // again comes back with what was written in it.
  const toggle = (key: string) =>
    setAnswer((before) => ({
      ...before,
      added: before.added.includes(key)
        ? before.added.filter((each) => each !== key)
        : [...before.added, key],
    }));
  return (
    <QuestionCard
      question={question}
      title={question.title || t("askUser.fieldsTitle", "请填写以下信息")}
      canSend={!problemIn(fields, values)}
      busyText={isUploading(seen) ? t("askUser.uploading", "上传中...") : undefined}
      onSend={() =>
        void submitAskUserFieldValuesForSession(
          question.sessionId,
          answeredValues(fields, values),
          filesIn(seen),
        )
      }
    >
      {question.message && <p className="mb-2 text-muted">{question.message}</p>}
      <div className="flex flex-col gap-2 pb-1">
        <FieldGroupList {...list} fields={shown.filter((field) => own.includes(field))} />
        {active.map((addon) => {
          // Fields are matched by identity, not by key, so shownFields has to hand on the same
          // objects it was given; copies would appear nowhere.
          const more = (
            <FieldGroupList {...list} fields={shown.filter((field) => addon.fields.includes(field))} />
          );
          // An add-on "Note" with the single field "Note" goes without a box, as the same title
          // would otherwise stand there twice.
          const isNamedByField = addon.fields.length === 1 && addon.fields[0]!.label === addon.label;
          return isNamedByField ? (
            <Fragment key={addon.key}>{more}</Fragment>
          ) : (
            <FieldBox key={addon.key} title={addon.label}>
              {more}
            </FieldBox>
          );
        })}
        {addons.length > 0 && (
          <div className="flex flex-wrap gap-1.5">
            {addons.map(({ key, label }) => (
              <ToggleChip key={key} isOn={added.includes(key)} onToggle={() => toggle(key)}>
                {label}
              </ToggleChip>
            ))}
          </div>
        )}
      </div>
    </QuestionCard>
  );
}

/**
 * The text belongs to the caller, which keeps it beside the field values; this panel holds no
 * state of its own.
 */
interface AskTextFallbackPanelProps {
  question: FormQuestion;
  fields: readonly FormField[];
  addons: readonly FormAddon[];
  words: string;
  onChange: (words: string) => void;
}

/** A field for one text in place of all others. */
function AskTextFallbackPanel({ question, fields, addons, words, onChange }: AskTextFallbackPanelProps) {
  const { t } = useTranslation("chat");
  // Lists the labels of either the required or the other fields. With "Shop" required and "Note"
  // not, labels(true) names Shop and labels(false) names Note. A group counts by its own label,
  // and its inner fields aren't named.
  const labels = (isRequired: boolean) =>
    listed(fields.flatMap((field) => (field.required === isRequired ? field.label : [])));
  const [required, optional] = [labels(true), labels(false)];
  // The names of the fields are only a hint: any text that isn't blank can be sent, even if it
  // leaves out a required one. It goes without the spaces around it.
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
      {addons.length > 0 && (
        <p className="text-muted">
          {t("askUser.textFallbackAddons", "可选扩展项包括：{{addons}}", {
            addons: listed(addons.map(({ label }) => label)),
          })}
        </p>
      )}
      <Textarea
        className="mt-2"
        rows={5}
        value={words}
        onChange={({ target }) => onChange(target.value)}
        aria-label={t("askUser.textFallbackTitle", "请用文本补充信息")}
        placeholder={t("askUser.textFallbackPlaceholder", "直接输入补充信息，Agent 会继续往下执行")}
      />
    </QuestionCard>
  );
}
