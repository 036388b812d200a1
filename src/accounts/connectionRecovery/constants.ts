/** The network often comes and goes a few times before it stays. */
export const NETWORK_STABLE_MS = 3_000;

/** Stores that were just reloaded can stand another short interruption: the gateway itself brings what was missed. */
export const RECOVERY_COOLDOWN_MS = 60_000;
/** The backend may need a moment after a restart. Each wait is one more try. */
export const storeRecoveryRetryDelays = [2_000, 5_000, 15_000];

/** A new organisation usually reaches the connection by itself, as an event. */
export const MEMBERSHIP_GRACE_MS = 2_000;
/** Between the reconnects that should make the gateway see an organisation. */
export const membershipReconnectDelays = [1_000, 4_000];

/** How long this device waits after waking up before it reports: the network needs longer than the program. */
export const HEARTBEAT_AFTER_WAKE_MS = 5_000;

/** A page that comes back from the system's file dialog is busy with the chosen files first. */
export const FILE_DIALOG_RETURN_MS = 1_000;
