import { randomBytes } from "node:crypto";
import { z } from "zod";
import { RESOURCE_SHARING, SHARED_PAGES } from "#protocol/api/resource.ts";
import type { createPasswords } from "../accounts/passwords.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, readBody, route } from "../core/http.ts";
import type { ResourceFacts } from "../core/resourceDesk.ts";
import { every, HOUR, isoTime, SECOND } from "../core/time.ts";
import { findProject } from "../projects/rights.ts";
import { tellAccess } from "./grants.ts";
import { admitTo, admitToEnd } from "./request.ts";
import { isForMembers, peopleOn, reviewTopicsOf } from "./roles.ts";
import { type LinkRow, toShareLink } from "./schema.ts";
import { sharedPages } from "./sharedPages.ts";

const MAX_HOURS = 24 * 365 * 10;

const settings = z.object({
  share_type: z.enum(["public", "data", "organization"]),
  permission: z.enum(["view", "edit"]).default("view"),
  expire_hours: z.number().positive().max(MAX_HOURS).nullable().default(null),
  allow_download: z.boolean().default(true),
  allow_copy: z.boolean().default(true),
  password: z.string().max(200).optional(),
  acknowledge_public_exposure: z.boolean().default(false),
});

/** The one link of a document or table: for everybody who has it, or for all members of the organisation. Answers what ends its clock. */
export function links(backend: Backend, passwords: ReturnType<typeof createPasswords>) {
  const { api, db, hooks, resources, sessions, now } = backend;
  sharedPages(backend, passwords);
  // they were dead while it lay in the trash, and nobody expects them to open anything again
  hooks.on("spaceGone", ({ spaceId }) => {
    if (findProject(backend, spaceId))
      db.run`DELETE FROM links WHERE (resource_type, resource_id) IN (
        SELECT item_type, resource_id FROM context_items WHERE space_id = ${spaceId})`;
  });

  api.get(route(RESOURCE_SHARING.LINK, "type", "id"), (c) => {
    const { facts } = admitToEnd(backend, c);
    const link = find(facts);
    const isOver = link?.expires_at && link.expires_at <= isoTime(now());
    return answer<typeof RESOURCE_SHARING.LINK>(c, {
      share: link ? toShareLink(link) : null,
      enabled: Boolean(link && !isOver),
    });
  });

  api.post(route(RESOURCE_SHARING.SET_LINK, "type", "id"), async (c) => {
    const { password, expire_hours, acknowledge_public_exposure, ...request } = await readBody(c, settings);
    const { userId, facts } = admitTo(backend, c, "manager");
    const { share_type, permission } = request;
    const isPublic = share_type !== "organization";
    // a table shows more than its owner sees at a glance: nobody opens it to the world by one press
    if (share_type === "data" && find(facts)?.share_type !== "data" && !acknowledge_public_exposure)
      throw failure("VALIDATION_ERROR");
    if (
      !hasLink(facts) ||
      (isPublic && (!hasPage(facts) || permission === "edit")) ||
      (!isPublic && password)
    )
      throw failure("VALIDATION_ERROR");
    const hash = password ? await passwords.hash(password) : null;
    // the resource may have changed hands while the password was worked on
    admitTo(backend, c, "manager");

    const kept = find(facts);
    const wasOpen = isForMembers(backend, facts);
    const password_hash = password === undefined ? (kept?.password_hash ?? null) : hash;
    const expires_at = expire_hours === null ? null : isoTime(now() + expire_hours * HOUR);
    db.run`INSERT OR REPLACE INTO links (id, resource_type, resource_id, organization_id, share_type, permission,
        allow_download, allow_copy, password_hash, expires_at, created_by, created_at)
      VALUES (${kept?.id ?? newAddress()}, ${facts.type}, ${facts.id}, ${facts.organization_id}, ${share_type},
        ${permission}, ${Number(request.allow_download)}, ${Number(request.allow_copy)}, ${password_hash},
        ${expires_at}, ${userId}, ${kept?.created_at ?? isoTime(now())})`;
    tellMembers(facts, wasOpen);
    return answer<typeof RESOURCE_SHARING.SET_LINK>(c, { share: toShareLink(find(facts)!) });
  });

  api.delete(route(RESOURCE_SHARING.REMOVE_LINK, "type", "id"), (c) => {
    const { facts } = admitToEnd(backend, c);
    const wasOpen = isForMembers(backend, facts);
    db.run`DELETE FROM links WHERE resource_type = ${facts.type} AND resource_id = ${facts.id}`;
    tellMembers(facts, wasOpen);
    return answer<typeof RESOURCE_SHARING.REMOVE_LINK>(c);
  });

  api.post(route(RESOURCE_SHARING.REFRESH_LINK, "type", "id"), (c) => {
    const { facts } = admitTo(backend, c, "manager");
    db.run`UPDATE links SET id = ${newAddress()}
      WHERE resource_type = ${facts.type} AND resource_id = ${facts.id}`;
    const link = find(facts);
    if (!link) throw failure("NOT_FOUND");
    tellAccess(backend, facts, peopleOn(backend, facts), "resource_access_changed");
    return answer<typeof RESOURCE_SHARING.REFRESH_LINK>(c, { share: toShareLink(link) });
  });

  const find = ({ type, id }: ResourceFacts) =>
    db.get<LinkRow>`SELECT * FROM links WHERE resource_type = ${type} AND resource_id = ${id}`;

  /**
   * Whoever has it by name may have the link before their eyes. Where the organisation's members may do more now, or less,
   * their lists and open windows hear of it, too.
   */
  function tellMembers(facts: ResourceFacts, wasOpen: boolean) {
    reviewTopicsOf(backend, facts.type, facts.id);
    const isOpen = isForMembers(backend, facts);
    const named = new Set(peopleOn(backend, facts));
    tellAccess(backend, facts, [...named], "resource_access_changed");
    if (!wasOpen && !isOpen) return;
    const others = sessions.membersOf(facts.organization_id).filter((id) => !named.has(id));
    const change = !isOpen ? "revoked" : wasOpen ? "changed" : "granted";
    tellAccess(backend, facts, others, `resource_access_${change}`);
  }

  let looked = isoTime(now());
  /** What ends by itself ends in open windows as well. */
  function tellEnded() {
    const since = looked;
    looked = isoTime(now());
    const ended = db.all<LinkRow>`SELECT * FROM links WHERE expires_at > ${since} AND expires_at <= ${looked}`;
    for (const { resource_type, resource_id, share_type } of ended) {
      const facts = resources.facts(resource_type, resource_id);
      if (facts) tellMembers(facts, share_type === "organization");
    }
  }

  const hasLink = ({ type }: ResourceFacts) => Object.values(SHARED_PAGES).includes(type);
  /** Members open it in their own window, all others need one. */
  const hasPage = ({ type }: ResourceFacts) => resources.kindOf(type)?.page !== undefined;

  return every(5 * SECOND, tellEnded);
}

/** A new address, long enough that nobody finds it. */
export const newAddress = () => randomBytes(16).toString("base64url");
