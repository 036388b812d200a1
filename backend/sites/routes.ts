/*
 * Handles sites for their signed-in owners, from creating to deleting, and sets up the public
 * pages that visitors see. A site's row names its current publication; stored files are claimed
 * under that id and site_files maps paths to them, so all three have to change together. Requests
 * about one existing site pass through admit before anything is changed. Publishing, unpublishing
 * and deleting share one function that clears the old publication, and the hooks use it too when a
 * workspace or a member goes.
 */
import type { Context } from "hono";
import { z } from "zod";
import { MAX_SITE_FILES, SITE, SITE_PAGES, type SiteRecord } from "#protocol/api/site.ts";
import { newId } from "#protocol/ids.ts";
import { newAddress } from "../access/links.ts";
import { requirePlace } from "../access/roles.ts";
import { createPasswords } from "../accounts/passwords.ts";
import type { BackendPart } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId, readBody, readQuery, route } from "../core/http.ts";
import { DAY, isoTime } from "../core/time.ts";
import { sitePages } from "./pages.ts";
import { FILE_CONTEXT, SITE_MIGRATIONS, type SiteRow } from "./schema.ts";

/**
 * Trimmed before its length is checked, so a name of spaces alone is refused.
 */
const name = z.string().trim().min(1).max(200);
/** A path within the site: nothing leads out of it, and nothing in it is hidden. */
const path = z
  .string()
  .max(1000)
  .refine((text) =>
    text.split("/").every((step) => step !== "" && !step.startsWith(".") && !step.includes("\\")),
  );

const requests = {
  list: z.object({ space_id: z.string() }),
  create: z.object({ organization_id: z.string(), space_id: z.string(), name, folder: path }),
  update: z.object({
    name: name.optional(),
    password: z.string().max(200).optional(),
    is_archived: z.boolean().optional(),
  }),
  publish: z.object({
    files: z
      .array(z.object({ path, file_id: z.string() }))
      .min(1)
      .max(MAX_SITE_FILES),
  }),
};

