/*
 * Shows a record, or the form for a new one, in a dialog over its table, and saves what is entered
 * there. `RecordFormDialog` and `NewRecordDialog` both wrap their form in `RecordFrame`, and both
 * forms are drawn by `FormBody`. The frame and the form inside it share a `leaving` ref: the form
 * writes into it whether something is unsaved and how to save it, and the frame and the arrows to
 * neighbouring records read it before they go. Saving runs from `FormBody` through the form's
 * `submit` to `settled`, which turns a refused change into an error and lets one without an answer
 * pass.
 */
import { ChevronDown, ChevronUp, History, MessageSquare } from "lucide-react";
import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { newId } from "#protocol/ids.ts";
import { applyFieldDefaultValues } from "#protocol/tables/defaults.ts";
import type { LinkedRecord, TableField, TableRecord } from "#protocol/tables/model.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { failureText } from "#src/services/failureText.ts";
import { withTimeout } from "#src/services/flow.ts";
import { useUnsavedQuestion } from "#src/shell/useUnsavedQuestion.tsx";
import { formatCellDisplayText } from "#src/tables/data/cellDisplay.ts";
import { createRecords, dropDraft, editCells } from "#src/tables/data/changes.ts";
import { tellConflicts } from "#src/tables/data/notices.ts";
import { useReadRecord, useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { holdUnsaved } from "#src/tables/data/session.ts";
import type { ChangeAnswer, TableSession } from "#src/tables/data/types.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { Dialog, DialogContent, DialogTitle, focusBox } from "#src/ui/dialog.tsx";
import { caretToEnd } from "#src/ui/editing.ts";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { RecordComments } from "../comments/recordComments.tsx";
import { type EnteredCell, type RecordForm, useRecordForm } from "../form/recordForm.ts";
import { RecordHistory } from "../history/recordHistory.tsx";
import type { NewRecordOptions, RecordFocus } from "../openRecord.ts";
import { TrashedNotice } from "../trashedNotice.tsx";
import { RecordFields } from "./recordFields.tsx";
import { useNeighbours } from "./useNeighbours.ts";
import { useRecordWords } from "#src/tables/data/useRecordWords.ts";

interface RecordDialogProps extends RecordFocus {
  recordId: string;
  isReadOnly?: boolean;
  onClose: () => void;
  /** Goes to the record before or after this one. */
  onGo?: (recordId: string) => void;
}

/** One record with all its fields, and what people say about it. */
export function RecordFormDialog(props: RecordDialogProps) {
  // Below, `recordId` serves as the key of the form, the comments and the history, so going to
  // another record starts each of them afresh, while the frame and the open panels stay.
  const { recordId, withComments = false, withHistory = false, commentId, isReadOnly = false } = props;
  const { onClose, onGo } = props;
  const { t } = useTranslation("record");
  // The props only decide what is open at first; after that the buttons in the head do. A comment
  // to be found opens the panel even without `withComments`.
  const [showsComments, setShowsComments] = useState(withComments || commentId !== undefined);
  const [showsHistory, setShowsHistory] = useState(withHistory);
  // State rather than a ref: setting it draws the dialog again, so that the history gets its
  // container once that element exists.
  const [box, setBox] = useState<HTMLElement | null>(null);
  // Both have to agree: the person's right to change records, and a caller that didn't ask for
  // reading only.
  const mayEdit = useTable(({ rights }) => rights.records) && !isReadOnly;
  // Viewers get no button for the history, and neither does anybody as long as the table is null.
  const hasHistory = useTable(({ table }) => table !== null && table.current_user_role !== "viewer");
  const isEmbedded = useTableSurface().session.parentDocumentId !== null;
  // Filled by the form below and read only when somebody acts. The arrows go through its
  // `saveAnd`, so a changed record is saved before the next one takes its place, and stays on
  // screen if saving fails.
  const leaving = useRef<Leaving>(null);
  return (
    <RecordFrame
      leavingRef={leaving}
      onClose={onClose}
      place={
        onGo ? (
          <Neighbours recordId={recordId} onGo={(id) => void leaving.current?.saveAnd(() => onGo(id))} />
        ) : (
          <TableName />
        )
      }
      // linked tables are looked into, not worked in
      actions={
        !isEmbedded &&
        !isReadOnly && (
          <>
            {hasHistory && (
              <IconButton
                label={t("history.title", "修改记录")}
                pressed={showsHistory}
                onClick={() => setShowsHistory(!showsHistory)}
              >
                <History size={16} />
              </IconButton>
            )}
            <IconButton
              label={t("comments.title", "评论")}
              pressed={showsComments}
              onClick={() => setShowsComments(!showsComments)}
            >
              <MessageSquare size={16} />
            </IconButton>
          </>
        )
      }
      bodyRef={setBox}
      beginsWithComment={withComments}
      aside={showsComments && <RecordComments key={recordId} recordId={recordId} commentId={commentId} />}
    >
      <ShownRecord key={recordId} {...{ recordId, mayEdit, onClose }} leavingRef={leaving} />
      {showsHistory && (
        <RecordHistory
          key={`history ${recordId}`}
          recordId={recordId}
          container={box}
          onClose={() => setShowsHistory(false)}
        />
      )}
    </RecordFrame>
  );
}

interface NewRecordDialogProps extends NewRecordOptions {
  onClose: () => void;
}

/** The form for a record that isn't there yet. */
export function NewRecordDialog({ fields: given, place, onCreated, onClose }: NewRecordDialogProps) {
  const { t } = useTranslation("record");
  // Stays null while the table isn't there, as no form has filled it; the dialog then closes
  // without a question.
  const leaving = useRef<Leaving>(null);
  const { session } = useTableSurface();
  const fields = useTable((state) => state.fields);
  // what somebody was writing as the table went to the trash stays in sight
  const isReady = useTable(({ status, trashed }) => status === "ready" || trashed !== null);
  const name = useTable(({ table }) => table?.name);
  const words = useRecordWords();
  // sent again, it is the same record
  const [id] = useState(newId);

  // Sends the record, then tells the caller what to call it. If `settled` throws, `onCreated`
  // isn't reached; if the answer is merely late, it is, so a link can be made to a record that is
  // still waiting to go out.
  const create = async (cells: readonly EnteredCell[]) => {
    const values = Object.fromEntries(cells.map(({ fieldId, value }) => [fieldId, value]));
    // A refused record's draft is dropped, so that trying again with the same id doesn't meet the
    // one left from before.
    await settled(session, id, createRecords(session, [{ id, fields: values }], place), () =>
      dropDraft(session, id),
    );
    const title = fields.find(({ is_primary }) => is_primary);
    const shown = title && formatCellDisplayText(values[title.id], title, words);
    // Stands in for a missing title: the first entered cell that isn't null. With an empty title
    // and the cells `[a: null, b: 5]`, the record is named by the text of b; with no such cell the
    // name is empty.
    const first = cells.find(({ value }) => value !== null);
    const other = fields.find((field) => field.id === first?.fieldId);
    onCreated?.({
      id,
      title: shown || (other ? formatCellDisplayText(first!.value, other, words) : ""),
    } satisfies LinkedRecord);
  };

  const task = name
    ? t("dialog.createTitle", '添加记录到 "{{name}}"', { name })
    : t("dialog.createTitleFallback", "新建记录");
  return (
    <RecordFrame
      isNew
      title={task}
      leavingRef={leaving}
      onClose={onClose}
      place={<span className="truncate">{task}</span>}
    >
      {isReady ? (
        <NewRecord {...{ id, fields, given, create, onClose }} leavingRef={leaving} />
      ) : (
        <TableNotThere />
      )}
    </RecordFrame>
  );
}

interface NewRecordProps extends FormProps {
  id: string;
  fields: readonly TableField[];
  given: NewRecordOptions["fields"];
  create: (cells: readonly EnteredCell[]) => Promise<void>;
}

function NewRecord({ id, fields, given = {}, create, leavingRef, onClose }: NewRecordProps) {
  const { t } = useTranslation("record");
  // Worked out once, when the form appears. Fields or defaults that change later don't overwrite
  // what the person has before them.
  const [initial] = useState(() => applyFieldDefaultValues(given, fields, accounts().userId() ?? undefined));
  // Nothing is stored for a record that doesn't exist, so what it begins with is handed over
  // separately as `initial`.
  const form = useRecordForm({ fields, stored: {}, initial, submit: create });
  useLeaving(form, leavingRef);
  const mayCreate = useTable(({ rights }) => rights.records);
  const isTrashed = useTable(({ status }) => status === "gone");
  return (
    <FormBody
      form={form}
      mayEdit={mayCreate}
      notice={isTrashed ? <TrashedNotice /> : !mayCreate && t("table:pane.viewOnly", "仅可查看")}
      saveLabel={t("form.create", "创建")}
      recordId={id}
      isNew
      onClose={onClose}
    />
  );
}

interface FormProps {
  leavingRef: LeavingRef;
  onClose: () => void;
}

interface ShownRecordProps extends FormProps {
  recordId: string;
  mayEdit: boolean;
}

/**
 * Reads the record and keeps its latest version, so that the form outlives its deletion. All
 * hooks, `useLeaving` among them, have to come before the early return for a record that was never
 * read.
 */
function ShownRecord({ recordId, mayEdit, leavingRef, onClose }: ShownRecordProps) {
  const { t } = useTranslation("record");
  const { session } = useTableSurface();
  const { record, error } = useReadRecord(recordId);
  const fields = useTable((state) => state.fields);
  const isTrashed = useTable(({ status }) => status === "gone");
  /** What was typed stays readable when somebody deletes the record meanwhile. */
  const [last, setLast] = useState<TableRecord>();
  // Sets state while drawing, which React allows for a component's own state; it draws again at
  // once. The comparison ends this after one round, and without it the drawing would never stop.
  if (record && record !== last) setLast(record);
  const form = useRecordForm({
    fields,
    stored: (record ?? last)?.fields ?? {},
    // Each entered cell becomes an edit of this record, and all of them go out as one change. No
    // `onRefused` is given, as there is no draft to drop.
    submit: (cells) => {
      const edits = cells.map((cell) => ({ recordId, ...cell }));
      return settled(session, recordId, editCells(session, edits));
    },
  });
  useLeaving(form, leavingRef);
  if (!record && !last)
    return error ? (
      <EmptyState
        className="m-auto"
        icon="file"
        title={failureText(error, t("errors.loadRecordFailed", "加载记录失败"))}
      />
    ) : (
      <TableNotThere />
    );
  // Past the return above, a missing record means that it was there before: `last` fills the form,
  // which can still be read but no longer edited.
  const isGone = !record;
  return (
    <FormBody
      form={form}
      recordId={recordId}
      mayEdit={mayEdit && !isGone}
      notice={isTrashed ? <TrashedNotice /> : isGone && t("form.gone", "此记录已被删除")}
      saveLabel={t("form.save", "保存")}
      onClose={onClose}
    />
  );
}

/** Shows while the table is on its way, and when the person may not see it. */
function TableNotThere() {
  // A table that is ready gets the spinner as well, since `ShownRecord` also comes here when only
  // its record hasn't been read yet.
  const { t } = useTranslation("table");
  const status = useTable((state) => state.status);
  if (status === "loading" || status === "ready")
    return <Spinner size={20} late className="m-auto text-muted" />;
  return (
    <EmptyState
      className="m-auto"
      icon="file"
      title={
        status === "gone"
          ? t("pane.gone", "此表格已不存在")
          : status === "refused"
            ? t("record:form.noAccess", "你没有此表格的查看权限")
            : t("pane.failed", "无法打开表格")
      }
    />
  );
}

interface FormBodyProps {
  form: RecordForm;
  recordId: string;
  /** Whether the record is new: it can be saved also when nothing was typed. */
  isNew?: boolean;
  mayEdit: boolean;
  notice?: ReactNode;
  saveLabel: string;
  onClose: () => void;
}

/**
 * The form shared by new and existing records. The footer appears once something has changed, or
 * from the start for a new record, and never for somebody who may not edit.
 */
function FormBody(props: FormBodyProps) {
  const { form, recordId, mayEdit, notice, saveLabel, isNew = false, onClose } = props;
  const { t } = useTranslation("record");
  const box = useRef<HTMLFormElement>(null);
  // Closes the dialog only after a successful save. Otherwise it stays open, and the first field
  // marked invalid gets the focus.
  const submit = async () => {
    if (await form.save()) return onClose();
    // after the errors have been drawn
    requestAnimationFrame(() => box.current?.querySelector<HTMLElement>("[aria-invalid=true]")?.focus());
  };
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- Mod+Enter saves from any of its fields
    <form
      ref={box}
      noValidate
      className="flex min-h-0 min-w-0 flex-1 flex-col"
      onSubmit={(event) => {
        // React hands events up through its component tree, portals included, so the submit of a
        // form in a nested dialog arrives here too. The browser's own sending is stopped for
        // either, but only this form's submit saves.
        event.preventDefault();
        // dialogs that were opened from here are no part of the form
        if (event.target === event.currentTarget) void submit();
      }}
      onKeyDown={(event) => {
        // Ctrl or Cmd has to be held, as plain Enter belongs to the fields. Preventing the default
        // keeps the same key press from also submitting the form in the browser's way, which would
        // save twice.
        if (event.key !== "Enter" || !(event.ctrlKey || event.metaKey) || !mayEdit) return;
        event.preventDefault();
        void submit();
      }}
    >
      {notice && (
        <p role="status" className="bg-sunken px-5 py-2 text-danger">
          {notice}
        </p>
      )}
      <RecordFields {...{ form, recordId, isNew }} disabled={!mayEdit} onRetry={() => void submit()} />
      {mayEdit && (form.isChanged || isNew) && (
        <footer className="flex shrink-0 justify-end gap-2 px-5 py-3">
          <Button
            onClick={() => {
              // Cancelling is itself the answer to whether the changes may go, so this calls
              // `onClose` directly and not the frame's way out, which asks first.
              form.reset();
              onClose();
            }}
          >
            {t("form.cancel", "取消")}
          </Button>
          <Button type="submit" variant="primary" loading={form.isSaving}>
            {saveLabel}
          </Button>
        </footer>
      )}
    </form>
  );
}

