import type { OrganizationRole } from "#protocol/api/organization.ts";
import type { Backend } from "../core/backend.ts";
import { requireRole } from "../organizations/rights.ts";

/** The least role for each thing that one can do with an organisation's agents. */
const LEAST_ROLE = {
  use: "viewer",
  create: "editor",
  /** The role that it takes to change an agent. Its maker may, whatever their role is by now. */
  change: "admin",
} as const satisfies Record<string, OrganizationRole>;

export function requireAgentRight(
  backend: Backend,
  userId: string,
  right: keyof typeof LEAST_ROLE,
  agent: { organization_id: string; user_id?: string | null },
): void {
  const isMaker = right === "change" && agent.user_id === userId;
  requireRole(backend, agent.organization_id, userId, isMaker ? "viewer" : LEAST_ROLE[right]);
}
