/*
 * Answers the host when it asks whether the program may end. Unsaved work is settled first; the
 * question about running work follows only if that wasn't cancelled and the request speaks for
 * all. The reply carries the request's id.
 */
import type { ExitRequest } from "#protocol/host/desktop.ts";
import type { Unsubscribe } from "#protocol/host/envelope.ts";
import { norvane } from "#src/bridge/host.ts";
import { createLogger } from "#src/services/log.ts";
import { mayWorkEnd } from "./closingQuestion.ts";
import { settleUnsavedWork } from "./dirtyExitConfirm.ts";
import { listUnsavedResources } from "./unsavedResources.ts";

const log = createLogger("exitGuardListener");

/** Norvane ends from elsewhere, as by Ctrl+C in its terminal, and asks first. Whatever fails here keeps it running. */
export function installExitGuardListener(): Unsubscribe | undefined {
  const guard = norvane()?.exitGuard;
  return guard?.onRequest?.(async (request) => {
    const choice = (await mayEnd(request)) ? "continue" : "cancel";
    guard
      .sendResponse?.({ requestId: request.requestId, choice })
      .catch((error) => log.error("the host didn't hear the answer:", error));
  });
}

async function mayEnd({ reason, speaksForAll }: ExitRequest): Promise<boolean> {
  try {
    const settled = await settleUnsavedWork({ resources: listUnsavedResources(), reason });
    // Discarding lets the program end just as saving does: only "cancel" counts as a no.
    return settled !== "cancel" && (!speaksForAll || (await mayWorkEnd()));
  } catch (error) {
    log.error("what is unsaved could not be settled:", error);
    // A failure becomes a no, so the host still gets its "cancel".
    return false;
  }
}
