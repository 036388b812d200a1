import type { OwnScope } from "#protocol/api/llm.ts";
import type { OrganizationRole } from "#protocol/api/organization.ts";
import type { Backend } from "../core/backend.ts";

/**
 * The least role that one needs for a provider, with its keys and models. A personal one is its owner's alone,
 * whatever others' roles are; nobody ever reads a key again.
 */
const LEAST_ROLE: Record<OwnScope, { use: OrganizationRole; manage: OrganizationRole }> = {
  organization: { use: "viewer", manage: "admin" },
  user: { use: "viewer", manage: "viewer" },
};

const ROLES: readonly OrganizationRole[] = ["viewer", "editor", "admin", "owner"];

export interface Owned {
  organization_id: string;
  user_id: string;
  scope: OwnScope;
}

/**
 * A provider or model and its owner. What is for everybody belongs to whoever runs this installation, who manages it by
 * a file.
 */
export type MaybeOwned = Owned | { organization_id: null; user_id: null; scope: "global" };

export function mayDo(
  { sessions }: Pick<Backend, "sessions">,
  userId: string,
  what: "use" | "manage",
  provider: MaybeOwned,
): boolean {
  if (provider.scope === "global") return what === "use";
  const role = sessions.roleIn(provider.organization_id, userId);
  if (!role || (provider.scope === "user" && provider.user_id !== userId)) return false;
  return ROLES.indexOf(role) >= ROLES.indexOf(LEAST_ROLE[provider.scope][what]);
}
