import { createJSONStorage, type StateStorage } from "zustand/middleware";
import type { OrganizationRole } from "#protocol/api/organization.ts";
import { PERSIST_KEYS, withPersistSafety } from "#src/services/persist.ts";
import { isPlainObject, normalizeOrganization, normalizeOrganizationList } from "./normalize.ts";
import type { OrganizationState, OrganizationValues } from "./state.ts";

type Kept = Pick<
  OrganizationValues,
  "organizations" | "selectedOrganization" | "lastOpenedOrganizationId" | "currentUserRole"
>;

const ROLES: readonly unknown[] = ["owner", "admin", "editor", "viewer"] satisfies OrganizationRole[];

/** The text that this window last read or wrote. */
let known: string | null = null;

/**
 * All windows share the record. One that hasn't yet heard what another has written must not undo it: the news is
 * on its way.
 */
const sharedStorage: StateStorage = {
  getItem: (name) => (known = localStorage.getItem(name)),
  setItem(name, value) {
    const current = localStorage.getItem(name);
    if (current !== null && current !== known) return;
    known = value;
    localStorage.setItem(name, value);
  },
  removeItem: (name) => localStorage.removeItem(name),
};

export const persistence = withPersistSafety<OrganizationState, Kept>({
  name: PERSIST_KEYS.organization,
  version: 2,
  storage: createJSONStorage(() => sharedStorage),
  partialize: ({ organizations, selectedOrganization, lastOpenedOrganizationId, currentUserRole }) => ({
    organizations,
    selectedOrganization,
    lastOpenedOrganizationId,
    currentUserRole,
  }),
  // older records hold the same fields
  migrate: (record) => record as Kept,
  merge: (record, current) => ({ ...current, ...readRecord(record) }),
});

export function readRecord(record: unknown): Kept {
  const fields = isPlainObject(record) ? record : {};
  const selectedOrganization = normalizeOrganization(fields["selectedOrganization"]);
  const { lastOpenedOrganizationId: lastOpened, currentUserRole: role } = fields;
  return {
    organizations: normalizeOrganizationList(fields["organizations"]),
    selectedOrganization,
    lastOpenedOrganizationId:
      typeof lastOpened === "string" ? lastOpened : (selectedOrganization?.id ?? null),
    currentUserRole: ROLES.includes(role) ? (role as OrganizationRole) : null,
  };
}
