/*
 * Lets pages rewind, undo, fork and look at changes: the signed-in user is joined to the ids of a
 * request, and the rest of it goes on to `Rewinds`. The reference is made inside the task that
 * `answer` runs, so being signed out also comes back as an unsuccessful answer and not as a
 * rejected promise. Only `readTurnChanges` goes without `answer`.
 */
import type { TimelineAnswer, TimelineOperations } from "#protocol/agent/timeline.ts";
import { errorCode, HostFailure, messageOf } from "../../core/failure.ts";
import { BackendRefusal } from "../../requests/ownRequests.ts";
import type { SessionRef } from "../contracts.ts";
import type { Rewinds } from "./rewinds.ts";

/** How a conversation goes back in time, with what agents did in it, for whoever is signed in. */
export function createTimelineOperations(
  rewinds: Rewinds,
  accountId: () => Promise<string>,
): TimelineOperations {
  const refOf = async (organizationId: string, sessionId: string): Promise<SessionRef> => {
    const userId = await accountId();
    if (!userId) throw new HostFailure("SIGNED_OUT", "Nobody is signed in.");
    return { userId, organizationId, sessionId };
  };

  return {
    previewRewind: ({ sessionId, organizationId, ...request }) =>
      answer(async () => rewinds.preview(await refOf(organizationId, sessionId), request)),
    readFileChange: ({ sessionId, organizationId, ...request }) =>
      answer(async () => rewinds.readChange(await refOf(organizationId, sessionId), request)),
    rewindSession: ({ sessionId, organizationId, ...request }) =>
      answer(async () => ({ rewind: await rewinds.rewind(await refOf(organizationId, sessionId), request) })),
    undoRewind: ({ sessionId, organizationId, ...request }) =>
      answer(async () => rewinds.undo(await refOf(organizationId, sessionId), request)),
    forkLocalSession: ({ sessionId, organizationId, messageId }) =>
      answer(async () => ({
        session: { id: await rewinds.fork(await refOf(organizationId, sessionId), messageId) },
      })),
    followFolder: ({ organizationId, ...request }) =>
      answer(async () => {
        // A folder belongs to no single conversation, so `refOf` serves here for its check and the
        // user alone.
        const { userId } = await refOf(organizationId, "");
        await rewinds.followFolder({ userId, organizationId }, request);
        return {};
      }),
    // Gives the bare changes, so a failure rejects the call.
    readTurnChanges: async ({ sessionId, organizationId, messageId }) =>
      rewinds.readTurn(await refOf(organizationId, sessionId), messageId),
  };
}

/**
 * The data is spread after `success`, so a task must not give a field of that name.
 */
async function answer<Data extends object>(task: () => Promise<Data>): Promise<TimelineAnswer<Data>> {
  try {
    return { success: true, ...(await task()) };
  } catch (error) {
    return { success: false, code: codeOf(error), error: messageOf(error) };
  }
}

function codeOf(error: unknown): string {
  if (error instanceof BackendRefusal)
    return error.code === "MESSAGES_CHANGED" ? "PREVIEW_STALE" : error.code;
  const code = errorCode(error) ?? "INTERNAL";
  // `ENOSPC` becomes `DISK_FULL`, a code that isn't listed stays as it is, and an error without
  // one has become `INTERNAL` above.
  return { NETWORK_ERROR: "NO_CONNECTION", ENOSPC: "DISK_FULL" }[code] ?? code;
}
