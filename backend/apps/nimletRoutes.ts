/*
 * Serves the calls by which people list, read, write, publish, withdraw and delete Nimlets, and
 * exports the function that inserts a new one. A handler takes the user from the session, settles
 * their right by role or through readNimlet, and has recordOf or detailOf shape what it sends
 * back. Reading joins database rows with what the catalogs offer, while changes touch rows alone.
 * Every change calls tellNimlets, which publishes its event only after the commit.
 */
import { z } from "zod";
import { type CreateNimletRequest, NIMLET, NIMLET_FILES } from "#protocol/api/nimlet.ts";
import { newId } from "#protocol/ids.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId, readBody, readQuery, route } from "../core/http.ts";
import { isoTime } from "../core/time.ts";
import { requireRole } from "../organizations/rights.ts";
import type { Catalogs } from "./catalogs.ts";
import { catalogNimlet, isFromCatalog, listCatalogNimlets } from "./catalogNimlets.ts";
import {
  detailOf,
  hashOf,
  nimletFields,
  readNimlet,
  readSites,
  recordOf,
  sitesOf,
  tellNimlets,
} from "./nimlets.ts";
import type { NimletRow } from "./schema.ts";

/**
 * Bounds the length only; whether the id names something is found out by the role check or the
 * lookup.
 */
const id = z.string().min(1).max(200);
/**
 * Query values arrive as strings, so offset and limit are coerced before their ranges are checked.
 * A file's content borrows the rule of panel_html, so leaving it out means an empty file.
 */
const requests = {
  list: z.object({
    organization_id: id,
    status: z.enum(["draft", "active", "disabled"]).optional(),
    offset: z.coerce.number().int().min(0).default(0),
    limit: z.coerce.number().int().min(1).max(500).default(200),
  }),
  create: z.object({ organization_id: id, ...nimletFields }),
  file: z.object({
    file_type: z.enum(NIMLET_FILES),
    content: nimletFields.panel_html,
    before: z.string().optional(),
  }),
};

