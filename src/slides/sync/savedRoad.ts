import { applyUpdate, Doc, encodeStateAsUpdate } from "yjs";
import { SLIDE, type SlideProject } from "#protocol/api/slide.ts";
import { newId } from "#protocol/ids.ts";
import { editSlideDocument, readPageOrder, writePages } from "#protocol/slides/document.ts";
import type { Presentation } from "#protocol/slides/model.ts";
import { projectToPresentation } from "#protocol/slides/record.ts";
import { buildSlideSaveBaseline, computeSlideSaveDiff } from "#protocol/slides/saveDiff.ts";
import { apiService } from "#src/services/api.ts";
import { createAutosave } from "#src/services/autosave.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { beginWork, endWork } from "#src/services/workOfWindows.ts";
import { toast } from "#src/ui/toast.tsx";
import { dropLeftPages, keepInHistory, leavePages, sendLeftPages } from "./leftPages.ts";
import { mergePages } from "./merge.ts";
import {
  isConflict,
  leaveSaveSlidePresentation,
  saveSlidePresentation,
  type SlideSaveContext,
} from "./persistence.ts";
import type { SlideSessionState } from "./state.ts";

const log = createLogger("SlideEditorHost");

/** How long to wait between two tries to read what the server has. */
const RETRY_MS = 5_000;
/** A window that ends without a word loses no more than this. */
const LEAVE_MS = 500;
const NOTICE_MS = 6_000;

interface Road {
  projectId: string;
  change(state: Partial<SlideSessionState>): void;
  /** The deck as the panes show it; nothing before they do. */
  shown(): Presentation | null;
  /** Has the panes edit this document from now on. */
  showDocument(document: Doc): void;
  takeProject(project: SlideProject): void;
  /** What the live connection holds back must not come a second time. */
  leaveLive(): void;
  /** Nothing waits any more: the live connection may take over, if there is one. */
  onSettled(): void;
}

export type SavedRoad = ReturnType<typeof takeSavedRoad>;

/**
 * Saves a deck by requests, while the live connection stays closed though the server answers. `live` is the document up to
 * then, and `confirmed` the deck when the server last had all of it. Pages that only one side has changed stay as they are
 * there; of those that both have, the own ones go into the history.
 */
