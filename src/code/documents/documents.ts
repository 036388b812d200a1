import { history, isolateHistory, redo, undo } from "@codemirror/commands";
import { type ChangeSpec, EditorState, Text, Transaction, type TransactionSpec } from "@codemirror/state";
import type { FailedOutcome, Outcome } from "#protocol/host/envelope.ts";
import type { TextFile } from "#protocol/host/files.ts";
import { isHostAway, norvane } from "#src/bridge/host.ts";
import { messageOf } from "#src/bridge/values.ts";
import { followVersion } from "#src/files/followVersion.ts";
import { without } from "#src/services/byId.ts";
import { keyedQueue } from "#src/services/flow.ts";
import { createLogger } from "#src/services/log.ts";
import { fileNameOf } from "#src/services/paths.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { reportSaved, reportUnsaved, type SaveStatus } from "#src/shell/unsavedResources.ts";
import type { FileDraft } from "./drafts.ts";
import { changesBeside, changesBetween, factsOf, textOf } from "./fileText.ts";
import { dropDraft, forgetDrafts, keepAllDrafts, keepDraft, keepDraftSoon, takeDraft } from "./keepDrafts.ts";
import {
  changeOpenFile,
  type DocumentTrouble,
  type FileDocument,
  type FileFacts,
  fileDocument,
  type OpenFile,
  useOpenFiles,
} from "./openFiles.ts";

/** How many files that nobody sees stay with what can be undone in them. */
const KEPT_DOCUMENTS = 20;
const SAVED_SIGN_MS = 1_200;

const log = createLogger("FileDocuments");

interface Holder {
  spaceId: string | null;
}

const holders = new Map<string, Set<Holder>>();
const followers = new Map<string, () => void>();
/** Has a file read or saved, one after the other: reading, and what it leads to, never crosses a save. */
const inTurn = keyedQueue();

/** Opens the file, and follows it on the disk until the returned function is called. */
export function holdDocument(path: string, spaceId: string | null): () => void {
  const holder = { spaceId };
  const all = holders.get(path) ?? new Set();
  holders.set(path, all.add(holder));
  if (!followers.has(path)) {
    const onVersion = () => void lookAtFile(path);
    const onSilence = (isSilent: boolean) => changeOpenFile(path, { isSilent });
    followers.set(path, followVersion(path, { onVersion, onSilence }));
  }
  return () => {
    all.delete(holder);
    if (all.size > 0) return;
    holders.delete(path);
    followers.get(path)?.();
    followers.delete(path);
    dropOldest(path);
  };
}

/** Reads the file and takes what is new in it, unless that would cost somebody their words. */
export const lookAtFile = (path: string): Promise<void> => inTurn(path, async () => void (await read(path)));

/** Whether a file can be saved: what has gone from the disk can come back by that. */
export const canBeSaved = ({ isUnsaved, file }: FileDocument): boolean => isUnsaved || file.version === null;

/** Saves a file. Fails when something stays unsaved; the document says why. */
export const saveDocument = (path: string): Promise<void> => inTurn(path, () => save(path));

/** Puts the text back to what the file holds. Undo brings the words again. */
export function discardChanges(path: string): Promise<void> {
  return inTurn(path, async () => {
    const document = fileDocument(path);
    if (!document) return;
    const { trouble } = document;
    if (trouble?.kind === "changed") takeText(path, trouble.text, trouble.file, true);
    else takeText(path, document.saved, document.file, true);
    await dropDraft(path);
  });
}

/**
 * Files have another name or place now. Their documents go along, with what isn't saved and what can be undone. Those
 * under the old names go by the returned function, once nobody shows them any more.
 */
export function moveDocuments(newPathOf: (path: string) => string): () => Promise<void> {
  const moved: string[] = [];
  for (const [path, { document }] of Object.entries(useOpenFiles.getState().byPath)) {
    const newPath = newPathOf(path);
    if (!document || newPath === path) continue;
    changeOpenFile(newPath, { document });
    report(newPath);
    void keepDraft(newPath);
    moved.push(path);
  }
  return async () => void (await Promise.all(moved.map(discardChanges)));
}

