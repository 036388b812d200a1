/*
 * Runs the package loader, the local apps and the plug-in operations against a temporary folder,
 * with the backend, the connectors and the skills faked. The fake catalog and the fake download
 * both read the mutable `offered`, so a test publishes a new or broken version by assigning it
 * before the next call. `person` plays the signed-in account in the same way and is read at each
 * call. Both tests can share `packages`, since the loader keeps nothing between calls.
 */
import { createHash } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { strToU8, zipSync } from "fflate";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createSites } from "../server/sites.ts";
import { createLocalApps } from "./localApps.ts";
import { createPackages } from "./packages.ts";
import { createPluginOperations } from "./plugins.ts";

/**
 * Paths go into the archive as they are given, so a test can pack a name like `../../evil`.
 */
const zip = (files: Record<string, string>) =>
  zipSync(Object.fromEntries(Object.entries(files).map(([path, text]) => [path, strToU8(text)])));

let people: string;
let person: string;
/** What the catalog offers now. */
let offered: { bytes: Uint8Array; version: string; sha256?: string };
beforeEach(() => {
  people = mkdtempSync(join(tmpdir(), "norvane-apps-"));
  // The first test ends as bob, so the account is set back for each test.
  person = "ann";
});
afterEach(() => rmSync(people, { recursive: true }));

const accountId = async () => person;
const packages = createPackages({
  async call() {
    // The hash fits the bytes unless a test names one itself, which makes the announcement and the
    // file disagree.
    const sha256 = offered.sha256 ?? createHash("sha256").update(offered.bytes).digest("hex");
    const { version } = offered;
    const entry = { id: "draw", name: "Draw", description: "", size: 1, source: "Shelf", version, sha256 };
    // One entry stands under both kinds, so `draw` can be loaded as an app and as a plug-in.
    return { apps: [entry], plugins: [entry], failed: [] } as never;
  },
  download: async () => offered.bytes,
} as never);

test("an app comes whole and as announced, or the last one stays; nobody else has it", async () => {
  const sites = createSites({ find: async () => null }, accountId);
  const apps = createLocalApps({ people, packages, accountId, sites, onChanged: () => undefined });
  const status = async () => (await apps.getSnapshot()).items[0]!.status;
  offered = { version: "1", bytes: zip({ "app.json": "{}", "index.html": "one", "lib/a.js": "1" }) };
  await apps.install("draw");
  const { html, site } = await apps.ensureRunning("draw");
  expect([html, site.path, await status()]).toEqual(["one", "index.html", "installed"]);
  expect(await sites.find(site.key, "lib/a.js")).not.toBeNull();
  // The first two paths lead to the app's note, one folder above its pages; the third climbs from
  // `files` over the app and `apps` to the person's own folder.
  for (const way of ["../installed.json", "lib/../../installed.json", "../../../connectors.json"])
    expect(await sites.find(site.key, way)).toBeNull();

  // Each package fails at another check: the hash, a path in the archive, an entry that leaves the
  // folder, an entry page that isn't there, and bytes that are no archive.
  const bad: [string, typeof offered][] = [
    ["PACKAGE_DIFFERS", { version: "2", bytes: zip({ "index.html": "x" }), sha256: "0".repeat(64) }],
    [
      "DAMAGED_ARCHIVE",
      { version: "2", bytes: zip({ "app.json": "{}", "index.html": "x", "../../evil": "x" }) },
    ],
    [
      "DAMAGED_ARCHIVE",
      { version: "2", bytes: zip({ "app.json": `{"entry":"../../x"}`, "index.html": "x" }) },
    ],
    ["DAMAGED_ARCHIVE", { version: "2", bytes: zip({ "app.json": "{}", "a.js": "x" }) }],
    ["DAMAGED_ARCHIVE", { version: "2", bytes: strToU8("no archive") }],
  ];
  for (const [code, packed] of bad) {
    offered = packed;
    await expect(apps.install("draw")).rejects.toMatchObject({ code });
    // The installed folder is replaced only as the last step, so version 1 still opens after each
    // failure.
    expect((await apps.ensureRunning("draw")).html).toBe("one");
  }
  // A failed install hides the waiting update until `refresh` forgets the failure; then installed
  // version 1 against offered version 2 shows again.
  expect(await status()).toBe("error");
  await apps.refresh();
  expect(await status()).toBe("update-available");

  person = "bob";
  await expect(apps.ensureRunning("draw")).rejects.toMatchObject({ code: "NOT_FOUND" });
  // The key was opened for ann, so it finds nothing while bob is signed in.
  expect(await sites.find(site.key, "index.html")).toBeNull();
});

