/*
 * Pins down the plain functions behind the app pages: category order, package sizes, call limits,
 * plug-in cards and the items that a Nimlet stores. Apart from the stored items, each case passes
 * its whole input in, so no state carries over between them.
 */
import { expect, test, vi } from "vitest";
import type { InstalledPersonalPlugin } from "#protocol/host/appCenter.ts";
import { buildAppCategories } from "./catalog/categories.ts";
import { formatAppPackageSize } from "./center/packageSize.ts";
import { type AskedBefore, countCall } from "./nimlets/limits.ts";
import { setVariable, storedItemsOf, variablesOf } from "./nimlets/variables.ts";
import {
  pluginSourceDetails,
  summarizePluginCapabilities,
  toInstalledPluginCard,
} from "./plugins/pluginCards.ts";

test("categories with apps stand in their order, and others behind them", () => {
  // "data" has no app and drops out, while "media" and "audio" aren't known, so they are sorted
  // and go by their ids.
  const apps = ["tools", "media", "audio"].map((category) => ({ category }));
  const known = ["all", "data", "tools"].map((id) => ({ id, name: id.toUpperCase() }));
  expect(buildAppCategories(apps, known).map(({ name, count }) => `${name} ${count}`)).toEqual([
    "ALL 3",
    "TOOLS 1",
    "audio 1",
    "media 1",
  ]);
});

// Sizes count in steps of 1024. Kilobytes are rounded to whole numbers, so 1.5 becomes 2, while
// larger units keep one decimal. Zero and NaN have no text.
test.each([
  [0, null],
  [Number.NaN, null],
  [1_536, "2 KB"],
  [1_572_864, "1.5 MB"],
  [3 * 1024 ** 3, "3.0 GB"],
])("a package of %d bytes is %s", (bytes, text) => {
  expect(formatAppPackageSize(bytes)).toBe(text);
});

test("a Nimlet shows three notices a minute, and another one has its own three", () => {
  const notify = (before: AskedBefore, instanceId: string, at: number) =>
    countCall(before, { instanceId, name: "notify", at });
  const three = [0, 1, 2].reduce<AskedBefore>((before, at) => notify(before, "a", at)!, []);
  expect(notify(three, "a", 59_000)).toBeNull();
  // The list is shared by all instances: the three of "a" and the new one of "b" make four.
  expect(notify(three, "b", 59_000)).toHaveLength(4);
  // At 60,000 the call made at 0 has just left the minute. Those at 1 and 2 remain, and the new
  // one makes three.
  expect(notify(three, "a", 60_000)).toHaveLength(3);
});

const plugin = (more: Partial<InstalledPersonalPlugin> = {}): InstalledPersonalPlugin => ({
  pluginId: "draw",
  source: { kind: "catalog", uri: "Shelf" },
  capabilityManifest: { plugin: {}, skills: [], declaredHooks: [], scripts: [] },
  ...more,
});

test("a plug-in's card says what it brings, and exactly which one it is", () => {
  const skills = ["a", "b", "c", "d"].map((id) => ({ id }));
  const rest = { plugin: {}, mcp: { serverCount: 2 }, declaredHooks: ["x"], scripts: ["y", "z"] };
  // Three entries at most, skills first: the fourth skill and all the rest find no room.
  expect(summarizePluginCapabilities({ skills, ...rest })).toEqual(["skill:a", "skill:b", "skill:c"]);
  expect(summarizePluginCapabilities({ skills: [], ...rest })).toEqual(["mcp:2", "hooks:1", "scripts:2"]);
  expect(toInstalledPluginCard(plugin())).toMatchObject({ name: "draw", description: "" });
  const release = { officialRelease: { id: "draw@1", version: "1", channel: "stable" } };
  const values = (more?: Partial<InstalledPersonalPlugin>) =>
    pluginSourceDetails(plugin(more)).map(({ value }) => value);
  // `toEqual` compares array lengths too, so the undefined entries fix the number of rows.
  expect(values(release)).toEqual([
    "Shelf",
    "draw@1",
    "1",
    "stable",
    undefined,
    undefined,
    undefined,
    undefined,
  ]);
  expect(values({ source: { kind: "github", uri: "a/b", ref: "main" }, commit: "c0" })).toEqual([
    "GitHub",
    "a/b",
    "main",
    "c0",
    undefined,
  ]);
  expect(values()).toEqual(["Shelf", undefined]);
});

test("a Nimlet's page sends only the items that have changed, and each is kept for itself", () => {
  vi.useFakeTimers();
  setVariable("n1", "localStorage", { seen: "yes", theme: "dark" });
  // Null removes the one item, and "theme", which isn't named here, has to survive.
  setVariable("n1", "localStorage", { seen: null });
  setVariable("n1", "localStorage", { place: "3" });
  expect(storedItemsOf("n1")).toEqual({ theme: "dark", place: "3" });
  expect(variablesOf("n1")).toMatchObject({ "localStorage:theme": "dark" });
  vi.useRealTimers();
});
