import type { Unsubscribe } from "#protocol/host/envelope.ts";

/** What other rooms ask of the accounts, whose stores fill this in as they load; before that nobody is here. */
export interface AccountsPort {
  userId(): string | null;
  /** The id of this installation's record among the user's devices. */
  deviceId(): string | null;
  /** The organisation in which the workbench acts. */
  organizationId(): string | null;
  /** The space selection has followed into the organisation: a switch to it is complete. */
  spaceSelected(organizationId: string): void;
}

const port: AccountsPort = {
  userId: () => null,
  deviceId: () => null,
  organizationId: () => null,
  spaceSelected: () => undefined,
};

const organizationListeners = new Set<() => void>();

export const accounts = (): AccountsPort => port;

/** Hands in the answers about accounts; each store gives those that are its own. */
export function fillAccountsPort(answers: Partial<AccountsPort>): void {
  Object.assign(port, answers);
  announceOrganizationChange();
}

/** Told after every change of the user or the organisation, and whenever the accounts can answer more. */
export function onOrganizationChange(listener: () => void): Unsubscribe {
  organizationListeners.add(listener);
  return () => organizationListeners.delete(listener);
}

export function announceOrganizationChange(): void {
  for (const listener of organizationListeners) listener();
}
