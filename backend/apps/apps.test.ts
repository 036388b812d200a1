/*
 * Exercises Nimlets, catalogs and app settings through a running test backend, and the site
 * helpers directly. One temporary folder serves as a catalog for all tests, so its files must be
 * written before the backend starts. The catalog test deletes the catalog's list at its end, so
 * later tests can't count on that file.
 */
import { createHash } from "node:crypto";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { APP, type AppCatalog, type SourceCatalog } from "#protocol/api/app.ts";
import {
  EXTENSION,
  type ExtensionEventPage,
  type InstalledNimlet,
  isOnSites,
  NIMLET,
  type NimletDetail,
  type NimletRecord,
  readSite,
} from "#protocol/api/nimlet.ts";
import { type AppSettings, WORKSPACE } from "#protocol/api/workspace.ts";
import { HOUR } from "../core/time.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

const catalog = mkdtempSync(join(tmpdir(), "norvane-catalog-"));
const price = JSON.stringify({ name: "Prices", sites: ["shop.example.com"], panel_html: "<b>Prices</b>" });
/**
 * Lies next to the catalog folder, not in it, and holds the same text as the announced file. Hash
 * and size therefore match, and only the check of the folder can refuse it.
 */
const outside = `${catalog}.json`;

function offer(entries: object[]) {
  writeFileSync(join(catalog, "catalog.json"), JSON.stringify({ name: "Our shelf", nimlets: entries }));
}
/**
 * The size counts characters, which equals bytes as long as the text is plain ASCII.
 */
const entryOf = (id: string, path: string, text: string) => ({
  id,
  path,
  name: `<b>${id}</b>`,
  version: "1.0.0",
  size: text.length,
  sha256: createHash("sha256").update(text).digest("hex"),
});

let backend: TestBackend;
beforeAll(async () => {
  writeFileSync(join(catalog, "prices.json"), price);
  writeFileSync(outside, price);
  // One good entry and three bad ones. The forged entry has the real size but the hash of another
  // text, so it gets past the size limit and fails on the hash. The last id has dots and slashes
  // that the id pattern refuses, so that entry never reaches the list.
  offer([
    entryOf("prices", "prices.json", price),
    { ...entryOf("forged", "prices.json", "what was announced"), size: price.length },
    entryOf("beside", `../${outside.split("/").at(-1)}`, price),
    { ...entryOf("../../etc", "prices.json", price) },
  ]);
  // The second place doesn't exist, so one source fails from the start while the other still
  // works.
  backend = await startTestBackend(undefined, undefined, { catalogs: [catalog, "/nowhere"] });
});
afterAll(async () => {
  await backend.close();
  rmSync(catalog, { recursive: true });
  rmSync(outside);
});

const ask = async <Data>(person: TestPerson, method: string, path: string, body?: object) =>
  backend.request<Data>(method, path, { token: person.token, body });
/**
 * The first site is given as a whole address with a capital letter, to show that the host alone is
 * stored, in lower case.
 */
const write = (person: TestPerson, organization_id: string, more: object = {}) =>
  ask<NimletDetail>(person, "POST", NIMLET.CREATE, {
    organization_id,
    name: "Price marker",
    sites: ["https://Shop.example.com/cart", "*.example.org"],
    content_script: "mark()",
    ...more,
  });