/** Sites belong to a workspace, in whose folder their files lie; whoever works there publishes copies of them. */
export const sites =
  ({ passwordCost }: { passwordCost?: number | undefined }): BackendPart =>
  (backend) => {
    const { api, db, hooks, now, sessions, storage, url } = backend;
    const passwords = createPasswords(passwordCost);
    db.migrate("sites", SITE_MIGRATIONS);
    // of a publication that broke off
    storage.discardUnclaimed(FILE_CONTEXT, isoTime(now() - DAY));
    const find = (id: string) => db.get<SiteRow>`SELECT * FROM sites WHERE id = ${id}`;
    // An id that a later publication has replaced matches no row, so even the owner gets false for
    // it.
    storage.judge(FILE_CONTEXT, (userId, publication) =>
      Boolean(db.get`SELECT 1 FROM sites WHERE publication = ${publication} AND owner_id = ${userId}`),
    );
    // Gets the same passwords object, since the pages check what visitors type against hashes made
    // here.
    sitePages(backend, passwords);

    api.get(SITE.LIST, (c) => {
      const { userId } = sessions.signedIn(c.req);
      const { space_id } = readQuery(c, requests.list);
      const rows = db.all<SiteRow>`SELECT * FROM sites WHERE space_id = ${space_id} AND owner_id = ${userId}
        ORDER BY created_at DESC`;
      return answer<typeof SITE.LIST>(c, { sites: rows.map(describe) });
    });

    api.post(SITE.CREATE, async (c) => {
      const { userId } = sessions.signedIn(c.req);
      const request = await readBody(c, requests.create);
      requirePlace(backend, userId, request);
      const id = newId(now());
      // The link is made once, here; no update below touches it, so a site keeps its address when
      // it is renamed or published again.
      db.run`INSERT INTO sites (id, organization_id, space_id, owner_id, name, folder, link, created_at)
        VALUES (${id}, ${request.organization_id}, ${request.space_id}, ${userId}, ${request.name},
          ${request.folder}, ${newAddress()}, ${isoTime(now())})`;
      return answer<typeof SITE.CREATE>(c, describe(find(id)!), 201);
    });

    api.get(route(SITE.DETAIL, "id"), (c) => answer<typeof SITE.DETAIL>(c, describe(admit(c))));

    api.patch(route(SITE.UPDATE, "id"), async (c) => {
      const { name: next, password, is_archived } = await readBody(c, requests.update);
      // Left out, the password stays as it is; an empty one gives null and so removes it. Hashing
      // comes before admit, so nothing is awaited between reading the row and writing it back.
      const hash = password ? await passwords.hash(password) : null;
      const site = admit(c);
      // an archived one can only be brought back
      if (site.is_archived && is_archived !== false) throw failure("PERMISSION_DENIED");
      // A changed hash also ends access by earlier tickets, because the site pages compare them
      // with a signature over the id and this hash.
      db.run`UPDATE sites SET name = ${next ?? site.name},
        password_hash = ${password === undefined ? site.password_hash : hash},
        is_archived = ${Number(is_archived ?? site.is_archived)} WHERE id = ${site.id}`;
      return answer<typeof SITE.UPDATE>(c, describe(find(site.id)!));
    });

    api.post(route(SITE.PUBLISH, "id"), async (c) => {
      const { files } = await readBody(c, requests.publish);
      const site = admit(c);
      if (site.is_archived) throw failure("PERMISSION_DENIED");
      const publication = newId(now());
      db.transaction(() => {
        // Has to come before the inserts, because it deletes all of the site's rows in site_files,
        // and before the last update, because it clears publication.
        unpublish(site);
        for (const file of files) {
          // Claimed under the new id, by which the pages fetch the content and unpublish later
          // drops it.
          storage.claim(file.file_id, site.owner_id, FILE_CONTEXT, publication);
          db.run`INSERT OR REPLACE INTO site_files (site_id, path, file_id)
            VALUES (${site.id}, ${file.path}, ${file.file_id})`;
        }
        db.run`UPDATE sites SET publication = ${publication}, published_at = ${isoTime(now())}
          WHERE id = ${site.id}`;
      });
      return answer<typeof SITE.PUBLISH>(c, describe(find(site.id)!));
    });

    api.post(route(SITE.UNPUBLISH, "id"), (c) => {
      const site = admit(c);
      db.transaction(() => unpublish(site));
      return answer<typeof SITE.UNPUBLISH>(c, describe(find(site.id)!));
    });

    api.delete(route(SITE.DELETE, "id"), (c) => {
      remove(admit(c));
      return answer<typeof SITE.DELETE>(c);
    });

    // Here the sites themselves go, whoever owns them; a member who leaves only has theirs
    // unpublished, and the rows stay.
    hooks.on("spaceGone", ({ spaceId }) => {
      db.all<SiteRow>`SELECT * FROM sites WHERE space_id = ${spaceId}`.forEach(remove);
    });
    hooks.on("memberGone", ({ organizationId, userId }) => {
      db.all<SiteRow>`SELECT * FROM sites
        WHERE organization_id = ${organizationId} AND owner_id = ${userId}`.forEach(unpublish);
    });

    /** The site, for whoever works where it lies; to all others there is none. */
    function admit(c: Context): SiteRow {
      const { userId } = sessions.signedIn(c.req);
      const site = find(pathId(c, "id"));
      // A missing site gives undefined here, which equals no user's id, so missing and foreign
      // sites get the same answer.
      if (site?.owner_id !== userId) throw failure("NOT_FOUND");
      requirePlace(backend, userId, site);
      return site;
    }

    // Expects the current row: with an outdated publication, the files now in use would not be
    // dropped.
    function unpublish({ id, publication }: SiteRow) {
      if (publication) storage.drop(FILE_CONTEXT, publication);
      db.run`DELETE FROM site_files WHERE site_id = ${id}`;
      db.run`UPDATE sites SET publication = NULL, published_at = NULL WHERE id = ${id}`;
    }

    function remove(site: SiteRow) {
      db.transaction(() => {
        unpublish(site);
        db.run`DELETE FROM sites WHERE id = ${site.id}`;
      });
    }

    // The hash stays here; the record tells only whether there is one. url is null while nothing
    // is published, and its closing slash makes relative addresses in the pages begin below the
    // link.
    function describe(site: SiteRow): SiteRecord {
      const { id, organization_id, space_id, name: own, folder, published_at, created_at } = site;
      return {
        id,
        organization_id,
        space_id,
        name: own,
        folder,
        password_protected: site.password_hash !== null,
        is_archived: site.is_archived === 1,
        url: site.publication && `${url()}${SITE_PAGES}${site.link}/`,
        published_at,
        created_at,
      };
    }
  };
