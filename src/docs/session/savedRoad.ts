import type { Node } from "@tiptap/pm/model";
import type { DocumentDetail, DocumentRecord } from "#protocol/api/document.ts";
import { newId } from "#protocol/ids.ts";
import { EMPTY_DOCUMENT, type DocumentNode } from "#protocol/docs/nodes.ts";
import { normalizeForEditor } from "#protocol/docs/normalize.ts";
import { messageOf } from "#src/bridge/values.ts";
import { ApiError } from "#src/services/api.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { beginWork, endWork } from "#src/services/workOfWindows.ts";
import { toast } from "#src/ui/toast.tsx";
import { getDocument, isKivDocVersionConflictError, saveDocumentContent } from "./documentApi.ts";
import { type ConflictAction, createAutosaveController } from "./autosave.ts";
import { findBudgetProblem, formatContentBudgetError } from "./budget.ts";
import { keepInHistory, sendLeftDraft } from "./leftWords.ts";
import { deleteOfflineDraft, writeOfflineDraft } from "./offlineDrafts.ts";
import type { DocumentDraft, DocumentState } from "./state.ts";
import { type DocumentText, draftOf } from "./text.ts";

const log = createLogger("KivDoc");

/** How long to wait between two tries to read what the server has. */
const RETRY_MS = 5_000;
/** A window that ends without a word loses no more than this. */
const KEEP_DRAFT_MS = 500;

interface Road {
  documentId: string;
  change(state: Partial<DocumentState>): void;
  takeRecord(document: DocumentRecord): void;
  /** What the live connection holds back must not come a second time. */
  leaveLive(): void;
  text(): DocumentText | undefined;
  openText(): DocumentText;
  /** Nothing waits any more: the live connection may take over, if there is one. */
  onSettled(): void;
}

interface Beginning {
  /** Whether words are in the editor that the server doesn't have. */
  hasUnsentEdits: boolean;
  /** The text as it was when the server last had all of it. */
  confirmed: Node | undefined;
  /** The version of the text that the server last had. */
  version: number;
}

export type SavedRoad = ReturnType<typeof takeSavedRoad>;

/**
 * Saves a text by requests, while the live connection stays closed though the server answers. When somebody else has
 * written in between, their text wins the place, and this person's goes into the history.
 */
