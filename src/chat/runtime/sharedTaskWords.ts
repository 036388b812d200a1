import type { StartRunAnswer } from "#protocol/agent/operations.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { askElsewhere } from "./elsewhere.ts";
import { guestShareOf } from "./sharedSessionAccess.ts";
import {
  buildSharedReferenceScope,
  useSharedWorkbenchReferenceStore,
} from "./useSharedWorkbenchReferenceStore.ts";

/**
 * What this person writes in a colleague's task goes to the computer where its agent works, with the materials that they
 * point to. Mode, model and rights are those of the task.
 */
export async function writeInSharedTask(
  sessionId: string,
  message: string,
  clientMessageId: string,
): Promise<StartRunAnswer> {
  const { referencesByScope, clearReferences } = useSharedWorkbenchReferenceStore.getState();
  const scope = buildSharedReferenceScope(sessionId, guestShareOf(sessionId), accounts().userId()) ?? "";
  const references = (referencesByScope[scope] ?? []).map(({ id }) => id);
  const options = { clientMessageId, organizationId: "" };
  const answer = await askElsewhere(sessionId, "start", { message, options, references });
  if (answer.success) clearReferences(scope);
  return answer;
}
