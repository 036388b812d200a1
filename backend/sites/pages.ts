import type { Context } from "hono";
import { lengthHeaders, rangeOf } from "#machine/servedFile.ts";
import { SITE_INDEX, SITE_PAGES } from "#protocol/api/site.ts";
import { siteTypeOf } from "#protocol/mediaTypes.ts";
import { createLinkLock } from "../access/linkLock.ts";
import { askForPassword, drawRefusal } from "../access/sharedPages.ts";
import type { createPasswords } from "../accounts/passwords.ts";
import type { Backend } from "../core/backend.ts";
import { ApiFailure } from "../core/failure.ts";
import { limitBody, pathId } from "../core/http.ts";
import { DAY } from "../core/time.ts";
import { FILE_CONTEXT, type SiteRow } from "./schema.ts";

const PURPOSE = "open-site";
const MAX_FORM_BYTES = 10_000;

/**
 * What a published site shows, without signing in. Anybody may have written its scripts, so that its pages have no origin:
 * no cookie reaches them, and no other page of ours. Whoever knew the password has it in the address from then on, by
 * which the styles and scripts beside a page are found, too.
 */
export function sitePages(backend: Backend, passwords: ReturnType<typeof createPasswords>) {
  const { app, db, secrets, sessions, storage, tickets, now } = backend;
  const opens = createLinkLock(backend, passwords);
  const lockOf = ({ id, password_hash }: SiteRow) => secrets.sign(PURPOSE, `${id}\n${password_hash}`);

  // relative addresses in its pages begin there
  app.get(`${SITE_PAGES}:link`, (c) => c.redirect(`${c.req.path}/`));

  app.get(`${SITE_PAGES}:link/*`, async (c) => {
    const site = find(c);
    if (!site) return drawRefusal(c, "over", 404);
    let steps = stepsOf(c);
    const ticket = steps[0]?.startsWith("~") ? steps[0].slice(1) : undefined;
    if (ticket !== undefined) steps = steps.slice(1);
    if (site.password_hash !== null && (!ticket || tickets.read<string>(PURPOSE, ticket) !== lockOf(site)))
      return askForPassword(c);

    const file = fileAt(site, steps.join("/"));
    if (!file) return drawRefusal(c, "over", 404);
    const content = await storage.contentOf(file.file_id, FILE_CONTEXT, site.publication!);
    if (!content) return drawRefusal(c, "over", 404);
    const range = rangeOf(c.req.header("Range"), content.byteLength);
    const headers = {
      "Content-Type": siteTypeOf(file.path) || "application/octet-stream",
      "Content-Security-Policy": "sandbox allow-scripts",
      "X-Content-Type-Options": "nosniff",
      "X-Robots-Tag": "noindex",
      // the address alone opens it
      "Referrer-Policy": "no-referrer",
      "Cache-Control": "no-store",
      "Accept-Ranges": "bytes",
      // its own scripts ask without an origin
      "Access-Control-Allow-Origin": "*",
      ...lengthHeaders(content.byteLength, range),
    };
    const body = range ? content.slice(range.start, range.end + 1) : content;
    return new Response(body as BodyInit, { status: range ? 206 : 200, headers });
  });

  app.post(`${SITE_PAGES}:link/*`, async (c) => {
    await limitBody(c, MAX_FORM_BYTES);
    const { password } = await c.req.parseBody();
    const site = find(c);
    if (!site) return drawRefusal(c, "over", 404);
    try {
      if (!(await opens(site, String(password ?? "")))) return askForPassword(c, "wrong", 403);
    } catch (error) {
      if (error instanceof ApiFailure) return askForPassword(c, "tooMany", 429);
      throw error;
    }
    const ticket = tickets.give(PURPOSE, lockOf(site), now() + DAY);
    return c.redirect(`${SITE_PAGES}${site.link}/~${ticket}/`, 303);
  });

  /** Finds a site, only as long as its owner belongs to the organisation. */
  function find(c: Context): SiteRow | undefined {
    const site = db.get<SiteRow>`SELECT * FROM sites WHERE link = ${pathId(c, "link")}
      AND publication IS NOT NULL AND NOT is_archived`;
    return site && sessions.roleIn(site.organization_id, site.owner_id) ? site : undefined;
  }

  /** The file at a path; a folder shows its first page. */
  function fileAt({ id }: SiteRow, path: string) {
    const wanted = path === "" || path.endsWith("/") ? `${path}${SITE_INDEX}` : path;
    return db.get<{ path: string; file_id: string }>`SELECT path, file_id FROM site_files
      WHERE site_id = ${id} AND path = ${wanted}`;
  }
}

/** The steps of the path behind the link, as they were named. */
function stepsOf(c: Context): string[] {
  const [, ...steps] = c.req.path.slice(SITE_PAGES.length).split("/");
  try {
    return steps.map(decodeURIComponent);
  } catch {
    return ["?"];
  }
}