/** The person has decided between their own words and those that somebody else wrote to the file. */
export async function settleChanged(path: string, whose: "mine" | "theirs"): Promise<void> {
  const trouble = fileDocument(path)?.trouble;
  if (trouble?.kind !== "changed") return;
  const { text, file, isSaving } = trouble;
  if (whose === "theirs") return takeText(path, text, file, true);
  update(path, { saved: text, file, trouble: undefined });
  if (isSaving) await saveDocument(path);
}

/** Saves a file as UTF-8, for letters that have no place in its own encoding. */
export async function saveAsUtf8(path: string): Promise<void> {
  const document = fileDocument(path);
  if (!document) return;
  update(path, { file: { ...document.file, encoding: "utf-8", hasBom: false } });
  await saveDocument(path);
}

interface TextChange {
  transaction: Transaction;
  /** The view in which the text was changed, and which has the change already. */
  from?: unknown;
  /** The view that undid or redid something: its caret goes there. */
  asker?: unknown;
}

type ChangeListener = (change: TextChange) => void;
const listeners = new Map<string, Set<ChangeListener>>();

/** Tells the views of a document what the others do to its text. */
export function hearChanges(path: string, listener: ChangeListener): () => void {
  const all = listeners.get(path) ?? new Set();
  listeners.set(path, all.add(listener));
  return () => {
    all.delete(listener);
    if (all.size === 0) listeners.delete(path);
  };
}

/** Takes over what a view has done to its text or caret. */
export function changeText(path: string, spec: TransactionSpec, from?: unknown): void {
  const document = fileDocument(path);
  if (document) accept(path, { transaction: document.state.update(spec), from });
}

export function undoChange(path: string, how: "undo" | "redo", asker: unknown): boolean {
  const state = fileDocument(path)?.state;
  const dispatch = (transaction: Transaction) => accept(path, { transaction, asker });
  return state ? (how === "undo" ? undo : redo)({ state, dispatch }) : false;
}

function accept(path: string, change: TextChange, also: Partial<FileDocument> = {}): void {
  update(path, { ...also, state: change.transaction.state });
  if (!change.transaction.docChanged) return;
  for (const listener of listeners.get(path) ?? []) listener(change);
  // nothing of the person's own is left beside what somebody else has written
  const { isUnsaved, trouble } = fileDocument(path)!;
  if (!isUnsaved && trouble?.kind === "changed") takeText(path, trouble.text, trouble.file, false);
}

/** Answers why the text of an open file can't be read, where the document says nothing of it. */
async function read(path: string): Promise<FailedOutcome | undefined> {
  const isSameAccount = watchAccount();
  const left = fileDocument(path) ? undefined : takeDraft(path);
  const found = await ask(() => norvane()?.fileSystem?.readText?.(path));
  const draft = await left;
  if (!isSameAccount()) return undefined;
  const document = fileDocument(path);
  if (document && !found.success) return noteUnreadable(path, document, found);
  if (document && found.success) takeFile(path, document, found);
  else open(path, found, draft);
  return undefined;
}

/** Answers the reason where the document can't say it in a better way. */
function noteUnreadable(
  path: string,
  { file, isUnsaved, vanished }: FileDocument,
  failure: FailedOutcome,
): FailedOutcome | undefined {
  if (isGone(failure))
    update(path, {
      trouble: { kind: "gone" },
      file: { ...file, version: null },
      vanished: file.version ?? vanished,
    });
  else if (isReplaced(failure) && isUnsaved) update(path, { trouble: { kind: "replaced" } });
  else if (isReplaced(failure))
    useOpenFiles.setState(({ byPath }) => ({ byPath: { ...byPath, [path]: { failure } } }));
  else {
    log.warn("an open file can't be read any more:", failure.code ?? failure.error);
    return failure;
  }
  return undefined;
}

function takeFile(path: string, document: FileDocument, found: TextFile): void {
  const file = factsOf(found);
  if (file.version === document.file.version) {
    if (document.trouble?.kind === "replaced") update(path, { trouble: undefined });
    // rights change without the file
    if (file.isWritable !== document.file.isWritable) update(path, { file });
    return;
  }
  const text = textOf(found.text);
  const met = file.version === document.vanished ? "keep" : meetFile(document, text);
  if (met === "take") takeText(path, text, file, false);
  else if (met === "keep") update(path, { saved: text, file, trouble: undefined });
  else {
    // who has to choose already goes on choosing: of words from before a start, nobody knows what they were made of
    const isAsked = document.trouble?.kind === "changed";
    const beside = isAsked ? undefined : changesBeside(document.saved, document.state.doc, text);
    if (beside) takeText(path, text, file, false, beside);
    else update(path, { trouble: { kind: "changed", text, file, isSaving: document.step === "saving" } });
  }
}