export function takeSavedRoad(
  road: Road,
  { live, confirmed }: { live: Doc | null; confirmed: Presentation | null },
) {
  const { projectId, change } = road;
  const document = new Doc();
  if (live) applyUpdate(document, encodeStateAsUpdate(live));
  const origin = {};
  const leftId = newId();
  const context: SlideSaveContext = {
    projectId,
    generation: 0,
    mustSendFonts: false,
    baseline: confirmed && buildSlideSaveBaseline(confirmed),
    savedMeta: null,
  };
  let [hasBegun, isOver] = [false, false];
  let [retryTimer, leaveTimer]: (ReturnType<typeof setTimeout> | undefined)[] = [];

  const saving = createAutosave({
    log,
    isConflict,
    async save() {
      change({ saveStatus: "saving", saveMessage: "" });
      const presentation = road.shown()!;
      const result = await saveSlidePresentation(presentation, context, context.generation);
      if (!result) throw new Error(i18n.t("kivslide:host.error.saveRetryExceeded"));
      if (result.metaError?.code === "NAME_REJECTED") takeBackName(result.metaError.message);
      else if (result.metaError) throw result.metaError;
      return { version: result.version ?? 0 };
    },
    onSaved() {
      if (saving.isDirty()) return;
      change({ saveStatus: "saved", saveMessage: "" });
      clearTimeout(leaveTimer);
      dropLeftPages(leftId).catch(() => undefined);
      // after it has come to rest
      setTimeout(road.onSettled);
    },
    async onConflict() {
      try {
        merge(await apiService.call(SLIDE.DETAIL(projectId)));
        return { action: isAhead() ? "retry" : "resolved" };
      } catch (error) {
        log.warn("the deck could not be read again:", error);
        retryTimer = setTimeout(() => saving.resume(), RETRY_MS);
        return { action: "blocked" };
      }
    },
    onError(error) {
      change({ saveStatus: "error", saveMessage: error.message });
      void leave();
    },
  });
  saving.suspend();

  document.on("update", (_update: Uint8Array, from: unknown) => {
    if (from === origin) return;
    saving.markDirty();
    clearTimeout(leaveTimer);
    leaveTimer = setTimeout(() => void leave(), LEAVE_MS);
  });
  if (live) road.showDocument(document);
  beginWork(leftId);
  void leave().then(begin);

  async function begin(): Promise<void> {
    try {
      if (!live) await sendLeftPages(projectId);
      merge(await apiService.call(SLIDE.DETAIL(projectId)));
      if (isOver) return;
      if (!hasBegun) {
        // what an earlier window had left is in the live copy alone, which goes now
        await leave();
        if (isOver) return;
        road.leaveLive();
      }
      hasBegun = true;
      if (isAhead()) saving.markDirty();
      saving.resume();
      setTimeout(road.onSettled);
    } catch (error) {
      log.warn("the deck could not be read yet:", error);
      if (!isOver) retryTimer = setTimeout(() => void begin(), RETRY_MS);
    }
  }

  /** Puts what the server has into the deck, beside what was done here. */
  function merge(project: SlideProject) {
    if (isOver) return;
    const server = projectToPresentation(project);
    const own = road.shown();
    const { pages, left } = mergePages(server.pages, own?.pages ?? [], context.baseline?.pages ?? null);
    const baseline = buildSlideSaveBaseline(server);
    const isOwnTheme = own && context.baseline && computeSlideSaveDiff(own, context.baseline).themeChanged;
    const isOwnName = own && context.savedMeta && own.name !== context.savedMeta.name;
    const { name, theme, canvasWidth: width, canvasHeight: height, preset } = server;
    const kept = new Set(pages.map(({ id }) => id));
    document.transact(() => {
      const deleted = readPageOrder(document).filter((id) => !kept.has(id));
      writePages(document, { changed: pages, deleted, order: [...kept] });
      editSlideDocument(document).updateMeta({
        canvas: { width, height, preset },
        ...(!isOwnName && { name }),
        ...(!isOwnTheme && { theme }),
      });
    }, origin);
    Object.assign(context, {
      baseline,
      savedMeta: { name, themeFingerprint: baseline.themeFingerprint },
      version: project.version,
    });
    road.takeProject(project);
    road.showDocument(document);
    void keepInHistory(projectId, left);
  }

  /** Whether something was done here that the server lacks. */
  function isAhead(): boolean {
    const own = road.shown();
    if (!own || !context.baseline) return false;
    const { hasAnyPageChange, themeChanged } = computeSlideSaveDiff(own, context.baseline);
    return hasAnyPageChange || themeChanged || own.name !== context.savedMeta?.name;
  }

  function takeBackName(reason: string) {
    const name = context.savedMeta?.name || i18n.t("kivslide:untitled");
    document.transact(() => editSlideDocument(document).updateMeta({ name }), origin);
    toast.error(reason, { duration: NOTICE_MS });
  }

  /** Leaves the pages for the next window, should this one end before the server has them. */
  async function leave(): Promise<void> {
    const own = road.shown();
    if (!own || !context.baseline) return;
    const { changedPageIds } = computeSlideSaveDiff(own, context.baseline);
    const pages = own.pages.filter(({ id }) => changedPageIds.includes(id));
    if (pages.length > 0)
      await leavePages({ id: leftId, projectId, pages, baseVersion: context.version ?? null }).catch(
        (error: unknown) => log.error("unsent pages are in this window alone:", error),
      );
  }

  return {
    isSettled: () => hasBegun && !saving.isDirty() && !saving.isSaving(),
    /** Notes that somebody else has written. */
    async heard(): Promise<void> {
      if (!hasBegun || saving.isSaving() || saving.isDirty()) return;
      merge(await apiService.call(SLIDE.DETAIL(projectId)));
    },
    /** Saves the deck. Fails when something stays unsaved. */
    async save(): Promise<void> {
      await saving.flush();
      // somebody else was first, and by now the deck holds what they did
      if (isConflict(saving.getLastError())) await saving.flush();
      if (saving.isDirty()) throw saving.getLastError() ?? new Error("not everything was saved");
    },
    /** The window ends, and nobody waits for an answer. */
    async saveAtLeaving(): Promise<void> {
      const own = road.shown();
      if (own && hasBegun && saving.isDirty())
        await leaveSaveSlidePresentation(own, projectId, context.baseline, context.version);
    },
    async discard(): Promise<void> {
      saving.discardPendingDraft();
      clearTimeout(leaveTimer);
      await dropLeftPages(leftId);
    },
    async end(): Promise<void> {
      isOver = true;
      clearTimeout(retryTimer);
      clearTimeout(leaveTimer);
      if (saving.isDirty()) await leave();
      saving.cancel();
      endWork(leftId);
      document.destroy();
    },
  };
}
