import { initCollabNetworkRecovery } from "./collabNetworkRecovery.ts";
// a sign-out finds the copies of documents also when this window has opened none
import "./collabCopies.ts";

/** Makes this room ready. Called once, when the window starts. */
export function start(): void {
  initCollabNetworkRecovery();
}
