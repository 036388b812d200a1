import { type Doc, Map as SharedMap } from "yjs";
import {
  editSlideDocument,
  fieldsBelow,
  readPages,
  replaceAddress,
  slideDocument,
  writePages,
} from "#protocol/slides/document.ts";
import type { SlidePage } from "#protocol/slides/model.ts";
import {
  dropPicture,
  findStored,
  isResting,
  isWaiting,
  keepPicture,
  noteStored,
  readFormerPicture,
  readWaitingPicture,
  restPicture,
} from "#src/docs/waitingPictures.ts";
import { directUpload, isFileRefused, mayPass } from "#src/services/directUpload.ts";
import { withTimeout } from "#src/services/flow.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { toast } from "#src/ui/toast.tsx";
import { type FormerPicture, STORED_ASSET } from "../elements/assets.ts";
import { showOwnPicture } from "../store/ownPictures.ts";
import { reuploadOfflineImages } from "./reuploadOfflineImages.ts";
import type { Deck } from "../store/deck.ts";
import type { SlideSession } from "./createSession.ts";

/**
 * Pictures, films and sounds that people put into a deck. They stand there at once; without a connection they wait on this
 * computer, and the deck names them by an id that says so.
 */

const RETRY_MS = 30_000;
const PASTED_MS = 300;
const log = createLogger("KivSlide");

const upload = async (projectId: string, file: File, waitingId?: string): Promise<string> => {
  const { fileId } = await directUpload(file, file.name || "picture", {
    folder: "kivslide/assets",
    module: "kivslide",
    contextType: "slide",
    contextId: projectId,
    waitingId,
    isPublic: false,
  });
  return STORED_ASSET + fileId;
};

/** Adds a picture, and answers at once under which address the deck shows it. */
export function addPicture(session: SlideSession, file: File, instead?: FormerPicture): string {
  const id = keepPicture(session.projectId, file, instead);
  showOwnPicture(id, file);
  send(session, id, file);
  return STORED_ASSET + id;
}

/** Whether all that the deck shows is on the server, or gets there within this time. */
export async function arePicturesSent({ store }: SlideSession, ms: number): Promise<boolean> {
  await withTimeout(Promise.all(underWay.values()), ms, undefined);
  const { document } = store.getState();
  return document !== null && waitingIn(document).size === 0;
}

const underWay = new Map<string, Promise<void>>();

function send(session: SlideSession, id: string, file: File): void {
  if (underWay.has(id) || isResting(id)) return;
  const sending = sendPicture(session, id, file).finally(() => underWay.delete(id));
  underWay.set(id, sending);
}

async function sendPicture(session: SlideSession, id: string, file: File): Promise<void> {
  const { store } = session;
  try {
    const address = await upload(session.projectId, file, id);
    // whoever brings it back from before still finds it
    showOwnPicture(address.slice(STORED_ASSET.length), file);
    noteStored(id, address.slice(STORED_ASSET.length));
    // who has closed the deck meanwhile finds the picture when it is opened again
    if (!session.hasEnded()) await nameStored(store.getState().document, id, address);
  } catch (error) {
    if (mayPass(error)) log.info("a picture waits for the server:", error);
    else {
      if (isFileRefused(error)) {
        const former = (await readFormerPicture(id)) as FormerPicture | undefined;
        refuse(store.getState().document, STORED_ASSET + id, former);
        void dropPicture(id).catch(() => undefined);
      } else restPicture(id);
      const title = i18n.t("kivdoc:imageUploadFailed");
      toast.error(title, { title, description: failureText(error, file.name) });
    }
  }
}

/**
 * Sends what waits on this computer and what stands in the deck with all its bytes: when the deck opens, when the network is
 * back, and every now and then. Ends when the returned function is called.
 */