export function takeSavedRoad(road: Road, { hasUnsentEdits, confirmed, version }: Beginning) {
  const { documentId, change } = road;
  let base: { version: number; updatedAt: string | null } = { version, updatedAt: null };
  const draftId = newId();
  /** What the history has got already: a second conflict over the same words adds nothing. */
  let preserved = "";
  let [hasBegun, isOver] = [false, false];
  let [retryTimer, draftTimer]: (ReturnType<typeof setTimeout> | undefined)[] = [];

  const controller = createAutosaveController({
    getDraft: draft,
    getBaseVersion: () => base.version,
    async save(payload) {
      change({ saveState: "saving", saveMessage: i18n.t("kivdoc:savingMessage", "保存中...") });
      const { document } = await saveDocumentContent(documentId, {
        ...payload,
        baseUpdatedAt: base.updatedAt,
      });
      takeBase(document);
      return { version: document.latest_version, savedAt: Date.parse(document.updated_at) };
    },
    onSaved({ version }) {
      const isLatest = !controller.isDirty();
      const saveMessage = i18n.t("kivdoc:savedVersion", "v{{version}}", { version });
      change({ saveState: isLatest ? "saved" : "dirty", saveMessage });
      if (!isLatest) return;
      clearTimeout(draftTimer);
      deleteOfflineDraft(draftId).catch(() => undefined);
      // after the controller has come to rest
      setTimeout(road.onSettled);
    },
    onConflict: async () => ({ action: await preserveAndReload() }),
    onError(error) {
      const saveMessage = error.message || i18n.t("kivdoc:saveFailed", "保存失败");
      change({ saveState: "error", saveMessage });
      void keepDraft();
      // rights were lowered, or it was archived: no other try will help
      if (error instanceof ApiError && error.status === 403) return void preserveAndReload();
      if (!isKivDocVersionConflictError(error))
        toast.error(i18n.t("kivdoc:saveError", "保存失败"), { description: saveMessage });
    },
  });
  controller.suspend();
  beginWork(draftId);
  void leave();

  async function leave(): Promise<void> {
    if (hasUnsentEdits) await keepDraft();
    road.leaveLive();
    await begin();
  }

  async function begin(): Promise<void> {
    try {
      if (!road.text()) await sendLeftDraft(documentId);
      const detail = await getDocument(documentId);
      if (isOver) return;
      if (!hasUnsentEdits && !controller.isDirty()) apply(detail);
      else if (isWhatWeHad(detail)) {
        takeBase(detail.document);
        controller.markDirty();
      } else await preserveAndReload();
      hasBegun = true;
      controller.resume();
      setTimeout(road.onSettled);
    } catch (error) {
      log.warn("the text could not be read yet:", error);
      if (!isOver) retryTimer = setTimeout(() => void begin(), RETRY_MS);
    }
  }

  function isWhatWeHad({ content }: DocumentDetail): boolean {
    if (!confirmed || !content) return false;
    return confirmed.eq(confirmed.type.schema.nodeFromJSON(normalizeForEditor(content.description_json)));
  }

  /** Answers whether the editor shows the server's text now. */
  function apply({ document, content }: DocumentDetail): boolean {
    const json: DocumentNode = normalizeForEditor(content?.description_json ?? EMPTY_DOCUMENT);
    const problem = findBudgetProblem(json);
    road.takeRecord(document);
    if (problem) {
      const failure = formatContentBudgetError(problem, i18n.t);
      change({ status: "failed", failure, saveState: "idle", saveMessage: failure });
      return false;
    }
    takeBase(document);
    (road.text() ?? road.openText()).replace(json);
    return true;
  }

  function takeBase(document: DocumentRecord) {
    base = { version: document.latest_version, updatedAt: document.updated_at };
    road.takeRecord(document);
  }

  async function preserveAndReload(): Promise<ConflictAction> {
    const baseVersion = base.version;
    change({
      recoveryState: "recovering_legacy_draft",
      saveState: "saving",
      saveMessage: i18n.t("kivdoc:preservingEdits", "正在保全本地编辑…"),
    });
    try {
      let detail: DocumentDetail;
      // what is typed during the requests is kept, too
      do {
        await preserve(baseVersion);
        detail = await getDocument(documentId);
        if (isOver) return "blocked";
      } while (fingerprintOf(draft(), baseVersion) !== preserved);
      if (!apply(detail)) {
        await keepDraft(baseVersion);
        change({ recoveryState: "degraded" });
        return "blocked";
      }
      preserved = "";
      controller.discardPendingDraft();
      clearTimeout(draftTimer);
      deleteOfflineDraft(draftId).catch(() => undefined);
      const saveMessage = i18n.t("kivdoc:syncedKeptDraft", "已同步最新内容；未同步编辑已保存为恢复草稿");
      change({ recoveryState: "synced", saveState: "saved", saveMessage });
      toast({
        title: i18n.t("kivdoc:syncedLatest", "已同步最新内容"),
        description: i18n.t("kivdoc:keptAsDraft", "未同步编辑已保存为恢复草稿，可在版本历史中查看。"),
      });
      // what is typed from now on has a new base
      setTimeout(() => controller.resume());
      return "resolved";
    } catch (error) {
      log.warn("the edits wait on this computer:", messageOf(error));
      await keepDraft(baseVersion);
      const saveMessage = i18n.t("kivdoc:editsWaitHere", "本地编辑正在安全保留，网络恢复后会自动重试");
      change({ recoveryState: "degraded", saveState: "dirty", saveMessage });
      retryTimer = setTimeout(() => controller.resume(), RETRY_MS);
      return "blocked";
    }
  }

  async function preserve(baseVersion: number): Promise<void> {
    const current = draft();
    const fingerprint = fingerprintOf(current, baseVersion);
    if (fingerprint === preserved) return;
    await keepInHistory(documentId, current, baseVersion);
    preserved = fingerprint;
  }

  async function keepDraft(baseVersion = base.version): Promise<void> {
    try {
      await writeOfflineDraft({ id: draftId, documentId, ...draft(), baseVersion });
    } catch (error) {
      log.error("[KivDoc] 保存失败后离线缓存写入也失败:", error);
    }
  }

  function draft(): DocumentDraft {
    return draftOf(road.text()!.editor);
  }

  return {
    isSettled: () => hasBegun && !controller.isDirty() && !controller.isSaving(),
    edited() {
      change({ saveState: "dirty", saveMessage: i18n.t("kivdoc:saveDirty", "待保存") });
      controller.markDirty();
      clearTimeout(draftTimer);
      draftTimer = setTimeout(() => void keepDraft(), KEEP_DRAFT_MS);
    },
    /** Notes that somebody else's text was stored. */
    async heardOf(version: number): Promise<void> {
      if (version <= base.version || controller.isSaving()) return;
      if (controller.isDirty()) return controller.flush();
      const detail = await getDocument(documentId);
      if (!isOver && !controller.isDirty()) apply(detail);
    },
    /** Saves the text. Fails when something stays unsaved. */
    async save(): Promise<void> {
      await controller.flush();
      if (controller.isDirty()) throw controller.getLastError() ?? new Error("not everything was saved");
    },
    async discard(): Promise<void> {
      controller.discardPendingDraft();
      clearTimeout(draftTimer);
      await deleteOfflineDraft(draftId);
    },
    async end(): Promise<void> {
      isOver = true;
      clearTimeout(retryTimer);
      clearTimeout(draftTimer);
      if (controller.isDirty()) await keepDraft();
      controller.cancel();
      endWork(draftId);
    },
  };
}

const fingerprintOf = ({ pmJson, markdown, plaintext }: DocumentDraft, baseVersion: number) =>
  JSON.stringify([baseVersion, pmJson, markdown, plaintext]);
