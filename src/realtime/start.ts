import { initCollabNetworkRecovery } from "./collabNetworkRecovery.ts";
// a sign-out finds the copies of documents also when this window has opened none
import "./collabCopies.ts";

/** Once a window. */
export function start(): void {
  initCollabNetworkRecovery();
}