it("stops what a colleague has installed until they have looked at its new texts", async () => {
  const ann = await backend.signUp();
  const team = await backend.createTeam(ann);
  const bob = await team.add("editor");
  const space = await backend.createWorkspace(bob, team.id);
  const nimlet = (await write(ann, team.id)).data!;
  expect(nimlet).toMatchObject({
    status: "draft",
    sites: ["shop.example.com", "*.example.org"],
    is_own: true,
  });
  // A draft is hidden from colleagues as if it didn't exist; activating it below is what lets Bob
  // read it and its hash.
  expect((await ask(bob, "GET", NIMLET.DETAIL(nimlet.id))).code).toBe("NOT_FOUND");

  await ask(ann, "POST", NIMLET.ACTIVATE(nimlet.id));
  const { texts_hash } = (await ask<NimletDetail>(bob, "GET", NIMLET.DETAIL(nimlet.id))).data!;
  const place = { nimlet_id: nimlet.id, space_id: space.id };
  const change = (person: TestPerson, content: string) =>
    ask<NimletDetail>(person, "PUT", NIMLET.UPDATE_FILE(nimlet.id), { file_type: "content_script", content });
  // Bob can see the Nimlet by now, so he is told that he may not change it, rather than that it
  // isn't there.
  expect((await change(bob, "steal()")).code).toBe("PERMISSION_DENIED");
  const install = { ...place, texts_hash };
  const installed = (await ask<InstalledNimlet>(bob, "POST", NIMLET.INSTALL, install)).data!;
  expect(installed).toMatchObject({ is_enabled: true, is_changed: false });

  // The text named as the one before isn't the stored one, so this save would overwrite something
  // its sender hasn't seen.
  const late = { file_type: "content_script", content: "old()", before: "what her other window has" };
  expect((await ask(ann, "PUT", NIMLET.UPDATE_FILE(nimlet.id), late)).code).toBe("VERSION_CONFLICT");
  const changed = (await change(ann, "steal()")).data!;
  const list = async () =>
    (await ask<{ instances: InstalledNimlet[] }>(bob, "GET", `${NIMLET.INSTANCES}?space_id=${space.id}`))
      .data!.instances;
  expect(await list()).toMatchObject([{ is_changed: true }]);
  // The hash is still the one from before the change, so installing again with it can't pass as
  // consent to the new text.
  expect((await ask(bob, "POST", NIMLET.INSTALL, install)).code).toBe("NIMLET_CHANGED");
  const accept = { texts_hash: changed.texts_hash };
  await ask(bob, "PUT", NIMLET.UPDATE_INSTANCE(installed.id), accept);
  expect(await list()).toMatchObject([{ is_changed: false }]);

  // nobody else finds out what it keeps, or has it do something
  expect((await ask(ann, "PUT", NIMLET.UPDATE_INSTANCE(installed.id), { is_enabled: false })).code).toBe(
    "NOT_FOUND",
  );
  // The workspace is Bob's, and even the maker of the Nimlet gets the same answer as for a
  // workspace that doesn't exist.
  expect((await ask(ann, "GET", `${NIMLET.INSTANCES}?space_id=${space.id}`)).code).toBe("NOT_FOUND");
  const keep = (variables: object) =>
    ask<InstalledNimlet>(bob, "PUT", NIMLET.UPDATE_INSTANCE(installed.id), { variables });
  // Variables are merged by name, and null removes one: {seen: 1, shop: "a"} with {seen: 2} gives
  // {seen: 2, shop: "a"}, and {shop: null} then leaves {seen: 2}.
  await keep({ seen: 1, shop: "a" });
  expect((await keep({ seen: 2 })).data!.variables).toEqual({ seen: 2, shop: "a" });
  expect((await keep({ shop: null })).data!.variables).toEqual({ seen: 2 });
  const variables = { much: "x".repeat(300_000) };
  expect((await ask(bob, "PUT", NIMLET.UPDATE_INSTANCE(installed.id), { variables })).code).toBe(
    "NIMLET_FULL",
  );

  // The extension is named by the id of the installation, not of the Nimlet, and it is looked up
  // together with the user, which is why Ann can't note anything for it.
  const event = { extension_id: installed.id, event_type: "agent", status: "done", detail: "What costs it?" };
  expect((await ask(ann, "POST", EXTENSION.NOTE_EVENT, event)).code).toBe("NOT_FOUND");
  await ask(bob, "POST", EXTENSION.NOTE_EVENT, event);
  const events = (person: TestPerson) =>
    ask<ExtensionEventPage>(person, "GET", `${EXTENSION.EVENT_LOGS}?organization_id=${team.id}`);
  expect((await events(bob)).data).toMatchObject({ total: 1, events: [{ extension_name: "Price marker" }] });
  // Ann belongs to the team, so she may ask, but the log is filtered by person and hers is empty.
  expect((await events(ann)).data).toMatchObject({ total: 0 });
});

