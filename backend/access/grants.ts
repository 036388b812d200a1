import type {
  ResourceEventPayload,
  ResourceRole,
  ResourceSharedMetadata,
  ResourceType,
  SharedRole,
} from "#protocol/api/resource.ts";
import { RESOURCE_TOPIC } from "#protocol/gateway.ts";
import type { Backend } from "../core/backend.ts";
import type { ResourceFacts } from "../core/resourceDesk.ts";
import { isoTime, MINUTE } from "../core/time.ts";
import { notify, withdraw } from "../notifications/notify.ts";
import { profilesIn } from "../organizations/profiles.ts";
import { keeperOf, reviewTopicsOf, standingOn } from "./roles.ts";
import type { GrantRow } from "./schema.ts";

export const grantOf = ({ db }: Pick<Backend, "db">, { type, id }: ResourceFacts, userId: string) =>
  db.get<GrantRow>`SELECT * FROM resource_grants
    WHERE resource_type = ${type} AND resource_id = ${id} AND user_id = ${userId}`;

/** The key of the notice that says what somebody may do with a resource. */
const sharedKey = ({ type, id }: ResourceFacts) => `shared:${type}:${id}`;

/** The key of the notice that somebody asks for access. */
export const requestKey = ({ type, id }: ResourceFacts, userId: string) => `access:${type}:${id}:${userId}`;

/** Shares it with somebody, or changes what they may do; they hear of it. */
export function grant(backend: Backend, by: string, facts: ResourceFacts, userId: string, role: SharedRole) {
  const { db, now } = backend;
  const before = grantOf(backend, facts, userId)?.role;
  if (before === role) return;
  const stood = standingOn(backend, userId, facts);
  db.run`INSERT INTO resource_grants
      (resource_type, resource_id, user_id, organization_id, role, granted_by, created_at)
    VALUES (${facts.type}, ${facts.id}, ${userId}, ${facts.organization_id}, ${role}, ${by}, ${isoTime(now())})
    ON CONFLICT DO UPDATE SET role = excluded.role, granted_by = excluded.granted_by`;
  // whoever has got what they asked for waits for nothing, and a late yes would take away what is more
  const isAnswered = db.run`DELETE FROM access_requests WHERE resource_type = ${facts.type}
    AND resource_id = ${facts.id} AND user_id = ${userId} AND role IN ('viewer', ${role})`;
  if (isAnswered) withdraw(backend, keeperOf(backend, facts), requestKey(facts, userId));
  tellAccess(backend, facts, userId, before ? "resource_access_changed" : "resource_access_granted");
  if (before) tellChange(backend, by, facts, userId, stood);
  else {
    backend.hooks.run("resourceShared", { type: facts.type, id: facts.id, userId });
    tellPerson(backend, by, facts, userId, { action: "shared", permission_to: role });
  }
}

/** How long before a card is sent, or after a task was handed over, its person may have let people in with it. */
export const GIVEN_WITHIN = MINUTE;

/**
 * What went to people was taken back: whom its sender let in with it, in the last moments before `at`, is out again, and
 * all that told of it is gone.
 */
export function takeBackGiven(
  backend: Backend,
  facts: ResourceFacts,
  { by, at, to }: { by: string; at: string; to: readonly string[] },
) {
  const since = isoTime(Date.parse(at) - GIVEN_WITHIN);
  const people = backend.db.all<{ user_id: string }>`SELECT user_id FROM resource_grants
    WHERE resource_type = ${facts.type} AND resource_id = ${facts.id} AND granted_by = ${by}
      AND created_at BETWEEN ${since} AND ${at} AND user_id IN (SELECT value FROM json_each(${JSON.stringify(to)}))`;
  for (const { user_id } of people) {
    revoke(backend, by, facts, user_id);
    withdraw(backend, user_id, sharedKey(facts));
  }
}

export function revoke(backend: Backend, by: string, facts: ResourceFacts, userId: string) {
  const before = grantOf(backend, facts, userId)?.role;
  if (!before) return;
  const stood = standingOn(backend, userId, facts);
  backend.db.run`DELETE FROM resource_grants
    WHERE resource_type = ${facts.type} AND resource_id = ${facts.id} AND user_id = ${userId}`;
  // a project, or a link for all members, may still let them in
  if (standingOn(backend, userId, facts)) {
    tellAccess(backend, facts, userId, "resource_access_changed");
    tellChange(backend, by, facts, userId, stood);
    return;
  }
  tellAccess(backend, facts, userId, "resource_access_revoked");
  tellPerson(backend, by, facts, userId, { action: "removed", permission_from: before });
}

