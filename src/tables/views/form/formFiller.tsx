/*
 * Draws a form from its meta and carries what somebody enters through checking and sending to the
 * final screen. useKeptValues holds the values and mirrors them into the window's memory, while
 * the rows show them and report changes back up. A submit reads and checks the values, sends them
 * with a time limit and forgets them only once an answer has come; after a failure they stay in
 * place beside a message. The keyboard moves to a faulty row when a try has ended, not while
 * errors are being mended, which is why errors and refused are two states.
 */
import { type ReactNode, useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { FormMeta, FormSubmitAnswer, FormTableField } from "#protocol/api/form.ts";
import { linksOne } from "#protocol/tables/fieldTypes.ts";
import { isRequiredInForm } from "#protocol/tables/form.ts";
import { isEmptyValue } from "#protocol/tables/rules.ts";
import type { CellValue, LinkedRecord } from "#protocol/tables/model.ts";
import { withTimeout } from "#src/services/flow.ts";
import { keepInWindow, readFromWindow } from "#src/services/windowMemory.ts";
import { formatCellDisplayText } from "#src/tables/data/cellDisplay.ts";
import { listOf } from "#src/tables/data/listValues.ts";
import type { TablePerson } from "#src/tables/data/members.ts";
import { FieldValueEditor } from "#src/tables/records/fieldValueEditor.tsx";
import { Button } from "#src/ui/button.tsx";
import { FieldTypeIcon } from "#src/ui/fieldIcons.tsx";
import { Field } from "#src/ui/input.tsx";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { type FormValues, readForm, startingValues } from "./filledForm.ts";
import { FormAttachmentInput } from "./formAttachmentInput.tsx";
import { formFailureText, FormRefusal, type FormSource } from "./formSource.ts";
import { FormSubmittedScreen } from "./formSubmittedScreen.tsx";

/**
 * late is handed an object with a default key, so the named export is put under that key here.
 */
const LinkRecordPicker = late(async () => ({
  default: (await import("#src/ui/linkRecords.tsx")).LinkRecordPicker,
}));

const SUBMIT_TIMEOUT_MS = 30_000;

interface FormFillerProps {
  meta: FormMeta;
  source: FormSource;
  /** Told when the form isn't there any more. What was filled in stays. */
  onGone?: () => void;
  /** Reads the form anew where it may have changed since it was opened. */
  renew?: () => Promise<void>;
}

/** A form as people fill it in, in the window and in any browser. */
export function FormFiller({ meta, source, onGone, renew }: FormFillerProps) {
  const { t } = useTranslation("view");
  const { config, fields, title } = meta;
  // The whole object is kept as well, since the notices about a restored draft and about fields no
  // longer asked for are read from it further down.
  const kept = useKeptValues(source.draftKey, fields);
  const { values, change, forget } = kept;
  const [errors, setErrors] = useState<Readonly<Record<string, string>>>({});
  /** What the last try has found; the errors go as they are mended. */
  const [refused, setRefused] = useState(errors);
  const [failure, setFailure] = useState("");
  const [isSending, setIsSending] = useState(false);
  // A count and not a flag, because several fields can be uploading at once: with two under way,
  // the first to finish leaves 1 and the form still waits.
  const [uploads, setUploads] = useState(0);
  const [done, setDone] = useState<FormSubmitAnswer | null>(null);
  const people = usePeople(source, fields);
  const form = useRef<HTMLFormElement>(null);
  /** Sent before a file has arrived, the form would go without it. */
  const upload: FormSource["upload"] = async (file, options) => {
    setUploads((count) => count + 1);
    try {
      return await source.upload(file, options);
    } finally {
      // Runs after a failed upload too; otherwise the count would stay above zero and the form
      // could never be sent.
      setUploads((count) => count - 1);
    }
  };

  // Both states get the same findings. From here on errors shrinks as fields are changed, while
  // refused stays until the next try.
  const refuse = (found: Readonly<Record<string, string>>) => {
    setErrors(found);
    setRefused(found);
  };
  // Runs when a try has found something and again when sending ends. A refusal from the server
  // arrives while isSending is still true, so the second run is the one that moves the keyboard.
  // On the first render refused is empty and nothing is focused.
  useEffect(() => {
    // while the form is being sent, no field takes the keyboard
    if (isSending) return;
    const rows = form.current?.querySelectorAll<HTMLElement>("[data-field]") ?? [];
    // The rows come in page order, so the topmost faulty one wins, whatever the order of the keys
    // in refused.
    const row = [...rows].find(({ dataset }) => refused[dataset.field!]);
    row?.scrollIntoView({ block: "center" });
    // The row has just been centred; preventScroll keeps the focus from moving the page again.
    row?.querySelector<HTMLElement>("input, textarea, button, [tabindex]")?.focus({ preventScroll: true });
  }, [refused, isSending]);
  // An error whose field has no row would go unseen. With errors { diet: "Fill in" } and only the
  // field "files" on the page, this finds "diet", and its message is shown above the button
  // instead.
  const homeless = Object.keys(errors).find((id) => !fields.some((field) => field.id === id));
  const problem = failure || (homeless && errors[homeless]);
  // One try from start to end. It relies on the caller to have checked that nothing is being sent
  // or uploaded, and leaves the values alone unless an answer comes.
  const submit = async () => {
    setFailure("");
    const read = readForm(fields, config, values, {
      required: t("form.requiredField", "请填写此项"),
      noAddress: t("form.invalidUrl", "请输入有效的网址"),
    });
    // Called with an empty result as well, which clears the errors of the last try.
    refuse(read.errors);
    if (Object.keys(read.errors).length > 0) return;
    setIsSending(true);
    try {
      // Running out of time yields null instead of an exception, so it gets its own message and
      // the draft is kept.
      const answer = await withTimeout(source.submit(read.cells), SUBMIT_TIMEOUT_MS, null);
      if (!answer) return setFailure(t("form.submitTimeout", "提交超时，请检查网络后重试"));
      // Must come after the check for an answer: forgetting earlier would lose the entries when
      // the time runs out.
      forget();
      setDone(answer);
    } catch (error) {
      // Checked before fieldId, because a form that is gone has no field left to mend.
      if (error instanceof FormRefusal && error.isGone) {
        onGone?.();
        return setFailure(
          t("form.closedMeanwhile", "此表单已停止接收填写。你填写的内容仍在这里，可以复制到新链接中。"),
        );
      }
      if (error instanceof FormRefusal && error.fieldId) {
        // the form may have a question by now that isn't on this page yet
        await renew?.().catch(() => undefined);
        // Comes after the renewal, so a newly added field can have its row by the time the
        // keyboard is moved there.
        return refuse({ [error.fieldId]: error.message });
      }
      setFailure(formFailureText(error));
    } finally {
      setIsSending(false);
    }
  };

  // Stands below all hooks, as React needs them to run in the same order on every render. Going
  // back to the form shows starting values, since forget has already reset them.
  if (done)
    return (
      <FormSubmittedScreen
        message={done.message}
        redirectUrl={done.redirect_url}
        allowMultiple={config.allow_multiple !== false}
        onFillAgain={() => setDone(null)}
      />
    );
  return (
    <form
      ref={form}
      noValidate
      onSubmit={(event) => {
        event.preventDefault();
        // The button's loading state isn't relied on alone: a submit event that comes while
        // something is under way ends here.
        if (!isSending && uploads === 0) void submit();
      }}
      className="flex w-full flex-col gap-5"
    >
      <FormHead meta={meta}>
        <h1 className="text-2xl font-semibold text-balance break-words">
          {title || t("form.untitledForm", "未命名表单")}
        </h1>
        {config.description && (
          <p className="mt-1 break-words whitespace-pre-wrap text-muted">{config.description}</p>
        )}
      </FormHead>
      {kept.isRestored && (
        <p role="status" className="text-sm text-muted">
          {t("form.draftRestored", "已恢复上次填写的草稿")}
        </p>
      )}
      {fields.length === 0 && <p className="text-muted">{t("form.noFields", "还没有字段")}</p>}
      {fields.map((field) => (
        <FormFieldRow
          key={field.id}
          field={field}
          description={config.field_configs?.[field.id]?.description}
          isRequired={isRequiredInForm(field, config)}
          value={values[field.id]}
          error={errors[field.id]}
          disabled={isSending}
          people={people}
          source={source}
          upload={upload}
          onChange={(value) => {
            change(field, value);
            // Only errors changes. If refused changed as well, the effect would run in the middle
            // of typing and pull the keyboard to the next faulty row.
            if (errors[field.id]) setErrors(({ [field.id]: _mended, ...rest }) => rest);
          }}
        />
      ))}
      {kept.noLongerAsked.map((field) => (
        <NoLongerAsked key={field.id} field={field} value={values[field.id]} people={people} />
      ))}
      {problem && (
        <p role="alert" className="text-danger">
          {problem}
        </p>
      )}
      {fields.length > 0 && (
        <Button
          type="submit"
          variant="primary"
          size="large"
          loading={isSending || uploads > 0}
          className="self-start"
        >
          {config.submit_label?.trim() || t("form.defaultSubmitLabel", "提交")}
        </Button>
      )}
    </form>
  );
}

/** The form's pictures, and what stands below them. */
function FormHead({
  meta: { cover_url, logo_url },
  children,
}: {
  meta: Pick<FormMeta, "cover_url" | "logo_url">;
  children: ReactNode;
}) {
  return (
    <header>
      {cover_url && <img src={cover_url} alt="" className="mb-4 h-40 w-full rounded-card object-cover" />}
      {logo_url && <img src={logo_url} alt="" className="mb-3 size-16 rounded-card object-contain" />}
      {children}
    </header>
  );
}

interface FormFieldRowProps {
  field: FormTableField;
  description: string | undefined;
  isRequired: boolean;
  value: unknown;
  error: string | undefined;
  disabled: boolean;
  people: readonly TablePerson[];
  source: FormSource;
  upload: FormSource["upload"];
  onChange: (value: unknown) => void;
}

/**
 * Joins the label, the error and the editor of one field. The data-field attribute on its outer
 * element is what the form searches for when it looks for a faulty row. Attachments and links get
 * their own inputs, as they need the source or the counted upload.
 */
function FormFieldRow(props: FormFieldRowProps) {
  const { field, description, isRequired, value, error, disabled, people, source, upload, onChange } = props;
  const { i18n } = useTranslation();
  // the table notes the moment by itself
  const isFixed = disabled || field.default_value?.mode === "last_modified_time";
  // Turns the list into a lookup by id: a person with id "u1" and name "Ana" becomes { u1: "Ana"
  // }. Until the people have loaded it is empty.
  const userDisplayNameById = Object.fromEntries(people.map(({ id, name }) => [id, name]));
  return (
    <div data-field={field.id}>
      <Field
        label={
          <span className="inline-flex items-center gap-1.5 text-base">
            <FieldTypeIcon type={field.field_type} size={14} className="text-faint" />
            {field.name}
          </span>
        }
        required={isRequired}
        description={description && <span className="break-words whitespace-pre-wrap">{description}</span>}
        error={error}
      >
        <FieldValueEditor
          field={field}
          value={value}
          onChange={onChange}
          disabled={isFixed}
          people={people}
          words={{ language: i18n.language, userDisplayNameById }}
          renderAttachment={() => (
            <FormAttachmentInput value={value} onChange={onChange} disabled={isFixed} upload={upload} />
          )}
          renderLink={() => <FormLinkInput {...{ field, value, onChange, source }} disabled={isFixed} />}
        />
      </Field>
    </div>
  );
}

/** What somebody has filled in before the field was taken off the form. */
function NoLongerAsked({ field, value, people }: Pick<FormFieldRowProps, "field" | "value" | "people">) {
  const { t, i18n } = useTranslation("view");
  const userDisplayNameById = Object.fromEntries(people.map(({ id, name }) => [id, name]));
  const words = { language: i18n.language, userDisplayNameById };
  return (
    <div data-field={field.id} role="status" className="rounded-control border border-line p-3">
      <p className="text-muted">{field.name}</p>
      <p className="break-words whitespace-pre-wrap select-text">
        {formatCellDisplayText(value as CellValue, field, words)}
      </p>
      <p className="mt-1 text-sm text-danger">
        {t("form.noLongerAsked", "表单已不再询问此项，你填写的内容不会提交。你可以把它复制到别处。")}
      </p>
    </div>
  );
}

interface FormLinkInputProps extends Pick<FormFieldRowProps, "field" | "value" | "onChange" | "source"> {
  disabled: boolean;
}

/**
 * Shows the linked records on a button that opens the picker. The choice reaches the form only
 * when it is confirmed, as pairs of id and title; confirming with nothing selected gives null and
 * not an empty list.
 */
function FormLinkInput({ field, value, onChange, source, disabled }: FormLinkInputProps) {
  const { t } = useTranslation("view");
  const [isOpen, setIsOpen] = useState(false);
  // A record without a title is shown by its id: titles "Oak" and "" with ids "r1" and "r2" read
  // "Oak, r2".
  const links = listOf(value as CellValue) as readonly LinkedRecord[];
  return (
    <>
      <Button disabled={disabled} onClick={() => setIsOpen(true)} className="max-w-full self-start">
        <span className="truncate">
          {links.map(({ id, title }) => title || id).join(", ") || t("form.linkPlaceholder", "关联记录")}
        </span>
      </Button>
      {isOpen && (
        <LateParts>
          <LinkRecordPicker
            open
            onOpenChange={setIsOpen}
            title={t("form.linkPicker.title", "选择关联：{{name}}", { name: field.name })}
            selected={links}
            multiple={!linksOne(field.options)}
            loadRecords={source.loadRecords(field.id)}
            onConfirm={(records) =>
              onChange(records.length > 0 ? records.map(({ id, title }) => ({ id, title })) : null)
            }
          />
        </LateParts>
      )}
    </>
  );
}

/**
 * Loads the names only when some field asks for a person, and starts with an empty list.
 */
function usePeople(source: FormSource, fields: readonly FormTableField[]): readonly TablePerson[] {
  const [people, setPeople] = useState<readonly TablePerson[]>([]);
  // Reduced to a boolean so that a renewed fields array doesn't by itself load the people again;
  // only a change of this answer or of the source does.
  const asksForPeople = fields.some(({ field_type }) => field_type === "user");
  useEffect(() => {
    if (!asksForPeople) return;
    // without them the list is empty, and all other fields can be filled in
    source.people().then(setPeople, () => undefined);
  }, [source, asksForPeople]);
  return people;
}

/** Keeps what somebody has filled in over a reload, until it is sent. */
function useKeptValues(key: string, fields: readonly FormTableField[]) {
  const name = `form ${key}`;
  // Read once and held, because isRestored compares the current values with this very object.
  const [start] = useState(() => readFromWindow(name) as FormValues | undefined);
  // A draft replaces the starting values as a whole; the two aren't merged.
  const [values, setValues] = useState<FormValues>(() => start ?? startingValues(fields));
  /** The fields in which somebody has written: they may be taken off the form. */
  const [touched, setTouched] = useState(
    () => (readFromWindow(`${name} fields`) ?? {}) as Readonly<Record<string, FormTableField>>,
  );
  // isRestored goes by identity: the first change makes a new object, and the notice disappears.
  // noLongerAsked goes by touched, so a starting value that nobody edited doesn't turn up there
  // when its field is removed.
  return {
    values,
    isRestored: start !== undefined && values === start,
    noLongerAsked: Object.values(touched).filter(
      ({ id }) => !isEmptyValue(values[id]) && !fields.some((field) => field.id === id),
    ),
    change(field: FormTableField, value: unknown) {
      // Builds on the newest values and not on those of the last render, so that changes in quick
      // succession, or an upload that ends late, don't overwrite each other.
      setValues((now) => {
        const next = { ...now, [field.id]: value };
        keepInWindow(name, next);
        return next;
      });
      setTouched((now) => {
        // The field is noted at its first change only; returning the same object also spares a
        // render and a write.
        if (now[field.id]) return now;
        const next = { ...now, [field.id]: field };
        keepInWindow(`${name} fields`, next);
        return next;
      });
    },
    // Clears the window and the state together. If the state kept the old values, the next change
    // would write them back as a draft.
    forget() {
      keepInWindow(name, undefined);
      keepInWindow(`${name} fields`, undefined);
      setValues(startingValues(fields));
      setTouched({});
    },
  };
}
