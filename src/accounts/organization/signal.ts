import type { Unsubscribe } from "#protocol/host/envelope.ts";
import { log } from "./account.ts";
import type { Organization } from "./normalize.ts";

type Listener = (organizationId: string | null) => void;

const listeners = new Set<Listener>();

/** Told whenever a selection is complete, cleared or restored, also when only the settings have changed. */
export function onOrganizationSelected(listener: Listener): Unsubscribe {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

export function emitOrganizationSelected(organization: Organization | null): void {
  for (const listener of listeners)
    try {
      listener(organization?.id ?? null);
    } catch (error) {
      log.error("a listener of the selection failed:", error);
    }
}
