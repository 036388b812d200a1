import { followCapabilityIdentity } from "./capabilityIdentity.ts";
import { followDeviceOwner } from "./devices/deviceLife.ts";
import { startAccounts } from "./startAccounts.ts";

/** Called once, when the window starts. Settles when it is known whether somebody is signed in. */
export function start(): Promise<void> {
  followCapabilityIdentity();
  followDeviceOwner();
  return startAccounts();
}