// ---- Leaving

/** What has to happen before the record on screen is another one, or none. */
interface Leaving {
  /**
   * Whether closing has to ask first.
   */
  isChanged: boolean;
  /**
   * Runs `go` at once when nothing has changed, otherwise only after a save that succeeded.
   */
  saveAnd(go: () => void): Promise<void>;
}

type LeavingRef = React.RefObject<Leaving | null>;

/**
 * Makes the form's unsaved state known in two places: to the table's session, and to the dialog
 * around it by the ref.
 */
function useLeaving(form: RecordForm, ref: LeavingRef): void {
  const { session } = useTableSurface();
  // An effect event sees the form of the latest drawing, so the session can hold one callback
  // while the person goes on typing. It throws because `form.save` reports failure by its result,
  // and a promise that merely resolved would look like a success to the session.
  const save = useEffectEvent(async () => {
    if (!(await form.save())) throw new Error("the form of a record is not saved");
  });
  const discard = useEffectEvent(() => form.reset());
  const { isChanged } = form;
  // Held only while something is unsaved. What `holdUnsaved` returns serves as the effect's
  // cleanup, so it runs when the form is saved or reset, when the session changes, and when the
  // form goes away.
  useEffect(
    () => (isChanged ? holdUnsaved(session, { save: () => save(), discard: () => discard() }) : undefined),
    [session, isChanged],
  );
  // Has no list of dependencies on purpose: `saveAnd` closes over `form` and `isChanged`, so it
  // has to be renewed after each drawing, or it would save an older state.
  useEffect(() => {
    ref.current = {
      isChanged,
      async saveAnd(go) {
        if (!isChanged || (await form.save())) go();
      },
    };
    // Leaves null behind when the form goes, which the readers of the ref take as nothing unsaved.
    return () => {
      ref.current = null;
    };
  });
}

