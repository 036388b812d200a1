/*
 * Sends a tool call to the session's controller a second time and records its course through
 * `upsertToolEvent`: a start, then an end with the result or an error with its reason. A refused
 * call and a thrown one both end as an error event and false, so callers needn't catch.
 */
import { isRecord, messageOf } from "#src/bridge/values.ts";
import { createLogger } from "#src/services/log.ts";
import { upsertToolEvent } from "./events/toolEvents.ts";
import { getSessionController } from "./sessionController.ts";
import type { ToolEvent } from "./types.ts";

const log = createLogger("RetryTool");

/** Makes a tool's call again, with the same arguments. False when it failed again; its event says why. */
export async function retryTool(sessionId: string, event: ToolEvent): Promise<boolean> {
  // What the last attempt left is taken off first, so the new events don't repeat an old output or
  // error.
  const { output: _before, error: _failure, errorKind: _kind, progress: _printed, ...call } = event;
  const note = (change: Partial<ToolEvent>) =>
    upsertToolEvent(sessionId, { ...call, timestamp: Date.now(), ...change });
  note({ phase: "start", startedAt: Date.now() });
  try {
    // Arguments that aren't a record are sent as an empty one.
    const input = isRecord(event.input) ? event.input : {};
    const { success, result, error, error_kind } = await getSessionController(sessionId).retryTool(
      event.toolName,
      input,
    );
    if (success) note({ phase: "end", output: result });
    else note({ phase: "error", error: error ?? "Retry failed", errorKind: error_kind });
    return success;
  } catch (error) {
    log.warn("a tool can't be called again", event.toolName, error);
    note({ phase: "error", error: messageOf(error) });
    return false;
  }
}