export function sendWaitingPictures(deck: Deck, session: SlideSession): () => void {
  const sendAll = async () => {
    const { document, canEdit } = session.store.getState();
    if (!document || !canEdit) return;
    for (const id of waitingIn(document)) {
      const sending = underWay.get(id);
      // another deck sends it, from which it was copied
      if (sending) void sending.then(again);
      if (sending) continue;
      const fileId = await findStored(id);
      const file = fileId ? undefined : await readWaitingPicture(id);
      if (fileId) await nameStored(document, id, STORED_ASSET + fileId);
      if (!file) continue;
      showOwnPicture(id, file);
      send(session, id, file);
    }
    await reuploadOfflineImages((file) => upload(session.projectId, file), undefined, {
      getState: deck.store.getState,
      setState({ presentation }) {
        const before = new Set(deck.store.getState().presentation?.pages);
        const changed = presentation?.pages.filter((page) => !before.has(page)) ?? [];
        document.transact(() => writePages(document, { changed }));
      },
    });
  };
  const again = () => void sendAll().catch((error: unknown) => log.warn("pictures wait:", error));
  const endOpening = session.store.subscribe(({ canEdit }, before) => {
    if (canEdit && !before.canEdit) again();
  });
  let soon: ReturnType<typeof setTimeout> | undefined;
  const endPasting = deck.store.subscribe(({ presentation }, before) => {
    if (presentation === before.presentation || !before.presentation) return;
    if (!hasGotWaiting(presentation!.pages, before.presentation.pages)) return;
    clearTimeout(soon);
    soon = setTimeout(again, PASTED_MS);
  });
  const timer = setInterval(again, RETRY_MS);
  window.addEventListener("online", again);
  again();
  return () => {
    endOpening();
    endPasting();
    clearTimeout(soon);
    clearInterval(timer);
    window.removeEventListener("online", again);
  };
}

/** Whether somebody has put in what isn't on the server yet, as by pasting a picture that another deck still sends. */
function hasGotWaiting(pages: readonly SlidePage[], before: readonly SlidePage[]): boolean {
  return pages.some((page, at) => {
    if (page === before[at]) return false;
    const known = new Set(before[at]?.elements);
    const { background } = page;
    return [
      background?.type === "image" && background !== before[at]?.background && background.image.src,
      ...page.elements.map((element) => !known.has(element) && "src" in element && element.src),
    ].some((src) => src && isWaiting(src.slice(STORED_ASSET.length)));
  });
}

// ---- In the shared document: it is nothing that a person could undo

async function nameStored(document: Doc | null, id: string, address: string): Promise<void> {
  if (!document) return;
  replaceAddress(document, STORED_ASSET + id, address);
  await dropPicture(id).catch(() => undefined);
}

function waitingIn(document: Doc): Set<string> {
  const { pages, files } = slideDocument(document);
  const ids = new Set<string>();
  for (const [, value] of fieldsBelow(pages as SharedMap<unknown>)) {
    const id =
      typeof value === "string" && value.startsWith(STORED_ASSET) && value.slice(STORED_ASSET.length);
    if (id && isWaiting(id) && !files.has(value)) ids.add(id);
  }
  return ids;
}

/** Takes a picture away again that the server never takes; the one in whose place it came is back. */
export function refuse(document: Doc | null, address: string, former: FormerPicture | undefined) {
  if (!document) return;
  const edits = editSlideDocument(document);
  document.transact(() => {
    for (const { id: pageId, background } of readPages(document))
      if (!former && background?.type === "image" && background.image.src === address)
        edits.updatePageField(pageId, "background", undefined);
    for (const [pageId, page] of slideDocument(document).pages)
      for (const [id, element] of (page.get("elements") as SharedMap<SharedMap<unknown>> | undefined) ?? [])
        if (element.get("src") !== address) continue;
        else if (former) edits.updateElement(pageId, id, { clip: former.clip, altText: former.altText });
        else edits.removeElement(pageId, id);
    if (former) replaceAddress(document, address, former.src);
  });
}
