import type { DiagnosticsOperations } from "#protocol/host/desktop.ts";
import { redactDiagnosticsText } from "../redact.ts";
import type { CallLog } from "./callLog.ts";
import type { InvokeWithEnvelope } from "./invoke.ts";

type SaveBundle = DiagnosticsOperations["saveBundle"];

/** Adds to the pages' diagnostics what only the bridge knows: the last calls, and the host's own log. */
export function createSaveBundle(invoke: InvokeWithEnvelope, callLog: CallLog): SaveBundle {
  return async ({ fileName, content }) => {
    const calls = callLog
      .recent()
      .map((record) => JSON.stringify(record))
      .join("\n");
    const hostLog = await invoke("hostLog:readRecent").catch((error) => `not readable: ${error}`);
    const more = redactDiagnosticsText(`== Calls to the host ==\n${calls}\n\n== Host log ==\n${hostLog}\n`);
    return invoke("diagnostics:saveBundle", {
      fileName,
      content: `${content}\n${more}`,
    }) as ReturnType<SaveBundle>;
  };
}