/** What becomes of a document whose file was written to by somebody else. */
export function meetFile(
  { state: { doc }, saved }: Pick<FileDocument, "state" | "saved">,
  found: Text,
): "take" | "keep" | "ask" {
  // both have come to the same words, or the file was only touched
  if (doc.eq(found) || saved.eq(found)) return "keep";
  return doc.eq(saved) ? "take" : "ask";
}

function open(path: string, found: Outcome<TextFile>, draft: FileDraft | undefined): void {
  if (!found.success && !(draft && isGone(found))) {
    const { error, code } = found;
    return changeOpenFile(path, { failure: { error, ...(code && { code }) } });
  }
  const saved = found.success ? textOf(found.text) : Text.empty;
  const file = found.success ? factsOf(found) : factsOf({ ...draft!, version: null, isWritable: true });
  const state = EditorState.create({ doc: saved, extensions: SHARED_STATE });
  changeOpenFile(path, {
    document: { state, saved, file, isUnsaved: false, step: "idle" },
    failure: undefined,
  });
  if (draft) bringBack(path, draft);
}

const SHARED_STATE = [history(), EditorState.allowMultipleSelections.of(true)];

function bringBack(path: string, draft: FileDraft): void {
  const { state, saved, file } = fileDocument(path)!;
  const text = textOf(draft.text);
  if (text.eq(saved)) return void dropDraft(path);
  const transaction = state.update({ changes: changesBetween(saved, text) });
  const trouble: DocumentTrouble | undefined =
    file.version === null
      ? { kind: "gone" }
      : file.version !== draft.version
        ? { kind: "changed", text: saved, file, isSaving: false }
        : undefined;
  accept(path, { transaction }, { trouble, file: { ...file, version: file.version && draft.version } });
}

async function save(path: string): Promise<void> {
  const isSameAccount = watchAccount();
  const document = fileDocument(path);
  if (!document || !canBeSaved(document)) return;
  const { trouble, file, state } = document;
  if (trouble?.kind === "changed") {
    update(path, { trouble: { ...trouble, isSaving: true } });
    throw new Error("Somebody else has written to the file.");
  }
  update(path, { step: "saving" });
  const { encoding, lineEnd, hasBom, version } = file;
  const written = { text: state.doc.toString(), encoding, lineEnd, hasBom, version };
  const answer = await ask(() => norvane()?.fileSystem?.writeText?.(path, written));
  if (!isSameAccount()) return;
  if (answer.success) {
    const { hasMixedLineEnds: _, ...facts } = file;
    const now = { ...facts, version: answer.version };
    update(path, { saved: state.doc, file: now, step: "saved", trouble: undefined });
    setTimeout(() => fileDocument(path)?.step === "saved" && update(path, { step: "idle" }), SAVED_SIGN_MS);
    return;
  }
  if (answer.code === "CHANGED") {
    const failure = await read(path);
    const found = fileDocument(path);
    const isSettled = found && found.trouble?.kind !== "changed" && found.file.version !== version;
    update(path, {
      step: "idle",
      ...(failure && { trouble: { kind: "unsaveable", code: failure.code, error: failure.error } }),
    });
    // it was only touched, changed in other lines, or has gone: nobody's words are in the way
    if (isSettled) return save(path);
  } else {
    const { code, error } = answer;
    update(path, { step: "idle", trouble: { kind: "unsaveable", code, error } });
  }
  throw new Error(answer.error);
}

/** The text becomes what the file holds, or takes only `changes` of it. Carets and places stay where they are in it. */
function takeText(
  path: string,
  text: Text,
  file: FileFacts,
  isUndoable: boolean,
  changes: ChangeSpec = changesBetween(fileDocument(path)!.state.doc, text),
): void {
  const { state } = fileDocument(path)!;
  const transaction = state.update({
    changes,
    annotations: [Transaction.addToHistory.of(isUndoable), isolateHistory.of("full")],
  });
  accept(path, { transaction }, { saved: text, file, trouble: undefined });
}

