import type { Doc } from "yjs";
import { createStore, type StoreApi } from "zustand";
import { SLIDE, type SlideProject } from "#protocol/api/slide.ts";
import type { Presentation } from "#protocol/slides/model.ts";
import { buildSlideSaveBaseline, computeSlideSaveDiff } from "#protocol/slides/saveDiff.ts";
import type { CollabProvider, CollabProviderState } from "#src/realtime/collabProvider.ts";
import { CollabStatus } from "#src/realtime/collabStatus.ts";
import { isOnline, settlesWithin, statusAfter, statusAfterClose } from "#src/realtime/liveDocument.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { reportSaved, reportUnsaved } from "#src/shell/unsavedResources.ts";
import { onResourceEvent } from "#src/spaces/resourceEvents.ts";
import { keepInHistory } from "./leftPages.ts";
import { type LiveRoad, takeLiveRoad } from "./liveRoad.ts";
import { type SavedRoad, takeSavedRoad } from "./savedRoad.ts";
import { INITIAL_STATE, type SlideSessionState } from "./state.ts";

export interface SlideSession {
  readonly projectId: string;
  readonly store: StoreApi<SlideSessionState>;
  /** The connection by which people see each other; nothing before it is there. */
  people(): CollabProvider | undefined;
  /** Everything done so far is on the server; fails when it isn't within this time. */
  settled(ms: number): Promise<void>;
  /** The window ends. */
  saveAtLeaving(): Promise<void>;
  /** Tries again to open the deck, for the button beside a failure. */
  retry(): void;
  /** Reads the deck anew, as something may have happened without a word. */
  catchUp(): void;
  end(): Promise<void>;
  /** Nothing that is written into its document gets anywhere any more. */
  hasEnded(): boolean;
}

/** How long the live connection has to bring the first pages, before they are read by a request. */
const FIRST_PAGES_MS = 5_000;
/** How long whoever closes a tab or the window waits for the last edits. */
const SETTLE_MS = 10_000;

const log = createLogger("KivSlide");

/**
 * A deck that is open in this window: the document behind all panes that show it, the two roads to the server, and how all
 * of them are doing. `shown` answers the deck as a pane has it, which is equal to the document.
 */