/** What people's agents have written, and who may change it. */
export function nimletRoutes(backend: Backend, catalogs: Catalogs) {
  const { api, db, sessions, now } = backend;

  api.get(NIMLET.LIST, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { organization_id, status = null, offset, limit } = readQuery(c, requests.list);
    requireRole(backend, organization_id, userId);
    // Follows the same rule as readNimlet: active ones are for members, the rest for their maker.
    // Asking for "draft" therefore gives only the asker's own drafts, and a null status filters
    // nothing.
    const rows = db.all<NimletRow>`SELECT * FROM nimlets WHERE organization_id = ${organization_id}
      AND (status = 'active' OR maker_id = ${userId}) AND (${status} IS NULL OR status = ${status})
      ORDER BY created_at DESC, id DESC`;
    // Catalog entries count as active, so a filter for "draft" or "disabled" leaves them out
    // without asking the catalogs.
    const offered = status && status !== "active" ? [] : await listCatalogNimlets(catalogs, organization_id);
    const all = [...rows.map((row) => recordOf(backend, userId, row)), ...offered];
    // The page is cut after joining, as one offset runs across both sources. With 250 rows and 10
    // offered, offset 200 and limit 200 give the last 50 rows and then the 10.
    return answer<typeof NIMLET.LIST>(c, { nimlets: all.slice(offset, offset + limit) });
  });

  api.post(NIMLET.CREATE, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const request = await readBody(c, requests.create);
    requireRole(backend, request.organization_id, userId);
    const row = createNimlet(backend, userId, request);
    return answer<typeof NIMLET.CREATE>(c, detailOf(backend, userId, row));
  });

  api.get(route(NIMLET.DETAIL, "id"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const nimletId = pathId(c, "id");
    // The form of the id decides the source, so an id from a catalog is never looked up in the
    // table.
    const found = isFromCatalog(nimletId)
      ? await catalogNimlet(catalogs, nimletId)
      : detailOf(backend, userId, readNimlet(backend, userId, nimletId));
    return answer<typeof NIMLET.DETAIL>(c, found);
  });

  api.put(route(NIMLET.UPDATE_FILE, "id"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { file_type, content, before } = await readBody(c, requests.file);
    const row = ownNimlet(userId, pathId(c, "id"));
    // Sites are stored as a JSON list but edited as text with one site on a line, so they are
    // compared in that form.
    const standing = file_type === "sites" ? sitesOf(row).join("\n") : row[file_type];
    // Leaving out before overwrites whatever is there. An empty string is still compared, and
    // passes only if the file is empty.
    if (before !== undefined && before !== standing) throw failure("VERSION_CONFLICT");
    // readSites drops blank lines and duplicates and throws on a site it can't read, which happens
    // before anything is written.
    const next: NimletRow = {
      ...row,
      [file_type]: file_type === "sites" ? JSON.stringify(readSites(content.split("\n"))) : content,
    };
    // Both updates belong together. The maker's installs move to the new hash only if they stood
    // at the old one; other people's keep theirs, so installedOf reports those as changed.
    db.transaction(() => {
      db.run`UPDATE nimlets SET sites = ${next.sites}, panel_html = ${next.panel_html},
        content_script = ${next.content_script}, background_script = ${next.background_script},
        agent_instructions = ${next.agent_instructions}, updated_at = ${isoTime(now())} WHERE id = ${row.id}`;
      // whoever has written it has seen it
      db.run`UPDATE nimlet_instances SET accepted_hash = ${hashOf({ ...next, sites: sitesOf(next) })}
        WHERE nimlet_id = ${row.id} AND user_id = ${userId}
        AND accepted_hash = ${hashOf({ ...row, sites: sitesOf(row) })}`;
      tellNimlets(backend, row.organization_id);
    });
    return answer<typeof NIMLET.UPDATE_FILE>(
      c,
      detailOf(backend, userId, readNimlet(backend, userId, row.id)),
    );
  });

  // The literal types from "as const" are what typeof action and the status of the record rely on.
  for (const [action, status] of [
    [NIMLET.ACTIVATE, "active"],
    [NIMLET.DISABLE, "disabled"],
  ] as const)
    api.post(route(action, "id"), (c) => {
      const { userId } = sessions.signedIn(c.req);
      // Publishing is for the maker alone, withdrawing also for an admin. Since readNimlet shows
      // other people's Nimlets only while they are active, an admin gets NOT_FOUND for one already
      // disabled.
      const row =
        status === "active" ? ownNimlet(userId, pathId(c, "id")) : ruledNimlet(userId, pathId(c, "id"));
      db.run`UPDATE nimlets SET status = ${status}, updated_at = ${isoTime(now())} WHERE id = ${row.id}`;
      tellNimlets(backend, row.organization_id);
      return answer<typeof action>(c, recordOf(backend, userId, { ...row, status }));
    });

  api.delete(route(NIMLET.DELETE, "id"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    const row = ruledNimlet(userId, pathId(c, "id"));
    // Installs need no statement of their own: nimlet_instances declares ON DELETE CASCADE for its
    // nimlet_id.
    db.run`DELETE FROM nimlets WHERE id = ${row.id}`;
    tellNimlets(backend, row.organization_id);
    return answer<typeof NIMLET.DELETE>(c);
  });

  function ownNimlet(userId: string, nimletId: string): NimletRow {
    const row = readNimlet(backend, userId, nimletId);
    // Somebody else's draft has already ended in NOT_FOUND above, so this refusal concerns active
    // Nimlets only. A maker_id of null matches nobody.
    if (row.maker_id !== userId) throw failure("PERMISSION_DENIED");
    return row;
  }

  /** An organisation can get rid of what somebody has published in it. */
  function ruledNimlet(userId: string, nimletId: string): NimletRow {
    const row = readNimlet(backend, userId, nimletId);
    // A Nimlet whose maker's account is gone has a null maker_id and so falls to the admins.
    if (row.maker_id !== userId) requireRole(backend, row.organization_id, userId, "admin");
    return row;
  }
}

/** Creates a Nimlet: a draft, until its maker publishes it. */
export function createNimlet(
  backend: Backend,
  userId: string,
  {
    organization_id,
    sites = [],
    ...request
  }: Required<Omit<CreateNimletRequest, "icon_url">> & Pick<CreateNimletRequest, "icon_url">,
): NimletRow {
  // Checks neither rights nor fields, so callers do both first. The user has to be a member of the
  // organization, or the readNimlet at the end throws after the row has been inserted.
  const { db, now } = backend;
  const nimletId = newId(now());
  const time = isoTime(now());
  db.run`INSERT INTO nimlets (id, organization_id, maker_id, name, description, icon_url, status, sites, panel_html,
      content_script, background_script, agent_instructions, created_at, updated_at)
    VALUES (${nimletId}, ${organization_id}, ${userId}, ${request.name}, ${request.description},
      ${request.icon_url ?? null}, 'draft', ${JSON.stringify(sites)}, ${request.panel_html}, ${request.content_script},
      ${request.background_script}, ${request.agent_instructions}, ${time}, ${time})`;
  tellNimlets(backend, organization_id);
  return readNimlet(backend, userId, nimletId);
}
