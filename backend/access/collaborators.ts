/*
 * Answers the requests that list, invite, change and remove the people who have a resource by
 * name. Each route first has the caller admitted, which yields the facts of the resource, and then
 * reads or changes the grants on it. Changes go through grant and revoke inside a transaction.
 */
import { z } from "zod";
import { type Collaborator, type InviteAnswer, RESOURCE_SHARING } from "#protocol/api/resource.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId, readBody, route } from "../core/http.ts";
import { profilesIn } from "../organizations/profiles.ts";
import { findProject } from "../projects/rights.ts";
import { grant, grantOf, revoke } from "./grants.ts";
import { admitTo, admitToEnd } from "./request.ts";
import { isAtLeast, mayEndSharing, ownerOf, roleAt } from "./roles.ts";
import type { GrantRow } from "./schema.ts";

/**
 * Nobody can be made owner or manager by an invitation.
 */
const permission = z.enum(["viewer", "editor"]);
const requests = {
  invite: z.object({ user_ids: z.array(z.string()).max(200), permission }),
  update: z.object({ permission }),
};

/** The people with whom a resource is shared by name. */
export function collaborators(backend: Backend) {
  const { api, db, sessions } = backend;

  api.get(route(RESOURCE_SHARING.COLLABORATORS, "type", "id"), (c) => {
    const { userId, facts, role } = admitTo(backend, c, "viewer");
    const owner = ownerOf(backend, facts);
    // The owner is left out here because they get an entry of their own, and would otherwise
    // appear twice if a grant in their name existed.
    const grants = db.all<GrantRow>`SELECT * FROM resource_grants
      WHERE resource_type = ${facts.type} AND resource_id = ${facts.id} AND user_id <> ${owner}
      ORDER BY created_at`;
    // All profiles are fetched at once and found by id. Somebody without a profile is still
    // listed, with an empty name and picture.
    const people = new Map(
      profilesIn(db, facts.organization_id, [owner, ...grants.map(({ user_id }) => user_id)]).map(
        (profile) => [profile.id, profile],
      ),
    );
    const entry = (user_id: string, permission: Collaborator["permission"]): Collaborator => {
      const { nickname = "", avatar = "" } = people.get(user_id) ?? {};
      return { user_id, nickname, avatar, permission };
    };
    const project = facts.space_id ? findProject(backend, facts.space_id) : undefined;
    return answer<typeof RESOURCE_SHARING.COLLABORATORS>(c, {
      owner: entry(owner, "owner"),
      collaborators: grants.map(({ user_id, role }) => entry(user_id, role)),
      project: project ? { id: project.id, name: project.name } : null,
      // also of what is archived people see who has it, and end that
      current_user_role: mayEndSharing(backend, userId, facts) ? "manager" : role,
    });
  });

  api.post(route(RESOURCE_SHARING.INVITE, "type", "id"), async (c) => {
    // The body is read before the rights are checked, so nothing is awaited between that check and
    // the grants.
    const { user_ids, permission } = await readBody(c, requests.invite);
    const { userId, facts } = admitTo(backend, c, "manager");
    const skipped: InviteAnswer["skipped"] = [];
    // Each person counts once, and the filter also notes why somebody is skipped. One unsuitable
    // id therefore doesn't stop the others.
    const invited = [...new Set(user_ids)].filter((user_id) => {
      const reason = whyNot(user_id);
      if (reason) skipped.push({ user_id, reason });
      return !reason;
    });
    // Either everybody invited gets the grant or, if one fails, nobody does.
    db.transaction(() => {
      for (const person of invited) grant(backend, userId, facts, person, permission);
    });
    return answer<typeof RESOURCE_SHARING.INVITE>(c, { notified: invited.length, skipped });

    function whyNot(person: string): InviteAnswer["skipped"][number]["reason"] | undefined {
      // Membership is asked first, so an outsider gets this reason whatever else would apply.
      if (!sessions.roleIn(facts.organization_id, person)) return "not_a_member";
      if (person === ownerOf(backend, facts)) return "is_owner";
      // who only reads in a project may well write in one thing of it
      const has = grantOf(backend, facts, person) || isAtLeast(roleAt(backend, person, facts), permission);
      return has ? "already_has_access" : undefined;
    }
  });

  api.patch(route(RESOURCE_SHARING.UPDATE_COLLABORATOR, "type", "id", "userId"), async (c) => {
    const { permission } = await readBody(c, requests.update);
    const { userId, facts } = admitTo(backend, c, "manager");
    const person = pathId(c, "userId");
    // Only an existing grant can be changed, so this path can't bring in somebody new past the
    // checks of an invitation.
    if (!grantOf(backend, facts, person)) throw failure("NOT_FOUND");
    db.transaction(() => grant(backend, userId, facts, person, permission));
    const [profile] = profilesIn(db, facts.organization_id, [person]);
    const { nickname = "", avatar = "" } = profile ?? {};
    return answer<typeof RESOURCE_SHARING.UPDATE_COLLABORATOR>(c, {
      user_id: person,
      nickname,
      avatar,
      permission,
    });
  });

  api.delete(route(RESOURCE_SHARING.REMOVE_COLLABORATOR, "type", "id", "userId"), (c) => {
    // Ending a share has its own admission, not the one for managers that inviting and changing
    // need.
    const { userId, facts } = admitToEnd(backend, c);
    db.transaction(() => revoke(backend, userId, facts, pathId(c, "userId")));
    return answer<typeof RESOURCE_SHARING.REMOVE_COLLABORATOR>(c);
  });
}