export function createSession(
  projectId: string,
  organizationId: string,
  shown: () => Presentation | null,
): SlideSession {
  const store = createStore<SlideSessionState>(() => INITIAL_STATE);
  const change = (state: Partial<SlideSessionState>) => store.setState(state);
  let live: LiveRoad | undefined;
  let saved: SavedRoad | undefined;
  /** The deck as it was when the server last had all of it. */
  let confirmed: Presentation | null = null;
  let isOver = false;
  let hasEdited = false;
  let isReported = false;

  async function load(): Promise<void> {
    try {
      const project = await apiService.call(SLIDE.DETAIL(projectId), { query: { content: 0 } });
      if (isOver) return;
      takeProject(project);
      // a link from elsewhere led here
      if (project.organization_id !== organizationId) void connect(project.organization_id);
    } catch (error) {
      const status = statusAfter(error);
      // offline, the copy on this computer does
      if (isOver || (status === "failed" && store.getState().document)) return;
      change({
        status,
        failure:
          status === "gone" ? notFound() : failureText(error, i18n.t("kivslide:host.error.loadFailedRetry")),
      });
    }
  }

  function takeProject({ pages: _pages, ...project }: SlideProject) {
    change({ project });
    showRights();
  }

  // ---- The live road

  async function connect(organization: string): Promise<void> {
    organizationId = organization;
    try {
      const next = await takeLiveRoad(projectId, organization, {
        showDocument,
        giveWay,
        follow,
        confirmed: () => void (confirmed = shown()),
        keepLost: (pages) => void keepInHistory(projectId, pages),
        keepRefused: () => keepInHistory(projectId, ownPages()),
      });
      if (isOver || organizationId !== organization) return next.end();
      live?.end();
      live = next;
      live.follow();
    } catch (error) {
      log.error("no live connection:", error);
    }
  }

  function showDocument(document: Doc) {
    const { document: before, status } = store.getState();
    if (document === before && status === "ready") return;
    change({ document, status: "ready", failure: "" });
    if (document !== before) document.on("update", noteEdit);
    showRights();
  }

  /** The connection's own updates come from elsewhere, and so does what it reads from this computer's copy. */
  function noteEdit(_update: Uint8Array, _origin: unknown, _document: Doc, { local }: { local: boolean }) {
    if (!local || hasEdited) return;
    hasEdited = true;
    live?.follow();
  }

  /** The pages that the server lacks, as far as this window knows. */
  function ownPages() {
    const deck = shown();
    if (!deck || !confirmed) return deck?.pages ?? [];
    const { changedPageIds } = computeSlideSaveDiff(deck, buildSlideSaveBaseline(confirmed));
    return deck.pages.filter(({ id }) => changedPageIds.includes(id));
  }

  function follow(state: CollabProviderState) {
    const { status, forceCloseMessage, peers } = state;
    // nothing waits on either side: everybody edits together again
    if (saved) return status === CollabStatus.SYNCED && saved.isSettled() ? returnToLive() : undefined;
    if (status === CollabStatus.FORCE_CLOSED && forceCloseMessage) {
      const ended = statusAfterClose(forceCloseMessage.code);
      change({ status: ended, failure: ended === "gone" ? notFound() : forceCloseMessage.message });
    }
    const people = peers.map(({ user }) => user);
    if (JSON.stringify(people) !== JSON.stringify(store.getState().people)) change({ people });
    showRights();
    if (hasEdited) change(describeSaving(state));
    showUnsaved();
  }

  function showRights() {
    const { project, document, canEdit: before } = store.getState();
    const { readOnly = false, status, ydoc } = live?.provider.getState() ?? {};
    const isClosed = !saved && (readOnly || status === CollabStatus.FORCE_CLOSED || ydoc !== document);
    const mayEdit = !project || (project.role !== "viewer" && !project.trashed_at);
    const canEdit = document !== null && mayEdit && !isClosed;
    if (canEdit !== before) change({ canEdit });
  }

  // ---- The saved road

  function giveWay(hadLeft: boolean) {
    if (saved || !live) return;
    const { document } = store.getState();
    const isOnlyHere = hasEdited || hadLeft;
    live.pause();
    change({ link: "saved" });
    saved = takeSavedRoad(
      {
        projectId,
        change,
        shown,
        showDocument,
        takeProject,
        leaveLive: () => live?.startOver(),
        onSettled() {
          showUnsaved();
          live?.follow();
        },
      },
      { live: document, confirmed: confirmed ?? (isOnlyHere ? null : shown()) },
    );
    showRights();
  }

  function returnToLive() {
    const before = saved;
    saved = undefined;
    change({ link: "live" });
    live?.resume();
    void before?.end();
  }

  // ---- What waits

  const settled = (ms: number) => settlesWithin(ms, saved ? saved.save() : live?.settled());

  /** Normally nothing is at risk: what the server lacks is on this computer's disk. */
  function showUnsaved() {
    const isAtRisk = hasEdited && Boolean(saved ? !saved.isSettled() : live?.provider.mustStayOpen());
    if (isAtRisk === isReported) return;
    isReported = isAtRisk;
    if (!isAtRisk) return reportSaved({ type: "kivslide", id: projectId });
    const { project } = store.getState();
    reportUnsaved({
      type: "kivslide",
      id: projectId,
      title: project?.name ?? "",
      spaceId: project?.space_id ?? null,
      status: "dirty",
      save: () => settled(SETTLE_MS),
      discard: async () => saved?.discard(),
    });
  }

  function retry() {
    change({ status: store.getState().document ? "ready" : "loading", failure: "" });
    if (live) live.retry();
    else void connect(organizationId);
    void load();
  }

  const readPages = () => void saved?.heard().catch((error: unknown) => log.warn("newer pages wait:", error));
  /** Asks for the deck's rights anew: who may do what with it may have changed, or it is back from the trash. */
  const readRights = () => {
    const isClosed = !["loading", "ready"].includes(store.getState().status);
    if (isClosed) return retry();
    // while edits go the other way, nothing else opens it again
    if (live?.provider.getState().status === CollabStatus.FORCE_CLOSED) live.retry();
    void load();
  };
  const endEvents = onResourceEvent("kivslide", ({ resource_id, type }) => {
    if (resource_id !== projectId) return;
    if (type === "resource_updated") readPages();
    else readRights();
  });
  const lateness = setTimeout(() => {
    const { document, project, status } = store.getState();
    // one that has gone, or is closed to this person, isn't late
    if (!document && project && status === "loading") void live?.giveWay();
  }, FIRST_PAGES_MS);
  void connect(organizationId);
  void load();

  return {
    projectId,
    store,
    people: () => live?.provider,
    settled,
    saveAtLeaving: async () => saved?.saveAtLeaving(),
    retry,
    catchUp() {
      readPages();
      readRights();
    },
    hasEnded: () => isOver,
    async end() {
      isOver = true;
      clearTimeout(lateness);
      endEvents();
      await saved?.end();
      live?.end();
      reportSaved({ type: "kivslide", id: projectId });
    },
  };
}

/** Says how saving goes, once the person has changed something. */
function describeSaving({
  status,
  storeFailed,
  hasUnsyncedEdits,
}: CollabProviderState): Pick<SlideSessionState, "saveStatus" | "saveMessage"> {
  if (status === CollabStatus.EDITS_REFUSED)
    return { saveStatus: "error", saveMessage: i18n.t("common:collab.statusEditsRefused") };
  if (storeFailed) return { saveStatus: "error", saveMessage: i18n.t("kivslide:message.saveError") };
  if (!hasUnsyncedEdits) return { saveStatus: "saved", saveMessage: "" };
  if (isOnline(status)) return { saveStatus: "saving", saveMessage: "" };
  return { saveStatus: "unsaved", saveMessage: i18n.t("kivdoc:keptHere") };
}

const notFound = () => i18n.t("kivslide:error.projectNotFound");
