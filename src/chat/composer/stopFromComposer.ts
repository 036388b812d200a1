import { getSessionController } from "#src/chat/runtime/sessionController.ts";

/** What the composer's stop button does. */
export async function stopFromComposer(sessionId: string): Promise<void> {
  await getSessionController(sessionId).cancelActiveRun();
}
