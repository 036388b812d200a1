/*
 * Pins down which of a folder's paths get published and what folder name a site's name turns into.
 */
import { expect, it } from "vitest";
import { folderNameOf } from "./createSite.ts";
import { publishedPaths } from "./publishSite.ts";

it("publishes neither what is hidden nor what holds keys or passwords", () => {
  const kept = ["index.html", "a b/look.css", "environment.html"];
  // One hidden or secret part anywhere in the path is enough, as in `config/.env.local`.
  const left = [".env", "config/.env.local", ".git/config", "keys/server.pem", "id_rsa", "a\\b", ""];
  expect(publishedPaths([...left, ...kept])).toEqual(kept);
});

it("names a site's folder as every system takes it", () => {
  // Eighty letters are cut to sixty, and a name of dots alone becomes `site`.
  const names = ["Spring <sale>", "../up", "季度 报告", "...", "a/b\\c", "x".repeat(80)];
  expect(names.map(folderNameOf)).toEqual([
    "Spring -sale-",
    "-up",
    "季度 报告",
    "site",
    "a-b-c",
    "x".repeat(60),
  ]);
});
