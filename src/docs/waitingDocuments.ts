/*
 * Sends documents whose changes still lie on this computer once the connection stands.
 * `sendWaitingDocuments` follows the connection's phase, and each change to "connected" starts the
 * module's one timer anew. When it runs out, the window that gets the lock gathers documents from
 * three lists and sends them one after another.
 */
import { useConnectionStateStore } from "#src/realtime/connectionState.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { createLogger } from "#src/services/log.ts";

/** The documents that somebody is looking at send their words by themselves before that. */
const AFTER_MS = 5_000;

const log = createLogger("KivDoc");
let timer: ReturnType<typeof setTimeout> | undefined;

/** What was written without a connection reaches the server also when nobody opens its document again. */
export function sendWaitingDocuments(): void {
  const follow = (phase: string, before?: string) => {
    // At the first call `before` is missing, so a connection that already stands counts as new.
    // Later updates that leave the phase at "connected" don't put the wait off.
    if (phase === "connected" && before !== phase) sendSoon();
  };
  follow(useConnectionStateStore.getState().phase);
  useConnectionStateStore.subscribe(({ phase }, { phase: before }) => follow(phase, before));
}

function sendSoon(): void {
  clearTimeout(timer);
  timer = setTimeout(() => {
    // one window does it
    navigator.locks
      .request("kivdoc-waiting", { ifAvailable: true }, (lock) => (lock ? send() : undefined))
      .catch((error: unknown) => log.warn("documents go on waiting on this computer:", error));
  }, AFTER_MS);
}

async function send(): Promise<void> {
  const organizationId = accounts().organizationId();
  if (!organizationId) return;
  const [{ listWaitingDocuments }, { listOfflineDrafts }, { listWaitingPictures }] = await Promise.all([
    import("./session/waitingWork.ts"),
    import("./session/offlineDrafts.ts"),
    import("./blocks/images/waitingPictures.ts"),
  ]);
  const left = [...(await listOfflineDrafts()), ...(await listWaitingPictures())];
  // A document with both a draft and a picture stands here once.
  const waiting = new Map(left.map(({ documentId }) => [documentId, organizationId] as const));
  // These entries bring their own organization, which replaces the current one set above.
  for (const { documentId, organizationId: own } of await listWaitingDocuments())
    waiting.set(documentId, own);
  if (waiting.size === 0) return;
  const { sendWaitingDocument } = await import("./session/sendWaiting.ts");
  for (const [documentId, own] of waiting) await sendWaitingDocument(documentId, own);
}
