import { registerResetAction } from "#src/services/resets.ts";
import { createSession, type LiveSession } from "./createSession.ts";
import type { DocumentSession } from "./createSession.ts";

export type { DocumentSession } from "./createSession.ts";
export { DocumentPortals } from "./portals.ts";
export type {
  DocumentDraft,
  DocumentInfo,
  DocumentState,
  Participant,
  RecoveryState,
  SaveState,
} from "./state.ts";

/** A tab that is moved, or closed by mistake, finds its document as it was. */
const RELEASE_DELAY_MS = 30_000;

interface OpenSession {
  session: LiveSession;
  holders: number;
  release?: ReturnType<typeof setTimeout>;
}

const open = new Map<string, OpenSession>();

/** Opens a document. All panes that show it share its session; each gives it back by `release`. */
export function openDocument(
  documentId: string,
  { organizationId }: { organizationId: string },
): { session: DocumentSession; release(): void } {
  const entry = open.get(documentId) ?? { session: createSession(documentId, organizationId), holders: 0 };
  open.set(documentId, entry);
  entry.holders += 1;
  clearTimeout(entry.release);
  let isReleased = false;
  const release = () => {
    if (isReleased) return;
    isReleased = true;
    entry.holders -= 1;
    if (entry.holders === 0) entry.release = setTimeout(() => void close(documentId), RELEASE_DELAY_MS);
  };
  return { session: entry.session, release };
}

/** The open document of this id; nothing unless a pane shows it, or has until a moment ago. */
export const findOpenDocument = (documentId: string): DocumentSession | undefined =>
  open.get(documentId)?.session;

async function close(documentId: string): Promise<void> {
  const entry = open.get(documentId);
  if (!entry) return;
  clearTimeout(entry.release);
  open.delete(documentId);
  await entry.session.end();
}

registerResetAction("open-documents", "reset", async () => {
  await Promise.all([...open.keys()].map(close));
});