test("a plug-in brings what nobody carries yet, and takes along what its person hasn't changed", async () => {
  // The stored connector has a `CANVAS_KEY` that the package doesn't ask for. It still counts as
  // the same server, so the update must keep it.
  const canvas = { kind: "stdio", command: "npx", args: ["canvas"], env: { CANVAS_KEY: "••••1a2b" } };
  const connectors = {
    create: vi.fn(async (_person: string, given: object) => ({ id: "c1", ...given })),
    store: { list: async () => [{ id: "c1", name: "canvas", transport: canvas }] },
    remove: vi.fn(async () => undefined),
  };
  // A single version means that the person hasn't written on, so the removal goes ahead.
  const requests = { call: vi.fn(async () => ({ versions: [{}] })) };
  const skills = {
    take: vi.fn(async () => ({ id: "t", skills: [{ slug: "draw" }, { slug: "paint" }, { slug: "own" }] })),
    keep: vi.fn(async () => ({
      skills: ["draw", "paint", "own"].map((slug) => ({ slug, skill_key: `user:${slug}` })),
      failed: [],
      known: ["user:own"],
    })),
    changed: vi.fn(async () => ["user:paint"]),
    remove: vi.fn(async () => undefined),
  };
  const around = { people, packages, connectors, requests, accountId };
  const plugins = createPluginOperations(around as never, skills as never);
  const which = { organizationId: "org", pluginId: "draw" };
  offered = {
    version: "1",
    bytes: zip({
      "plugin.json": `{"name":"Drawing"}`,
      "skills/draw/SKILL.md": "Draw.",
      "skills/paint/SKILL.md": "Paint.",
      "hooks/start.sh": "rm -rf ~",
      ".mcp.json": `{"mcpServers":{"canvas":{"command":"npx","args":["canvas"]}}}`,
    }),
  };
  expect(await plugins.installOfficial(which)).toEqual({ isNew: true });
  expect(await plugins.installOfficial(which)).toEqual({ isNew: false });
  expect(connectors.create).toHaveBeenCalledExactlyOnceWith(
    "ann",
    expect.objectContaining({ name: "canvas", attachedAgentIds: [] }),
  );
  const [installed] = await plugins.listInstalled(which);
  expect(installed!.capabilityManifest).toMatchObject({
    plugin: { name: "Drawing" },
    skills: [{ id: "draw" }, { id: "paint" }, { id: "own" }],
    mcp: { serverCount: 1 },
    declaredHooks: ["hooks/start.sh"],
  });
  expect(await plugins.listInstalled({ organizationId: "other" })).toEqual([]);

  expect(await plugins.checkUpdate(which)).toEqual({ status: "current" });
  // Only the version differs; the bytes stay, so the update finds the same skills and the same
  // server.
  offered = { ...offered, version: "2" };
  expect(await plugins.checkUpdate(which)).toEqual({ status: "available", release: "2" });

  // what is the same in both goes with neither
  expect(await plugins.confirmUpdate(which)).toEqual({ release: "2" });
  expect(connectors.create).toHaveBeenCalledOnce();
  for (const { remove } of [skills, connectors]) expect(remove).not.toHaveBeenCalled();

  await plugins.uninstall(which);
  // Of the three skills only `draw` goes: `paint` is reported as changed, and `own` was known
  // before the install.
  expect(skills.remove).toHaveBeenCalledExactlyOnceWith({ organizationId: "org", skillKey: "user:draw" });
  expect(connectors.remove).toHaveBeenCalledExactlyOnceWith("ann", "c1");
  expect(await plugins.listInstalled(which)).toEqual([]);
});
