import { readSharedName } from "#protocol/collab.ts";
import { loadAgain } from "#src/services/loadAgain.ts";
import { registerResetAction } from "#src/services/resets.ts";
import type { CopyContent } from "./collab/cache.ts";

/**
 * The copies of collaborative documents on this machine, each in a database of its own. Part of every window from
 * the start, and therefore without the document library.
 */

const PREFIX = "collab:";

/** Each person has copies of their own: what one has not sent yet must never reach another's documents. */
export const nameOfCopy = (documentName: string, userId: string): string =>
  `${PREFIX}${documentName}@${userId}`;

/** This person's copy of a document, if there is one. */
export async function readCopyOf(documentName: string, userId: string): Promise<CopyContent | undefined> {
  const name = nameOfCopy(documentName, userId);
  // opened by its name, a copy that doesn't exist would come to be, and be of no use
  if (!(await listCopies()).includes(name)) return undefined;
  return (await import("./collab/cache.ts")).readCopy(name);
}

/** The documents of which this person has copies here. */
export async function listCopiedDocuments(userId: string): Promise<string[]> {
  const end = `@${userId}`;
  return (await listCopies()).flatMap((name) =>
    name.endsWith(end) ? [name.slice(PREFIX.length, -end.length)] : [],
  );
}

export async function dropCopy(documentName: string, userId: string): Promise<void> {
  await (await import("./collab/cache.ts")).deleteCopy(nameOfCopy(documentName, userId));
}

let closeDocuments: () => Promise<unknown> = async () => undefined;

/** The documents say how those that are open are closed. */
export function setDocumentCloser(close: typeof closeDocuments): void {
  closeDocuments = close;
}

/** Drops copies, by the names of their documents. One with edits that the server lacks waits for its person. */
export async function dropCopiesOnServer(isMeant: (documentName: string) => boolean): Promise<void> {
  const copies = await listCopies();
  const names = copies.filter((name) => isMeant(name.slice(PREFIX.length, name.lastIndexOf("@"))));
  if (names.length === 0) return;
  const { deleteCopy, isOnServer } = await loadAgain(() => import("./collab/cache.ts"));
  const dropIfSent = async (name: string) => ((await isOnServer(name)) ? deleteCopy(name) : undefined);
  await Promise.all(names.map(dropIfSent));
}

async function listCopies(): Promise<string[]> {
  if (typeof indexedDB === "undefined") return [];
  const databases = await indexedDB.databases();
  return databases.flatMap(({ name }) => (name?.startsWith(PREFIX) ? [name] : []));
}

registerResetAction("collab-documents", "reset", async () => {
  await closeDocuments();
  await dropCopiesOnServer(() => true);
});
// whoever may no longer read an organisation's documents keeps none of them
registerResetAction("collab-documents", "organizationLost", (organizationId) =>
  dropCopiesOnServer((name) => readSharedName(name)?.organizationId === organizationId),
);