/** Tells a person of a changed right; nothing when they can do as much as before, by whatever way. */
function tellChange(
  backend: Backend,
  by: string,
  facts: ResourceFacts,
  userId: string,
  stood: ResourceRole | null,
) {
  const stands = standingOn(backend, userId, facts);
  if (stands === stood) return;
  const [permission_from, permission_to] = [stood, stands] as SharedRole[];
  tellPerson(backend, by, facts, userId, { action: "permission_changed", permission_from, permission_to });
}

/** Tells a person's open windows of their access, and whatever still lets them hear of the resource. */
export function tellAccess(
  backend: Backend,
  facts: ResourceFacts,
  people: string | readonly string[],
  type: Extract<ResourceEventPayload["type"], `resource_access_${string}`>,
) {
  const { db, events } = backend;
  const payload: ResourceEventPayload = {
    type,
    resource_type: facts.type,
    resource_id: facts.id,
    organization_id: facts.organization_id,
    space_id: "",
    // whoever lost it learns nothing new
    ...(type !== "resource_access_revoked" && { title: facts.title, preview: facts.preview }),
  };
  db.afterCommit(() => {
    reviewTopicsOf(backend, facts.type, facts.id);
    for (const userId of [people].flat())
      events.publish({
        type,
        payload: { ...payload },
        audience: { topic: RESOURCE_TOPIC.user(userId) },
        organizationId: facts.organization_id,
      });
  });
}

const KINDS: Record<ResourceType, { zh: string; en: string }> = {
  kivdoc: { zh: "文档", en: "document" },
  kivdata: { zh: "表格", en: "table" },
  kivslide: { zh: "演示文稿", en: "presentation" },
  file: { zh: "文件", en: "file" },
};

export const nameIn = ({ db }: Pick<Backend, "db">, organizationId: string, userId: string) =>
  profilesIn(db, organizationId, [userId])[0]?.nickname ?? "";

/** How a notification names the resource: its title, else its kind. */
export const named = ({ title, type }: ResourceFacts) =>
  title
    ? { zh: `「${title}」`, en: `“${title}”` }
    : { zh: `一份${KINDS[type].zh}`, en: `a ${KINDS[type].en}` };

const losses = new WeakMap<Backend["db"], { userId: string; facts: ResourceFacts }[]>();

/**
 * Tells somebody that a resource was moved to where they can't follow. What goes along with it, by the same request, is
 * told together with it.
 */
export function tellLoss(backend: Backend, facts: ResourceFacts, userId: string) {
  const { db } = backend;
  db.afterCommit(() => {
    const waiting = losses.get(db);
    if (waiting) return void waiting.push({ userId, facts });
    const lost = [{ userId, facts }];
    losses.set(db, lost);
    queueMicrotask(() => {
      losses.delete(db);
      for (const [person, theirs] of Map.groupBy(lost, (each) => each.userId))
        if (theirs.length === 1) tellPerson(backend, "", theirs[0]!.facts, person, { action: "removed" });
        else tellLosses(backend, theirs[0]!.facts.organization_id, person, theirs.length);
    });
  });
}

const tellLosses = (backend: Backend, organizationId: string, userId: string, count: number) =>
  notify(backend, userId, {
    type: "resource_shared",
    title: { zh: `你已无法访问 ${count} 项内容`, en: `You no longer have access to ${count} items` },
    metadata: { action: "removed_summary", count } satisfies ResourceSharedMetadata,
    organizationId,
  });

function tellPerson(
  backend: Backend,
  by: string,
  facts: ResourceFacts,
  userId: string,
  change: ResourceSharedMetadata,
) {
  const name = nameIn(backend, facts.organization_id, by);
  const it = named(facts);
  const mayEdit = change.permission_to === "editor";
  const words = {
    shared: {
      title: { zh: `${name} 与你分享了${it.zh}`, en: `${name} shared ${it.en} with you` },
      body: mayEdit
        ? { zh: "你可以编辑", en: "You can edit it." }
        : { zh: "你可以查看", en: "You can view it." },
    },
    permission_changed: {
      title: { zh: `${name} 更改了你对${it.zh}的权限`, en: `${name} changed what you can do with ${it.en}` },
      body: mayEdit
        ? { zh: "你现在可以编辑", en: "You can edit it now." }
        : { zh: "你现在只能查看", en: "You can only view it now." },
    },
    removed: {
      title: { zh: `你已无法访问${it.zh}`, en: `You no longer have access to ${it.en}` },
      body: "",
    },
  };
  const metadata: ResourceSharedMetadata = {
    ...change,
    resource_type: facts.type,
    resource_id: facts.id,
    resource_title: facts.title,
    by_name: name,
  };
  notify(backend, userId, {
    ...words[change.action as keyof typeof words],
    type: "resource_shared",
    metadata,
    organizationId: facts.organization_id,
    // only how it is now counts
    key: sharedKey(facts),
  });
}