interface RecordFrameProps {
  isNew?: boolean;
  /** The dialog's title; without it, the table's name. */
  title?: string;
  /** Whether the person came to say something. */
  beginsWithComment?: boolean;
  leavingRef: LeavingRef;
  onClose: () => void;
  /** Words that say which record it is. */
  place: ReactNode;
  actions?: ReactNode;
  aside?: ReactNode;
  /** Gets the element below the head. */
  bodyRef?: (box: HTMLElement | null) => void;
  children: ReactNode;
}

function RecordFrame(props: RecordFrameProps) {
  const { leavingRef, onClose, place, actions, aside, bodyRef, children } = props;
  const { isNew = false, beginsWithComment = false } = props;
  // Takes a function, so that the ref is read when somebody leaves and not when the frame was
  // drawn; a change in the form needn't redraw the frame.
  const unsaved = useUnsavedQuestion(() => leavingRef.current?.isChanged === true, onClose);
  const tableName = useTable(({ table }) => table?.name ?? "");
  // An existing record's dialog passes no title and so is announced by its table's name, which is
  // empty until the table is there.
  const title = props.title ?? tableName;
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && unsaved.leave()}>
      <DialogContent
        aria-describedby={undefined}
        // who only looks is done by one Escape; a new record begins with its first field
        {...(!isNew && { onOpenAutoFocus: beginsWithComment ? focusComment : focusBox })}
        closeClassName="top-1.5"
        className="@container top-[8%] h-[min(704px,84vh)] max-h-none max-w-[960px] gap-0 overflow-hidden p-0"
      >
        <DialogTitle className="sr-only">{title}</DialogTitle>
        <header className="flex h-10 shrink-0 items-center gap-1 border-b border-line pr-11 pl-3 select-none">
          {place}
          <span className="flex-1" />
          {actions}
        </header>
        <div ref={bodyRef} className="relative flex min-h-0 flex-1">
          {children}
          {aside && (
            <aside className="flex w-[344px] shrink-0 flex-col border-l border-line bg-raised p-3 @max-[720px]:absolute @max-[720px]:inset-0 @max-[720px]:w-auto @max-[720px]:border-l-0">
              {aside}
            </aside>
          )}
        </div>
        {unsaved.question}
      </DialogContent>
    </Dialog>
  );
}

