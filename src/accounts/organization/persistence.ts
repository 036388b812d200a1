import type { OrganizationRole } from "#protocol/api/organization.ts";
import { isRecord } from "#src/bridge/values.ts";
import { PERSIST_KEYS, withPersistSafety } from "#src/services/persist.ts";
import { normalizeOrganization, normalizeOrganizationList } from "./normalize.ts";
import type { OrganizationState, OrganizationValues } from "./state.ts";

type Kept = Pick<
  OrganizationValues,
  "organizations" | "selectedOrganization" | "lastOpenedOrganizationId" | "currentUserRole"
>;

const ROLES: readonly unknown[] = ["owner", "admin", "editor", "viewer"] satisfies OrganizationRole[];

const VERSION = 2;

/** Where the next start goes on. Windows don't talk to each other over it. */
export const persistence = withPersistSafety<OrganizationState, Kept>({
  name: PERSIST_KEYS.organization,
  version: VERSION,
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

/** The organisation that the stored record leads back to. */
function readLastOrganizationId(): string | null {
  const stored = readStored();
  return stored && readRecord(stored["state"] ?? stored).lastOpenedOrganizationId;
}

/** Leaves nothing in the stored record but the organisation to return to. */
export function resetPersistedOrganizationState(keptId: string | null = null): void {
  const stored = readStored();
  if (!stored) return localStorage.removeItem(PERSIST_KEYS.organization);
  const lastOpenedOrganizationId = keptId ?? readLastOrganizationId();
  const version = typeof stored["version"] === "number" ? stored["version"] : VERSION;
  const state = { ...readRecord(null), lastOpenedOrganizationId };
  localStorage.setItem(PERSIST_KEYS.organization, JSON.stringify({ ...stored, state, version }));
}

/** What the storage holds; nothing when there is no record, or one that nobody can read. */
function readStored(): Record<string, unknown> | null {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(PERSIST_KEYS.organization) ?? "null");
    return isRecord(stored) ? stored : null;
  } catch {
    return null;
  }
}

function readRecord(record: unknown): Kept {
  const fields = isRecord(record) ? record : {};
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
