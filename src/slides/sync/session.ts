import { registerResetAction } from "#src/services/resets.ts";
import { keepInWindow, readFromWindow } from "#src/services/windowMemory.ts";
import { createDeck, type Deck } from "../store/deck.ts";
import { writeOpenTexts } from "../text/flushEvent.ts";
import { bindDeck } from "./binding.ts";
import { createSession, type SlideSession } from "./createSession.ts";
import { registerSlideFlusher } from "./flushers.ts";
import { sendWaitingPictures } from "./pictures.ts";
import { sharePlace } from "./presence.ts";

export type { SlideSession } from "./createSession.ts";
export type { SlideSessionState } from "./state.ts";

/** What a pane shows: the deck with all that the person does in it there, and its session, which all panes share. */
export interface OpenDeck {
  deck: Deck;
  session: SlideSession;
}

interface Pane extends OpenDeck {
  holders: number;
  end(): void;
  release?: ReturnType<typeof setTimeout>;
}

/** A tab that is moved, or closed by mistake, finds its deck as it was. */
const RELEASE_DELAY_MS = 30_000;

const sessions = new Map<string, { session: SlideSession; panes: Set<string> }>();
const panes = new Map<string, Pane>();

/** Opens a deck in a pane, which gives it back by the returned function. */
export function openDeck(paneKey: string, projectId: string, organizationId: string): () => void {
  const pane = panes.get(paneKey) ?? open(paneKey, projectId, organizationId);
  panes.set(paneKey, pane);
  pane.holders += 1;
  clearTimeout(pane.release);
  let isReleased = false;
  return () => {
    if (isReleased) return;
    isReleased = true;
    pane.holders -= 1;
    if (pane.holders === 0) pane.release = setTimeout(() => void close(paneKey), RELEASE_DELAY_MS);
  };
}

/** The open deck of a pane; nothing until it is opened. */
export const findDeck = (paneKey: string): OpenDeck | undefined => panes.get(paneKey);

function open(paneKey: string, projectId: string, organizationId: string): Pane {
  const shared = sessions.get(projectId) ?? {
    session: createSession(projectId, organizationId, () => shownIn(projectId)),
    panes: new Set<string>(),
  };
  sessions.set(projectId, shared);
  shared.panes.add(paneKey);
  const { session } = shared;
  const deck = createDeck();
  const endings = [
    connectDeck(deck, session),
    sharePlace(deck, session),
    sendWaitingPictures(deck, session),
    keepPage(deck, projectId),
    registerSlideFlusher(paneKey, () => {
      writeOpenTexts();
      return session.saveAtLeaving();
    }),
  ];
  return { deck, session, holders: 0, end: () => endings.forEach((end) => end()) };
}

/** Keeps the page on screen, so that the window shows it again after a reload. */
function keepPage({ store }: Deck, projectId: string): () => void {
  const name = `slides/${projectId}`;
  let pageId = readFromWindow(name);
  let isBack = false;
  const follow = () => {
    const { presentation, currentPageIndex, setCurrentPage } = store.getState();
    if (!presentation) return;
    const at = isBack ? -1 : presentation.pages.findIndex(({ id }) => id === pageId);
    isBack = true;
    if (at > 0) return setCurrentPage(at);
    const current = presentation.pages[currentPageIndex]?.id;
    if (current !== pageId) keepInWindow(name, (pageId = current));
  };
  follow();
  return store.subscribe(follow);
}

/** The deck as one of its panes has it: all of them are equal. */
function shownIn(projectId: string) {
  const [paneKey = ""] = sessions.get(projectId)?.panes ?? [];
  return panes.get(paneKey)?.deck.store.getState().presentation ?? null;
}

async function close(paneKey: string): Promise<void> {
  const pane = panes.get(paneKey);
  if (!pane) return;
  clearTimeout(pane.release);
  const { projectId } = pane.session;
  const shared = sessions.get(projectId);
  const isLast = shared?.panes.size === 1;
  // what isn't saved yet is read from the last pane
  const ended = isLast ? shared.session.end() : undefined;
  shared?.panes.delete(paneKey);
  if (isLast) sessions.delete(projectId);
  panes.delete(paneKey);
  pane.end();
  await ended;
}

/** Whichever document the session has, the pane's deck is equal to it, and shows how its edits are doing. */
function connectDeck(deck: Deck, { projectId, store, people }: SlideSession): () => void {
  let bound = store.getState().document;
  let end: (() => void) | undefined;
  let isLettingGo = false;
  const mayEdit = () => isLettingGo || store.getState().canEdit;
  /**
   * Lets go of a deck that the person may only read from now on: their last words are kept as all that they did before
   * they heard of it.
   */
  const letGo = () => {
    isLettingGo = true;
    writeOpenTexts();
    isLettingGo = false;
    deck.store.getState().clearSelection();
  };
  const bind = () => {
    const { document } = store.getState();
    if (document === bound && end) return;
    end?.();
    bound = document;
    end = document ? bindDeck(deck, document, { projectId, mayEdit }) : undefined;
  };
  const showSaving = () => {
    const { saveStatus, saveMessage } = store.getState();
    const isDirty = saveStatus === "unsaved" || saveStatus === "error";
    if (deck.store.getState().saveStatus !== saveStatus)
      deck.store.setState({ saveStatus, saveError: saveMessage || null, isDirty });
  };
  const endings = [
    store.subscribe(({ canEdit, document }, before) => {
      // a connection that begins anew has another document for a moment
      if (before.canEdit && !canEdit && people()?.getYDoc() === document) letGo();
      bind();
      showSaving();
    }),
    deck.store.subscribe(showSaving),
  ];
  bind();
  return () => {
    for (const ending of endings) ending();
    end?.();
  };
}

registerResetAction("open-decks", "reset", async () => {
  await Promise.all([...panes.keys()].map(close));
});
registerResetAction("open-decks", "reconnected", () => {
  for (const { session } of sessions.values()) session.catchUp();
});
