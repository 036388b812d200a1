import type { Context } from "hono";
import { z } from "zod";
import { type BudgetLimits, MEMBER_BUDGET } from "#protocol/api/billing.ts";
import type { OrganizationRole } from "#protocol/api/organization.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId, readBody, readQuery, route } from "../core/http.ts";
import { organizationFailure } from "../organizations/failures.ts";
import { admit, requireAbove, requireRole, role } from "../organizations/rights.ts";
import { tellChange } from "./books/changes.ts";
import {
  exemptRoles,
  memberBudgets,
  policiesOf,
  saveExemptRoles,
  savePolicy,
  statusOf,
  tellLimit,
} from "./budgets.ts";

/** Windows read a limit of 0 as none at all, which nobody means who types it. */
const limit = z
  .string()
  .regex(/^\d{1,9}(\.\d{1,6})?$/)
  .refine((text) => Number(text) > 0)
  .nullable();
const limits = { user_id: z.string().nullable(), monthly_limit: limit, daily_limit: limit };
const organization = z.object({ organization_id: z.string() });

const requests = {
  save: z.object({ ...limits, organization_id: z.string() }),
  saveMany: z.object({ items: z.array(z.object(limits)).max(1000) }),
  exemptRoles: z.object({ organization_id: z.string(), exempt_roles: z.array(role).max(4) }),
};

/** An owner limits everybody, an admin those below them. */
export function budgetRoutes(backend: Backend): void {
  const { api, db, hooks, sessions } = backend;
  hooks.on("memberGone", ({ organizationId, userId }) => {
    db.run`DELETE FROM member_budgets WHERE organization_id = ${organizationId} AND user_id = ${userId}`;
  });

  // budgets don't hold for every role
  hooks.on("memberRoleChanged", ({ organizationId, userId }) =>
    db.afterCommit(() => tellLimit(backend, organizationId, [userId])),
  );

  api.get(MEMBER_BUDGET.POLICIES, (c) => {
    const { id } = admitNamed(c, "admin");
    return answer<typeof MEMBER_BUDGET.POLICIES>(c, policiesOf(backend, id));
  });

  api.put(MEMBER_BUDGET.SAVE_POLICY, async (c) => {
    const { organization_id: id, ...wanted } = await readBody(c, requests.save);
    const { userId } = sessions.signedIn(c.req);
    const [saved] = save(id, requireRole(backend, id, userId, "admin"), [wanted]);
    return answer<typeof MEMBER_BUDGET.SAVE_POLICY>(c, saved!);
  });

  api.post(route(MEMBER_BUDGET.SAVE_MANY, "id"), async (c) => {
    const { items } = await readBody(c, requests.saveMany);
    const { id, role } = admit(backend, c, "admin");
    return answer<typeof MEMBER_BUDGET.SAVE_MANY>(c, save(id, role, items));
  });

  api.delete(route(MEMBER_BUDGET.DELETE_POLICY, "policyId"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    const policy = db.get<{ organization_id: string; user_id: string | null }>`SELECT organization_id, user_id
      FROM member_budgets WHERE id = ${pathId(c, "policyId")}`;
    if (!policy || !sessions.roleIn(policy.organization_id, userId)) throw failure("NOT_FOUND");
    const actor = requireRole(backend, policy.organization_id, userId, "admin");
    forget(policy.organization_id, actor, policy.user_id);
    return answer<typeof MEMBER_BUDGET.DELETE_POLICY>(c);
  });

  api.delete(route(MEMBER_BUDGET.DELETE_OF_MEMBER, "id", "userId"), (c) => {
    const { id, role } = admit(backend, c, "admin");
    forget(id, role, pathId(c, "userId"));
    return answer<typeof MEMBER_BUDGET.DELETE_OF_MEMBER>(c);
  });

  api.get(MEMBER_BUDGET.USAGE_SUMMARY, (c) => {
    const { id, userId, role } = admitNamed(c);
    const people = role === "owner" || role === "admin" ? sessions.membersOf(id) : [userId];
    return answer<typeof MEMBER_BUDGET.USAGE_SUMMARY>(c, memberBudgets(backend, id, people));
  });

  api.get(MEMBER_BUDGET.MY_USAGE, (c) => {
    const { id, userId } = admitNamed(c);
    return answer<typeof MEMBER_BUDGET.MY_USAGE>(c, statusOf(backend, id, userId));
  });

  api.get(MEMBER_BUDGET.EXEMPT_ROLES, (c) => {
    const { id } = admitNamed(c);
    return answer<typeof MEMBER_BUDGET.EXEMPT_ROLES>(c, { exempt_roles: exemptRoles(backend, id) });
  });

  api.patch(MEMBER_BUDGET.SAVE_EXEMPT_ROLES, async (c) => {
    const { organization_id: id, exempt_roles: roles } = await readBody(c, requests.exemptRoles);
    // an admin could free themselves
    requireRole(backend, id, sessions.signedIn(c.req).userId, "owner");
    saveExemptRoles(backend, id, [...new Set(roles)]);
    tellThose(id, [null]);
    return answer<typeof MEMBER_BUDGET.SAVE_EXEMPT_ROLES>(c);
  });

  function admitNamed(c: Context, atLeast?: OrganizationRole) {
    const { userId } = sessions.signedIn(c.req);
    const { organization_id: id } = readQuery(c, organization);
    return { id, userId, role: requireRole(backend, id, userId, atLeast) };
  }

  function save(id: string, actor: OrganizationRole, items: BudgetLimits[]) {
    for (const { user_id } of items) requireMayLimit(id, actor, user_id);
    const saved = db.transaction(() => items.map((item) => savePolicy(backend, id, item)));
    tellThose(
      id,
      items.map((item) => item.user_id),
    );
    return saved;
  }

  function forget(id: string, actor: OrganizationRole, userId: string | null) {
    requireMayLimit(id, actor, userId);
    db.run`DELETE FROM member_budgets WHERE organization_id = ${id} AND user_id IS ${userId}`;
    tellThose(id, [userId]);
  }

  /** Refuses to limit whom the sender may not: nobody's limit is everybody's, also the admins' own. */
  function requireMayLimit(id: string, actor: OrganizationRole, userId: string | null) {
    if (userId === null) {
      if (actor !== "owner") throw failure("PERMISSION_DENIED");
      return;
    }
    const limited = sessions.roleIn(id, userId);
    if (!limited) throw organizationFailure("MEMBER_NOT_FOUND");
    if (actor !== "owner") requireAbove(actor, limited);
  }

  /** Tells those whom a limit concerns; whoever else leads the organisation sees it in their list. */
  function tellThose(id: string, people: (string | null)[]) {
    tellChange(backend, id);
    tellLimit(backend, id, people.includes(null) ? sessions.membersOf(id) : (people as string[]));
  }
}
