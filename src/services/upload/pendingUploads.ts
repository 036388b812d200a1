/*
 * Keeps the unconfirmed uploads as one list in localStorage and works it off in rounds. A round
 * takes the current user's records one after another: a confirmed or finally refused one is
 * removed, and any other has its retry count raised. The round then sets a timer for the next one.
 * Saving a record only writes it and starts no timer.
 */
import { accounts } from "../accountsPort.ts";
import { singleFlight } from "../flow.ts";
import { createLogger } from "../log.ts";
import { PENDING_LIFE_MS, PENDING_RETRY_MS } from "./constants.ts";
import { mayPass } from "./retry.ts";
import { directUploadApi, type UploadTarget } from "./storageApi.ts";

/**
 * Files that have reached the storage but which the backend has not confirmed yet. They are written down, so that
 * a connection lost in between does not cost a second transfer.
 */

export interface PendingUploadRecord extends UploadTarget {
  objectKey: string;
  /** The person who sent the file: only they may confirm it. */
  userId: string | null;
  /**
   * Set once, when the record is saved; retries don't prolong its life.
   */
  timestamp: number;
  retryCount: number;
}

const STORAGE_KEY = "norvane:pending-uploads";
const log = createLogger("Upload");
const flights = singleFlight<void>();
let timer: ReturnType<typeof setTimeout> | undefined;

export function savePendingUpload(objectKey: string, target: UploadTarget): void {
  const userId = accounts().userId();
  write([...read(), { ...target, objectKey, userId, timestamp: Date.now(), retryCount: 0 }]);
}

export function removePendingUpload(objectKey: string): void {
  write(read().filter((pending) => pending.objectKey !== objectKey));
}

/**
 * An empty hash stands for a file that was not hashed; without the check, such files would all
 * match each other.
 */
export const isPendingContent = (fileHash: string): boolean =>
  fileHash !== "" && ownPending().some((pending) => pending.fileHash === fileHash);

/** Confirms what can be confirmed by now, and comes back later for the rest. Never fails. */
export function confirmPendingUploads(): Promise<void> {
  return flights.run("all", async () => {
    for (const pending of ownPending()) await confirmOne(pending);
    scheduleConfirmation();
  });
}

export function scheduleConfirmation(): void {
  // Cleared before the early return, so that one timer at most is set and none is left when
  // nothing waits.
  clearTimeout(timer);
  const waiting = ownPending();
  if (waiting.length === 0) return;
  // The least tried record sets the pace: counts of 2 and 5 give 4 minutes. The wait starts at 1
  // minute and stops growing at 64.
  const tries = Math.min(...waiting.map((pending) => pending.retryCount));
  timer = setTimeout(() => void confirmPendingUploads(), PENDING_RETRY_MS * 2 ** Math.min(tries, 6));
}

async function confirmOne(pending: PendingUploadRecord): Promise<void> {
  try {
    await directUploadApi.confirm(pending.objectKey, pending);
    removePendingUpload(pending.objectKey);
  } catch (error) {
    if (!mayPass(error)) {
      log.warn(`the backend refuses objectKey=${pending.objectKey}:`, error);
      return removePendingUpload(pending.objectKey);
    }
    // Reads the list again, because records may have been added or removed during the request.
    write(
      read().map((other) =>
        other.objectKey === pending.objectKey ? { ...other, retryCount: other.retryCount + 1 } : other,
      ),
    );
  }
}

function ownPending(): PendingUploadRecord[] {
  const userId = accounts().userId();
  return read().filter((pending) => pending.userId === userId);
}

function read(): PendingUploadRecord[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? "[]");
    const oldest = Date.now() - PENDING_LIFE_MS;
    // A missing timestamp fails the comparison too, so such entries are dropped along with expired
    // ones.
    return Array.isArray(stored)
      ? stored.filter((pending: PendingUploadRecord) => pending?.timestamp > oldest)
      : [];
  } catch {
    return [];
  }
}

function write(pending: PendingUploadRecord[]): void {
  try {
    if (pending.length > 0) localStorage.setItem(STORAGE_KEY, JSON.stringify(pending));
    else localStorage.removeItem(STORAGE_KEY);
  } catch (error) {
    log.warn("pending uploads could not be written down:", error);
  }
}