const isGone = ({ code }: FailedOutcome) => code === "ENOENT" || code === "ENOTDIR";

const isReplaced = ({ code = "" }: FailedOutcome) => ["BINARY", "TOO_LARGE", "EISDIR"].includes(code);

/** A host that can't be reached fails like any other. */
async function ask<Answer extends object>(
  question: () => Promise<Outcome<Answer>> | undefined,
): Promise<Outcome<Answer>> {
  try {
    return (await question()) ?? { success: false, error: "This window can't edit files." };
  } catch (error) {
    return { success: false, error: messageOf(error), ...(isHostAway() && { code: "NO_CONNECTION" }) };
  }
}

function update(path: string, changes: Partial<FileDocument>): void {
  const before = fileDocument(path);
  if (!before) return;
  const next = { ...before, ...changes };
  const hasNewText = next.state.doc !== before.state.doc;
  if (hasNewText || next.saved !== before.saved) next.isUnsaved = !next.state.doc.eq(next.saved);
  changeOpenFile(path, { document: next });
  report(path);
  if (!next.isUnsaved) void dropDraft(path);
  else if (hasNewText || !before.isUnsaved) keepDraftSoon(path);
}

const reported = new Map<string, string>();

/** The tab's mark, and whoever would lose the document, follow its state. */
function report(path: string): void {
  const document = fileDocument(path);
  const status = document?.isUnsaved ? statusOf(document) : undefined;
  const spaceId = spaceOf(path);
  const report = status && `${status} ${spaceId}`;
  if (reported.get(path) === report) return;
  if (!status) {
    reported.delete(path);
    return reportSaved({ type: "file", id: path });
  }
  reported.set(path, report!);
  reportUnsaved({
    type: "file",
    id: path,
    title: fileNameOf(path),
    spaceId,
    status,
    save: () => saveDocument(path),
    read: () => writtenText(fileDocument(path)!),
    discard: () => discardChanges(path),
  });
}

/** The text with the marks that it has on the disk. */
const writtenText = ({ state, file: { hasBom, lineEnd } }: FileDocument) =>
  (hasBom ? "\uFEFF" : "") + state.doc.toString().replaceAll("\n", lineEnd);

const statusOf = ({ step, trouble }: FileDocument): SaveStatus =>
  step === "saving" ? "saving" : trouble?.kind === "unsaveable" ? "error" : "dirty";

/** The one space that shows a file; one that several show stays when one of them goes. */
function spaceOf(path: string): string | null {
  const spaces = new Set([...(holders.get(path) ?? [])].map(({ spaceId }) => spaceId));
  return spaces.size === 1 ? [...spaces][0]! : null;
}

/** The file that was left last goes last. */
function dropOldest(left: string): void {
  useOpenFiles.setState(({ byPath }) => {
    const { [left]: latest, ...others } = byPath;
    const ordered = latest ? { ...others, [left]: latest } : others;
    const unseen = Object.keys(ordered).filter((path) => !holders.has(path));
    const isKept = (path: string) => ordered[path]?.document !== undefined;
    const gone = unseen.filter(
      (path, index) =>
        !ordered[path]?.document?.isUnsaved && (!isKept(path) || index < unseen.length - KEPT_DOCUMENTS),
    );
    return { byPath: gone.reduce(without<OpenFile>, ordered) };
  });
}

registerResetAction("file-documents", "reset", async () => {
  await keepAllDrafts();
  for (const leave of followers.values()) leave();
  for (const all of [holders, followers, reported]) all.clear();
  forgetDrafts();
  useOpenFiles.setState({ byPath: {} });
});
registerResetAction("file-documents", "spaceGone", async (spaceId) => {
  const { byPath } = useOpenFiles.getState();
  for (const path of Object.keys(byPath)) {
    if (spaceOf(path) !== spaceId) continue;
    await dropDraft(path);
    useOpenFiles.setState((state) => ({ byPath: without(state.byPath, path) }));
    reported.delete(path);
  }
});
