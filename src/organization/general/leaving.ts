import { guardAgentContextSwitch } from "#src/accounts/contextSwitchGuard.ts";

/**
 * Goes out of an organisation for good, once no agent works on this computer any more. False when the person would
 * rather let them go on; a failure of the request itself is thrown.
 */
export async function goForGood(work: () => Promise<void>): Promise<boolean> {
  let failure: unknown;
  let hasStarted = false;
  const isAllowed = await guardAgentContextSwitch("organization", () => {
    hasStarted = true;
    return work().catch((error: unknown) => {
      failure = error;
    });
  });
  if (failure) throw failure;
  // a switch was under way, whose answer this one got
  if (isAllowed && !hasStarted) return goForGood(work);
  return isAllowed;
}
