import type { Context } from "hono";
import { getCookie, setCookie } from "hono/cookie";
import { html } from "hono/html";
import { SHARED_PAGES } from "#protocol/api/resource.ts";
import type { createPasswords } from "../accounts/passwords.ts";
import type { Backend } from "../core/backend.ts";
import { ApiFailure } from "../core/failure.ts";
import { limitBody, localized, pathId } from "../core/http.ts";
import { drawPage, PAGE_HEADERS } from "../core/quietPage.ts";
import { DAY, SECOND } from "../core/time.ts";
import { languageFrom } from "#protocol/language.ts";
import { createLinkLock } from "./linkLock.ts";
import { linkOn } from "./roles.ts";
import { type LinkRow, toShareLink } from "./schema.ts";
import { SHARED_PAGE_TEXTS } from "./sharedPageTexts.ts";

const PATH = "/shared/:kind/:link";
const MAX_FORM_BYTES = 10_000;
/** How long a browser that knew the password needn't give it again. */
const OPEN_FOR = DAY;

/** What people see who have a public link: without signing in, and without learning why it shows nothing. */
export function sharedPages(backend: Backend, passwords: ReturnType<typeof createPasswords>) {
  const { app, db, resources, secrets } = backend;
  const opens = createLinkLock(backend, passwords);

  app.get(PATH, async (c, next) => {
    // forms have a page of their own
    if (!(pathId(c, "kind") in SHARED_PAGES)) return await next();
    const link = find(c);
    if (!link) return drawRefusal(c, "over", 404);
    if (link.share_type === "organization") return drawWayIn(c);
    if (link.password_hash && !hasTicket(c, link)) return askForPassword(c);
    const part = Math.max(1, Math.trunc(Number(c.req.query("page"))) || 1);
    const page = await resources
      .kindOf(link.resource_type)
      ?.page?.(link.resource_id, toShareLink(link), part, languageFrom(c.req.header("Accept-Language")));
    if (!page) return drawRefusal(c, "over", 404);
    const headers = new Headers(page.headers);
    headers.set("X-Robots-Tag", "noindex");
    // the address alone opens it
    headers.set("Referrer-Policy", "same-origin");
    headers.set("Cache-Control", "no-store");
    return new Response(page.body, { status: page.status, headers });
  });

  // this browser may not open the window's pages, but their host listens to us; who may read it is judged there
  app.post(`${PATH}/open`, (c) => {
    const link = find(c);
    if (!link) return drawRefusal(c, "over", 404);
    const { resource_type: type, resource_id: id, organization_id: organizationId } = link;
    backend.notices.send(undefined, { title: "", body: "", resource: { type, id, organizationId } });
    return c.redirect(`${c.req.path.replace(/\/open$/, "")}?opened`, 303);
  });

  app.post(PATH, async (c) => {
    await limitBody(c, MAX_FORM_BYTES);
    const { password } = await c.req.parseBody();
    const link = find(c);
    if (!link) return drawRefusal(c, "over", 404);
    try {
      if (!(await opens(link, String(password ?? "")))) return askForPassword(c, "wrong", 403);
    } catch (error) {
      if (error instanceof ApiFailure) return askForPassword(c, "tooMany", 429);
      throw error;
    }
    setCookie(c, cookieOf(link), ticketOf(link), {
      httpOnly: true,
      sameSite: "Lax",
      path: "/shared/",
      maxAge: OPEN_FOR / SECOND,
    });
    return c.redirect(c.req.path, 303);
  });

  /** Dead with its resource, in the trash, when it has run out, and below the address of another kind. */
  function find(c: Context): LinkRow | undefined {
    const id = pathId(c, "link");
    const link = db.get<LinkRow>`SELECT * FROM links WHERE id = ${id}`;
    if (!link || link.resource_type !== SHARED_PAGES[pathId(c, "kind")]) return undefined;
    return linkOn(backend, { type: link.resource_type, id: link.resource_id });
  }

  /** A ticket for a link, which ends with the password for which it was given. */
  const ticketOf = (link: LinkRow) => secrets.sign("shared-link", `${link.id}\n${link.password_hash}`);
  const hasTicket = (c: Context, link: LinkRow) =>
    secrets.matches("shared-link", `${link.id}\n${link.password_hash}`, getCookie(c, cookieOf(link)) ?? "");
}

/** Asks for a link's password. The form sends itself to the address at which it stands. */
export function askForPassword(c: Context, problem?: "wrong" | "tooMany", status: 200 | 403 | 429 = 200) {
  const t = localized(c, SHARED_PAGE_TEXTS);
  const body = html`<h1>${t.locked}</h1>
    <p>${t.enter}</p>
    <form method="post">
      <div class="link">
        <input type="password" name="password" required autofocus aria-label="${t.password}" />
      </div>
      ${problem && html`<p class="problem" role="alert">${t[problem]}</p>`}
      <button class="primary">${t.open}</button>
    </form>`;
  return c.html(drawPage({ language: languageOf(c), title: t.locked, body }), status, PAGE_HEADERS);
}

/** The page for whoever has a link that leads nowhere. */
export function drawRefusal(c: Context, what: "over", status: 404) {
  const t = localized(c, SHARED_PAGE_TEXTS);
  const body = html`<h1>${t[what]}</h1>
    <p>${t[`${what}Hint`]}</p>`;
  return c.html(drawPage({ language: languageOf(c), title: t[what], body }), status, PAGE_HEADERS);
}

/** Members of the organisation read it in their window, where they are signed in. */
function drawWayIn(c: Context) {
  const t = localized(c, SHARED_PAGE_TEXTS);
  const isOpened = c.req.query("opened") !== undefined;
  const body = html`<h1>${t.membersOnly}</h1>
    <p>${t.membersOnlyHint}</p>
    ${isOpened && html`<p class="done" role="status">${t.isInWindow}</p>`}
    <form method="post" action="${c.req.path}/open">
      <button class="primary">${t.openInWindow}</button>
    </form>`;
  return c.html(drawPage({ language: languageOf(c), title: t.membersOnly, body }), 403, PAGE_HEADERS);
}

const languageOf = (c: Context) => languageFrom(c.req.header("Accept-Language"));
const cookieOf = ({ id }: LinkRow) => `shared-${id}`;
