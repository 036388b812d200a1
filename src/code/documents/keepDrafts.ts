import { createLogger } from "#src/services/log.ts";
import { dropFileDraft, type FileDraft, isHere, keepFileDraft, takeFileDraft } from "./drafts.ts";
import { fileDocument } from "./openFiles.ts";

/** When unsaved words are kept on this computer, and when they are let go. */

const DRAFT_AFTER_MS = 2_000;
/** How long somebody may write without a pause before the draft is kept: so much they may lose. */
const DRAFT_AT_LATEST_MS = 10_000;

const log = createLogger("FileDocuments");

/** Files of which something may lie among the drafts. */
const drafts = new Set<string>();
const waiting = new Map<string, { timer: ReturnType<typeof setTimeout>; since: number }>();

export function keepDraftSoon(path: string): void {
  void isHere();
  const { timer, since = Date.now() } = waiting.get(path) ?? {};
  clearTimeout(timer);
  const pause = Math.min(DRAFT_AFTER_MS, Math.max(0, since + DRAFT_AT_LATEST_MS - Date.now()));
  waiting.set(path, { timer: setTimeout(() => void keepDraft(path), pause), since });
}

export async function keepDraft(path: string): Promise<void> {
  clearTimeout(waiting.get(path)?.timer);
  waiting.delete(path);
  const document = fileDocument(path);
  if (!document?.isUnsaved) return;
  const { encoding, lineEnd, hasBom, version } = document.file;
  drafts.add(path);
  const draft = { path, text: document.state.doc.toString(), encoding, lineEnd, hasBom, version };
  await keepFileDraft(draft).catch((error) =>
    log.error("unsaved words live only as long as this window:", error),
  );
}

/** The draft that an earlier window has left of a file; from now on it is this one's. */
export async function takeDraft(path: string): Promise<FileDraft | undefined> {
  const draft = await takeFileDraft(path).catch((error) => {
    log.warn("what was left unsaved can't be read:", error);
    return undefined;
  });
  if (draft) drafts.add(path);
  return draft;
}

export async function dropDraft(path: string): Promise<void> {
  clearTimeout(waiting.get(path)?.timer);
  waiting.delete(path);
  if (!drafts.delete(path)) return;
  await dropFileDraft(path).catch((error) => log.warn("what was saved may come back as a draft:", error));
}

/** The account ends here, and maybe another one begins. */
export const forgetDrafts = (): void => drafts.clear();

export const keepAllDrafts = () => Promise.all([...waiting.keys()].map(keepDraft));

window.addEventListener("beforeunload", () => void keepAllDrafts());
document.addEventListener("visibilitychange", () => document.hidden && void keepAllDrafts());
