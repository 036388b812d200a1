/*
 * Drives one site over HTTP, both as a member and as a visitor: ask sends a token to the API,
 * while page fetches published addresses without one. The tests share the backend and the site
 * made in beforeAll and run in order, so what one leaves behind is there for the next. The last
 * one archives and deletes the site and must stay last.
 */
import { afterAll, beforeAll, expect, it } from "vitest";
import { SITE, type SiteRecord } from "#protocol/api/site.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

let backend: TestBackend;
let ada: TestPerson;
let eve: TestPerson;
let organization_id: string;
let space_id: string;
let site: SiteRecord;

beforeAll(async () => {
  backend = await startTestBackend();
  const team = await backend.createTeam();
  ada = team.owner;
  eve = await team.add("editor");
  organization_id = team.id;
  space_id = (await backend.createWorkspace(ada, organization_id)).id;
  const body = { organization_id, space_id, name: "Shop", folder: "sites/shop" };
  site = (await ask<SiteRecord>("POST", SITE.CREATE, body)).data!;
});
afterAll(() => backend.close());

const ask = <Data>(method: string, path: string, body?: unknown, who = ada) =>
  backend.request<Data>(method, path, { token: who.token, body });

/**
 * Stores the texts in ada's name first, since publishing takes file ids and not contents, then
 * makes them the site's new copy.
 */
async function publish(files: Record<string, string>) {
  const sent = Object.entries(files).map(async ([path, text]) => {
    const content = new TextEncoder().encode(text);
    const file = { name: path, content_type: "text/plain", content, organization_id, user_id: ada.id };
    return { path, file_id: (await backend.storage.add(file)).file_id };
  });
  return ask<SiteRecord>("POST", SITE.PUBLISH(site.id), { files: await Promise.all(sent) });
}

/**
 * Redirects stay unfollowed, so that a test can read the Location that a right password answers
 * with.
 */
const page = (url: string, init?: RequestInit) => fetch(url, { redirect: "manual", ...init });

it("shows a published site to everybody, as pages that reach nothing of ours", async () => {
  expect(site.url).toBeNull();
  const { data } = await publish({
    "index.html": "<h1>Hi</h1>",
    "a b/look.css": "h1 {}",
    "gone.html": "old",
  });
  const url = data!.url!;
  const first = await page(url);
  expect(await first.text()).toBe("<h1>Hi</h1>");
  // Without allow-same-origin, the sandbox gives the page an opaque origin, which browsers send as
  // "Origin: null".
  expect(first.headers.get("content-security-policy")).toBe("sandbox allow-scripts");
  // scripts of a page without an origin ask for what lies beside it
  const look = await page(`${url}a%20b/look.css`, { headers: { Origin: "null" } });
  expect([look.status, look.headers.get("content-type")]).toEqual([200, "text/css; charset=utf-8"]);
  // The same null origin that may load a page's neighbours is turned away from the API.
  expect((await page(`${backend.url}/api/organizations`, { headers: { Origin: "null" } })).status).toBe(403);

  // the next copy takes the place of the whole one before
  await publish({ "index.html": "new" });
  expect((await page(`${url}gone.html`)).status).toBe(404);
  await ask("POST", SITE.UNPUBLISH(site.id));
  expect((await page(url)).status).toBe(404);
});

it("opens with its password, from then on also for the files beside a page", async () => {
  const { data } = await publish({ "index.html": "secret", "look.css": "h1 {}" });
  const url = data!.url!;
  const locked = await ask<SiteRecord>("PATCH", SITE.UPDATE(site.id), { password: "open sesame" });
  expect(locked.data).toMatchObject({ password_protected: true, url });
  expect(await (await page(`${url}index.html`)).text()).not.toContain("secret");
  const enter = (password: string) => page(url, { method: "POST", body: new URLSearchParams({ password }) });
  expect((await enter("guess")).status).toBe(403);
  const opened = new URL((await enter("open sesame")).headers.get("location")!, url).href;
  expect(await (await page(opened)).text()).toBe("secret");
  // No cookie is sent here: the opened address itself carries the way in, and a file's path is
  // simply added to it.
  expect((await page(`${opened}look.css`)).status).toBe(200);
  // another password ends what the last one opened
  await ask("PATCH", SITE.UPDATE(site.id), { password: "other" });
  expect(await (await page(opened)).text()).not.toContain("secret");
});

it("is its owner's matter, and leads nowhere outside its folder", async () => {
  // An editor of the same organisation gets 404, as if there were no such site.
  for (const path of [SITE.DETAIL(site.id), SITE.UPDATE(site.id)])
    expect((await ask(path === SITE.DETAIL(site.id) ? "GET" : "PATCH", path, undefined, eve)).status).toBe(
      404,
    );
  // In turn: climbing out, an absolute path, a hidden folder, an empty segment, and climbing with
  // backslashes. The folder passed to expect shows which one failed.
  for (const folder of ["../x", "/etc", ".git", "a//b", "a\\..\\b"]) {
    const body = { organization_id, space_id, name: "X", folder };
    expect((await ask("POST", SITE.CREATE, body)).status, folder).toBe(400);
  }
  await ask("PATCH", SITE.UPDATE(site.id), { is_archived: true });
  // An archived site refuses changes, yet can still be deleted.
  expect((await ask("PATCH", SITE.UPDATE(site.id), { password: "" })).status).toBe(403);
  expect((await ask("DELETE", SITE.DELETE(site.id))).status).toBe(200);
  expect((await ask<{ sites: [] }>("GET", `${SITE.LIST}?space_id=${space_id}`)).data!.sites).toEqual([]);
});