function focusComment(event: Event): void {
  // Comes first, so that the dialog's box is the fallback when the comments have no text box yet;
  // if there is one, the caret moves to its end.
  focusBox(event);
  const field = (event.currentTarget as HTMLElement).querySelector<HTMLElement>("aside [role=textbox]");
  if (field) caretToEnd(field);
}

function TableName({ children }: { children?: ReactNode }) {
  const name = useTable(({ table }) => table?.name ?? "");
  return (
    <span className="ml-2 min-w-0 truncate text-muted">
      {name} {children}
    </span>
  );
}

function Neighbours({ recordId, onGo }: { recordId: string; onGo: (recordId: string) => void }) {
  const { t } = useTranslation("record");
  // `place` counts from 0 and is undefined for a record that the view doesn't show; both arrows
  // are off then and no number appears. The first of 3 records has place 0, shows as "1 / 3" and
  // can't go back; the last has place 2, which is `count - 1`, and can't go on.
  const { place, count, goBy } = useNeighbours(recordId, onGo);
  return (
    <>
      <IconButton
        label={t("form.previous", "上一条记录")}
        disabled={place === undefined || place === 0}
        onClick={() => goBy(-1)}
      >
        <ChevronUp size={16} />
      </IconButton>
      <IconButton
        label={t("form.next", "下一条记录")}
        disabled={place === undefined || place >= count - 1}
        onClick={() => goBy(1)}
      >
        <ChevronDown size={16} />
      </IconButton>
      <TableName>
        {place !== undefined && (
          <span className="text-foreground tabular-nums">
            {t("form.place", "{{place}} / {{count}}", { place: place + 1, count })}
          </span>
        )}
      </TableName>
    </>
  );
}

