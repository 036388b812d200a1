import type { Unsubscribe } from "#protocol/host/envelope.ts";

/** What the rooms above ask of the accounts, which fill this in when they load; before that nobody is here. */
export interface AccountsPort {
  userId(): string | null;
  /** This installation's record among the user's devices. */
  deviceId(): string | null;
  /** The organisation in which the workbench acts. */
  organizationId(): string | null;
  /** The space selection has followed into the organisation: a switch to it is complete. */
  spaceSelected(organizationId: string): void;
  forgetProfiles(): void;
}

const nobody: AccountsPort = {
  userId: () => null,
  deviceId: () => null,
  organizationId: () => null,
  spaceSelected: () => undefined,
  forgetProfiles: () => undefined,
};

let port = nobody;
const organizationListeners = new Set<() => void>();

export const accounts = (): AccountsPort => port;

export function fillAccountsPort(owner: AccountsPort): void {
  port = owner;
  announceOrganizationChange();
}

/** Told after every change of the organisation, and once when the accounts have loaded. */
export function onOrganizationChange(listener: () => void): Unsubscribe {
  organizationListeners.add(listener);
  return () => organizationListeners.delete(listener);
}

export function announceOrganizationChange(): void {
  for (const listener of organizationListeners) listener();
}