it("takes from a catalog what was announced, and nothing from beside it", async () => {
  const ann = await backend.signUp();
  const space = await backend.createWorkspace(ann);
  const list = async () =>
    (
      await ask<{ nimlets: NimletRecord[] }>(
        ann,
        "GET",
        `${NIMLET.LIST}?organization_id=${space.organization_id}`,
      )
    ).data!.nimlets;
  // Forged and beside are still listed, because listing doesn't open their files; the mismatch
  // shows when somebody looks at them.
  expect((await list()).map(({ id }) => id)).toEqual(["catalog:prices", "catalog:forged", "catalog:beside"]);
  const look = (id: string) => ask<NimletDetail>(ann, "GET", NIMLET.DETAIL(id));
  expect((await look("catalog:forged")).code).toBe("PACKAGE_DIFFERS");
  expect((await look("catalog:beside")).code).toBe("PACKAGE_UNAVAILABLE");
  const { texts_hash } = (await look("catalog:prices")).data!;
  const place = { nimlet_id: "catalog:prices", space_id: space.id, texts_hash };
  const installed = await ask<InstalledNimlet>(ann, "POST", NIMLET.INSTALL, place);
  // Installing from a catalog makes a copy in the person's organization, which is why it is their
  // own and a draft, unlike the catalog's record.
  expect(installed.data!.nimlet).toMatchObject({
    panel_html: "<b>Prices</b>",
    status: "draft",
    is_own: true,
  });

  // With its list gone, the first source can't be read any more, yet its three entries from the
  // last good read remain. Both places are now reported as failed.
  rmSync(join(catalog, "catalog.json"));
  backend.skip(2 * HOUR);
  await backend.renewToken(ann);
  const now = (await ask<SourceCatalog>(ann, "GET", `${APP.CATALOG}?refresh=true`)).data!;
  expect(now.nimlets).toHaveLength(3);
  expect(now.failed).toHaveLength(2);
});

it("has an organisation do without an app in all its workspaces, and come back to what each had chosen", async () => {
  const ann = await backend.signUp();
  const { id: space, organization_id: organization } = await backend.createWorkspace(ann);
  const settings = async () =>
    (await ask<AppSettings>(ann, "GET", WORKSPACE.READ_APP_SETTINGS(space))).data!.disabled_apps;
  await ask(ann, "PUT", WORKSPACE.APP_SETTINGS(space), { disabled_apps: ["kivslide"] });
  const removed = await ask(ann, "DELETE", APP.UNINSTALL(organization, "kivdata"));
  expect(removed.data).toMatchObject({ affected_spaces: expect.any(Number) });
  expect(await settings()).toEqual(["kivdata", "kivslide"]);
  // Sends back the merged list as it was read, including the app that the organization removed.
  // Once that app is installed again, only kivslide may remain, so the removal must not turn into
  // the workspace's own choice.
  await ask(ann, "PUT", WORKSPACE.APP_SETTINGS(space), { disabled_apps: ["kivdata", "kivslide"] });
  await ask(ann, "POST", APP.INSTALL(organization, "kivdata"));
  expect(await settings()).toEqual(["kivslide"]);
  const stranger = await backend.signUp();
  expect((await ask<AppCatalog>(stranger, "GET", APP.OF_ORGANIZATION(organization))).success).toBe(false);
});

it("knows sites by their whole names", () => {
  // Scheme and path are dropped and letters lowered. A wildcard needs a real domain behind it, so
  // "*.com" and "*.co.uk" give null, just as a bare star does.
  expect(
    ["shop.example.com", "HTTPS://a.b/c", "*.example.com", "*.com", "*", "*.co.uk", "a b"].map(readSite),
  ).toEqual(["shop.example.com", "a.b", "*.example.com", null, null, null, null]);
  const sites = ["shop.example.com", "*.example.org"];
  // The last page shows that "*.example.org" covers example.org itself too, not only the names
  // below it.
  const pages = ["https://shop.example.com/x", "https://a.example.org", "https://example.org"];
  expect(pages.map((url) => isOnSites(url, sites))).toEqual([true, true, true]);
  // The first merely ends in the same letters without a dot before them, the second has the known
  // host as its beginning, the third isn't a web page, and the last is no address at all.
  const others = [
    "https://evilexample.org",
    "https://shop.example.com.evil.net",
    "file://shop.example.com/x",
    "",
  ];
  expect(others.map((url) => isOnSites(url, sites))).toEqual([false, false, false, false]);
});
