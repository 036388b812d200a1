import { start as startAccounts } from "#src/accounts/start.ts";
import { start as startRealtime } from "#src/realtime/start.ts";
import { withTimeout } from "#src/services/flow.ts";
import { isOnMac } from "#src/ui/keys.tsx";

/** Renewing an old sign-in may need a server that does not answer: the window then opens without knowing. */
const ACCOUNT_WAIT_MS = 3_000;
let accountKnown: Promise<void> | undefined;

/** The rooms that work before anybody is signed in; the others start with the workbench. */
export function startGround(): void {
  if (!isOnMac()) document.documentElement.dataset.scrollbars = "own";
  startRealtime();
  accountKnown = withTimeout(startAccounts(), ACCOUNT_WAIT_MS, undefined);
}

/** Whether somebody is signed in decides what the first screen shows. */
export const whenAccountKnown = async (): Promise<void> => accountKnown;
