/*
 * Checks how skill files are grouped, filtered and judged by path, and how skill keys and import
 * errors are turned into folder names and problems. The first two tests use paths written in
 * place; the others are tables with one case per row.
 */
import { expect, it } from "vitest";
import { findSamePath, groupFilesBySkillMd, isIgnoredInSkill, isSafeSkillPath } from "./files.ts";
import { findSkillImportProblem } from "./importProblem.ts";
import { skillKeyToLocalSlug } from "./names.ts";

/**
 * Cuts the groups down to names and paths; "picked" is the name for a skill that lies at the top.
 */
const groups = (...paths: string[]) =>
  groupFilesBySkillMd(
    paths.map((path) => ({ path })),
    "picked",
  ).map(({ name, files }) => [name, files.map(({ path }) => path)]);

it("finds each skill in a folder, also one within another", () => {
  // loose.txt belongs to no skill, b takes its files before a does, and .env is left out.
  expect(groups("loose.txt", "a/SKILL.md", "a/x.py", "a/b/SKILL.md", "a/b/y.py", "a/b/.env")).toEqual([
    ["a", ["SKILL.md", "x.py"]],
    ["b", ["SKILL.md", "y.py"]],
  ]);
  expect(groups("SKILL.md", "lib/x.py", "c/SKILL.md")).toEqual([
    ["c", ["SKILL.md"]],
    ["picked", ["SKILL.md", "lib/x.py"]],
  ]);
  expect(groups("readme.md")).toEqual([]);
});

it("lets no path lead anywhere but below the skill's folder, on any system", () => {
  for (const path of ["SKILL.md", "scripts/报告 (1).py"]) expect(isSafeSkillPath(path)).toBe(true);
  // The last path has ten names, above the depth of 8; the others are refused for a single name.
  const bad = [
    "../x",
    "/etc/passwd",
    "a//b",
    "C:/x",
    "a\\..\\b",
    "con.txt",
    "a/./b",
    "x.",
    "a\nb",
    "a/".repeat(9) + "x",
  ];
  for (const path of bad) expect([path, isSafeSkillPath(path)]).toEqual([path, false]);
  // The later of the two paths is returned, as the first is only noted.
  expect(findSamePath(["a/B", "c", "A/b"])).toBe("A/b");
  expect(
    [".git/config", "a/.env.local", ".env.example", "my.pem", "x/node_modules/y"].every(isIgnoredInSkill),
  ).toBe(true);
  expect(isIgnoredInSkill("scripts/run.py")).toBe(false);
});

it.each([
  ["", "skill"],
  ["platform:a/b", "a-b"],
  ["app:x/y", "y"],
  ["user:3f/weekly-report", "weekly-report"],
  ["Weekly Report", "weekly-report"],
])("keeps the skill %j in the folder %j", (key, folder) => expect(skillKeyToLocalSlug(key)).toBe(folder));

// An error may be a text, an object or undefined; one row expects its own message back.
it.each([
  ["Request timeout", "networkTimeout"],
  ["HTTP: SKILL.md not found", "noSkillMd"],
  ["HTTP 404", "urlNotFound"],
  ["repository 'https://x/y' does not exist", "invalidNpmSource"],
  ["文件名称不对", { message: "文件名称不对" }],
  ["Skills API error: 500 internal server 错", "generic"],
  [undefined, "generic"],
  [{ code: "NETWORK_ERROR", message: "Failed to clone: https://github.com/a/bundle/" }, "networkTimeout"],
  [new Error("127.0.0.1 lies in a private network."), "urlForbidden"],
])("says of %j what went wrong", (error, problem) => expect(findSkillImportProblem(error)).toEqual(problem));
