import { z } from "zod";
import {
  ORGANIZATION,
  ORGANIZATION_EVENT,
  type OrganizationCreatePolicy,
  type UpdateOrganizationRequest,
} from "#protocol/api/organization.ts";
import type { Language } from "#protocol/language.ts";
import type { Backend, BackendPart } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, localized, readBody, route } from "../core/http.ts";
import { isoTime } from "../core/time.ts";
import { createOrganization } from "./create.ts";
import { organizationFailure } from "./failures.ts";
import { invitations } from "./invitations.ts";
import { members } from "./members.ts";
import {
  announceMembers,
  announceMembership,
  endInvitationsBy,
  removeMember,
  requireTeam,
} from "./membership.ts";
import { createMemberships } from "./memberships.ts";
import { profilesIn, publishProfile } from "./profiles.ts";
import { organizationsOfUser, readOrganization } from "./records.ts";
import { admit } from "./rights.ts";
import { ORGANIZATION_MIGRATIONS } from "./schema.ts";

/** The name of the workspace that comes with a personal account, as the window calls the one that it makes. */
const HOME_WORKSPACE: Record<Language, string> = {
  "zh-CN": "默认工作空间",
  "zh-TW": "預設工作空間",
  en: "Default Workspace",
  ja: "デフォルトのワークスペース",
  ko: "기본 워크스페이스",
  de: "Standard-Arbeitsbereich",
  fr: "Espace de travail par défaut",
  es: "Espacio de trabajo predeterminado",
};

const MAX_OWNED = 10;
const MAX_SETTINGS_LENGTH = 64 * 1024;
/** SQLite reads no JSON beyond a certain depth, and fails for everybody whose list it appears in. */
const MAX_SETTINGS_DEPTH = 100;

const name = z.string().trim().min(1).max(100);
const description = z.string().trim().max(500);
const settings = z
  .record(z.string(), z.unknown())
  .refine((value) => isWithinDepth(value, MAX_SETTINGS_DEPTH), { abort: true })
  .refine((value) => JSON.stringify(value).length <= MAX_SETTINGS_LENGTH);

const requests = {
  create: z.object({
    name,
    description: description.optional(),
    settings: settings.optional(),
    default_agent_device_fingerprint: z.string().max(200).optional(),
    default_agent_working_dir: z.string().max(4096).optional(),
    default_agent_working_dir_type: z.literal("mixed").optional(),
  }),
  update: z.object({
    name: name.optional(),
    description: description.optional(),
    icon: z.string().trim().max(2048).optional(),
    settings: settings.optional(),
  }),
  transfer: z.object({ user_id: z.string() }),
  profiles: z.object({ user_ids: z.array(z.string()).max(500) }),
};

export const organizations: BackendPart = (backend) => {
  const { api, db, hooks, sessions } = backend;
  db.migrate("organizations", ORGANIZATION_MIGRATIONS);
  sessions.readMembershipsBy(createMemberships(db));
  hooks.on("profileChanged", ({ userId }) => publishProfile(backend, userId));
  hooks.on("accountCreated", ({ userId, organizationName }) => {
    // nobody else is there to decide how freely agents may work
    const settings = { allow_member_yolo: true };
    createOrganization(backend, { ownerId: userId, name: organizationName, type: "personal", settings });
  });
  members(backend);
  invitations(backend);

  api.get(ORGANIZATION.LIST, (c) => {
    const { userId } = sessions.signedIn(c.req);
    const organizations = organizationsOfUser(db, userId);
    return answer<typeof ORGANIZATION.LIST>(c, { organizations, total: organizations.length });
  });

  api.get(ORGANIZATION.CREATE_POLICY, (c) => {
    const { userId } = sessions.signedIn(c.req);
    const allowed = ownedBy(backend, userId) < MAX_OWNED;
    return answer<typeof ORGANIZATION.CREATE_POLICY>(c, {
      allowed,
      max_allowed: MAX_OWNED,
    } satisfies OrganizationCreatePolicy);
  });

  api.get(ORGANIZATION.DEFAULT, (c) => {
    const { userId } = sessions.signedIn(c.req);
    return answer<typeof ORGANIZATION.DEFAULT>(c, organizationsOfUser(db, userId)[0]!);
  });

  api.get(ORGANIZATION.HEALTH, (c) => {
    sessions.signedIn(c.req);
    return answer<typeof ORGANIZATION.HEALTH>(c, { status: "ok" });
  });

  api.post(ORGANIZATION.CREATE, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const request = await readBody(c, requests.create);
    const id = db.transaction(() => {
      requireRoom(backend, userId, request.name);
      const id = createOrganization(backend, { ...request, ownerId: userId, type: "team" });
      const workspace = {
        name: localized(c, HOME_WORKSPACE),
        fingerprint: request.default_agent_device_fingerprint,
        workingDir: request.default_agent_working_dir,
      };
      hooks.run("organizationFounded", { organizationId: id, ownerId: userId, workspace });
      return id;
    });
    announceMembership(backend, userId, { added: [id], reason: "created" });
    return answer(c, readOrganization(db, id));
  });

  api.get(route(ORGANIZATION.DETAIL, "id"), (c) => {
    const { id } = admit(backend, c);
    return answer<typeof ORGANIZATION.DETAIL>(c, readOrganization(db, id));
  });

  api.patch(route(ORGANIZATION.UPDATE, "id"), async (c) => {
    const changes = await readBody(c, requests.update);
    const { id } = admit(backend, c, "admin");
    update(backend, id, changes);
    return answer<typeof ORGANIZATION.UPDATE>(c, readOrganization(db, id));
  });

  api.delete(route(ORGANIZATION.DELETE, "id"), (c) => {
    const { id } = admit(backend, c, "owner");
    requireTeam(db, id);
    const people = sessions.membersOf(id);
    db.transaction(() => {
      hooks.run("organizationEnds", { organizationId: id });
      db.run`DELETE FROM organizations WHERE id = ${id}`;
    });
    for (const userId of people) announceMembership(backend, userId, { removed: [id], reason: "deleted" });
    return answer<typeof ORGANIZATION.DELETE>(c);
  });

  api.post(route(ORGANIZATION.LEAVE, "id"), (c) => {
    const { id, userId, role } = admit(backend, c);
    if (role === "owner") throw organizationFailure("OWNER_MUST_TRANSFER");
    removeMember(backend, id, userId, "left");
    return answer<typeof ORGANIZATION.LEAVE>(c);
  });

  api.post(route(ORGANIZATION.TRANSFER, "id"), async (c) => {
    const { user_id: heir } = await readBody(c, requests.transfer);
    const { id, userId } = admit(backend, c, "owner");
    requireTeam(db, id);
    if (heir !== userId) transfer(backend, id, userId, heir);
    announceMembers(backend, id);
    return answer<typeof ORGANIZATION.TRANSFER>(c, readOrganization(db, id));
  });

  api.post(route(ORGANIZATION.PROFILES, "id"), async (c) => {
    const { user_ids } = await readBody(c, requests.profiles);
    const { id } = admit(backend, c);
    return answer<typeof ORGANIZATION.PROFILES>(c, { profiles: profilesIn(db, id, user_ids) });
  });
};

