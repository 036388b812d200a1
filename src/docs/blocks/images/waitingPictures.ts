import { newId } from "#protocol/ids.ts";
import { STORAGE } from "#protocol/api/storage.ts";
import { apiService } from "#src/services/api.ts";
import { answerTo } from "#src/services/indexedDb.ts";
import { createLogger } from "#src/services/log.ts";
import { changeKept, readKept } from "../../session/offlineStore.ts";

/**
 * Pictures that stand in a document and aren't on the server yet. The document names them by an id that says so; a
 * picture within the text itself would soon be too much for everybody who edits it.
 */
interface WaitingPicture {
  id: string;
  documentId: string;
  file: File;
  keptAt?: number;
  /** What stood in the picture's place, for editors that put it back should the server refuse the picture. */
  instead?: unknown;
}

/** What stays of a picture once the server has it: copies of it and old versions still name it by its first id. */
interface StoredPicture {
  id: string;
  storedAs: string;
  keptAt: number;
}

const STORED_LIFE_MS = 90 * 24 * 60 * 60 * 1000;

const PREFIX = "local:";
const log = createLogger("KivDoc");
/** What was put in since the window started, also where the disk takes nothing more. */
const here = new Map<string, WaitingPicture>();
/** What the server calls the pictures that this window has uploaded, by their first ids. */
const stored = new Map<string, string>();

export const isWaiting = (fileId: unknown): fileId is string =>
  typeof fileId === "string" && fileId.startsWith(PREFIX);

/** Keeps a picture on this computer until it can be uploaded. Answers its id. */
export function keepPicture(documentId: string, file: File, instead?: unknown): string {
  const id = PREFIX + newId();
  const picture: WaitingPicture = { id, documentId, file, keptAt: Date.now(), instead };
  here.set(id, picture);
  changeKept("pictures", (pictures) => pictures.put(picture)).catch((error: unknown) =>
    log.warn("a picture is in this window alone until it is uploaded:", error),
  );
  return id;
}

/** A picture that waits to be sent; nothing when somebody put it in on another computer. */
export const readWaitingPicture = async (id: string): Promise<File | undefined> =>
  (await readKeptPicture(id))?.file;

/** What a picture that waits has taken the place of. */
export const readFormerPicture = async (id: string): Promise<unknown> => (await readKeptPicture(id))?.instead;

const readKeptPicture = async (id: string): Promise<WaitingPicture | undefined> => {
  const kept = here.get(id) ?? (await readRecord(id));
  return kept && "file" in kept ? kept : undefined;
};

const readRecord = (id: string) =>
  readKept("pictures", (pictures) =>
    answerTo<WaitingPicture | StoredPicture | undefined>(pictures.get(id)),
  ).catch(() => undefined);

/** All pictures that wait on this computer, of whichever documents. */
export async function listWaitingPictures(): Promise<Omit<WaitingPicture, "file">[]> {
  const kept = await readKept("pictures", (pictures) =>
    answerTo<(WaitingPicture | StoredPicture)[]>(pictures.getAll()),
  );
  const old = kept.filter((one) => "storedAs" in one && Date.now() - one.keptAt > STORED_LIFE_MS);
  if (old.length > 0)
    await changeKept("pictures", (pictures) => old.forEach(({ id }) => pictures.delete(id)));
  return kept.filter((one) => "file" in one);
}

/** Notes under which id the server has a picture by now. */
export const noteStored = (id: string, fileId: string): void => void stored.set(id, fileId);

/** The id under which the server has a picture, if this window knows it. */
export const storedAs = (id: string): string | undefined => stored.get(id);

/**
 * The id under which the server has a picture, also where another window, an earlier one or another computer has sent it.
 */
export async function findStored(id: string): Promise<string | undefined> {
  if (stored.has(id)) return stored.get(id);
  const kept = here.get(id) ?? (await readRecord(id));
  if (kept && "file" in kept) return undefined;
  const fileId = kept?.storedAs ?? (await askWhetherArrived(id));
  if (fileId) noteStored(id, fileId);
  return fileId;
}

const askWhetherArrived = async (id: string) =>
  (await apiService.call(STORAGE.ARRIVED(id)).catch(() => undefined))?.file_id ?? undefined;

const REST_MS = 10 * 60_000;
const resting = new Map<string, number>();

/** Has a picture rest after a failure that only people can mend, so that they hear of it now and then. */
export const restPicture = (id: string): void => void resting.set(id, Date.now());

export const isResting = (id: string): boolean => Date.now() - (resting.get(id) ?? 0) < REST_MS;

/** Forgets a picture that is on the server, or that nobody wants any more. */
export async function dropPicture(id: string): Promise<void> {
  here.delete(id);
  const fileId = stored.get(id);
  const left: StoredPicture | undefined = fileId ? { id, storedAs: fileId, keptAt: Date.now() } : undefined;
  await changeKept("pictures", (pictures) => (left ? pictures.put(left) : pictures.delete(id)));
}