// ---- Saving

/** How long to wait for an answer: longer than the server takes when there is a connection. */
const PATIENCE_MS = 6_000;

/**
 * Fails with the reason when nothing was written. Without an answer the change waits with the table's others, and goes
 * out when the connection is back.
 */
async function settled(
  session: TableSession,
  recordId: string,
  change: Promise<ChangeAnswer>,
  onRefused?: () => void,
): Promise<void> {
  // A fresh symbol equals nothing else, so no real answer can be mistaken for the timeout.
  const late = Symbol("late");
  try {
    const answer = await withTimeout(change, PATIENCE_MS, late);
    // Returning counts as saved: the form closes, and `onRefused` isn't called, since the change
    // may still be written.
    if (answer === late) return;
    const { refused, conflicts } = answer as ChangeAnswer;
    // Thrown inside the `try`, so that a refusal takes the same way as a change that failed by
    // itself. Only the first reason is passed on, even if several cells were refused.
    if (refused.length > 0) throw new Error(refused[0]!.message);
    // Conflicts don't make the save fail; the person is told about them, and the form closes as
    // usual.
    tellConflicts(conflicts, session.store.getState().fields);
  } catch (error) {
    // Runs for whatever went wrong above, before the problems are cleared.
    onRefused?.();
    // the form says it beside its fields, and still has what was typed
    for (const problem of session.pending.problems()) if (problem.recordId === recordId) problem.dismiss();
    // Thrown on, so that the form's `submit` fails too and the save isn't taken for a success.
    throw error;
  }
}