function isWithinDepth(value: unknown, levels: number): boolean {
  if (typeof value !== "object" || value === null) return true;
  return levels > 0 && Object.values(value).every((member) => isWithinDepth(member, levels - 1));
}

function ownedBy({ db }: Backend, userId: string): number {
  const { count } = db.get<{ count: number }>`SELECT count(*) AS count FROM organizations
    WHERE owner_id = ${userId} AND type = 'team'`!;
  return count;
}

/** Whether the user can own one more organisation, of this name. */
function requireRoom(backend: Backend, userId: string, name: string) {
  if (ownedBy(backend, userId) >= MAX_OWNED)
    throw organizationFailure("ORGANIZATION_LIMIT_EXCEEDED", { values: { max: MAX_OWNED } });
  requireFreeName(backend, userId, name);
}

function requireFreeName({ db }: Backend, ownerId: string, name: string, exceptId = "") {
  const other = db.get`SELECT 1 FROM organizations
    WHERE owner_id = ${ownerId} AND name = ${name} AND id <> ${exceptId}`;
  if (other) throw organizationFailure("ORGANIZATION_NAME_CONFLICT");
}

function update(backend: Backend, organizationId: string, changes: UpdateOrganizationRequest) {
  const { db, events, hooks, now } = backend;
  const organization = readOrganization(db, organizationId);
  const { name, description = "", icon = "" } = { ...organization, ...changes };
  const settings = withoutNulls({ ...organization.settings, ...changes.settings });
  if (JSON.stringify(settings).length > MAX_SETTINGS_LENGTH) throw failure("VALIDATION_ERROR");
  const updated_at = isoTime(now());
  requireFreeName(backend, organization.owner_id, name, organizationId);
  db.run`UPDATE organizations SET name = ${name}, description = ${description}, icon = ${icon},
    settings = ${JSON.stringify(settings)}, updated_at = ${updated_at} WHERE id = ${organizationId}`;
  if (organization.settings?.allow_member_yolo === true && settings.allow_member_yolo !== true)
    hooks.run("agentsBound", { organizationId });
  events.publish({
    type: ORGANIZATION_EVENT.UPDATED,
    payload: { organization_id: organizationId, name, description, icon, settings, updated_at },
    audience: { organizationId },
    organizationId,
  });
}

const withoutNulls = (record: Record<string, unknown>) =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== null));

function transfer(backend: Backend, organizationId: string, from: string, to: string) {
  const { db, hooks, sessions } = backend;
  db.transaction(() => {
    if (!sessions.roleIn(organizationId, to)) throw organizationFailure("MEMBER_NOT_FOUND");
    requireRoom(backend, to, readOrganization(db, organizationId).name);
    db.run`UPDATE organizations SET owner_id = ${to} WHERE id = ${organizationId}`;
    db.run`UPDATE members SET role = iif(user_id = ${to}, 'owner', 'editor')
      WHERE organization_id = ${organizationId} AND user_id IN (${from}, ${to})`;
    endInvitationsBy(db, organizationId, from);
    for (const userId of [from, to]) hooks.run("memberRoleChanged", { organizationId, userId });
  });
}
