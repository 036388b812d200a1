/*
 * Watches real folders and checks which events arrive at the pages that asked. Each test waits for
 * the answer to `watch` before it makes the change in question, as earlier changes needn't be
 * told. Events come some time later and gather in `page.events`, so the tests wait until a path
 * turns up there and don't count on a fixed delay or number.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { openProject } from "./testing.ts";

type Project = Awaited<ReturnType<typeof openProject>>;
type Page = ReturnType<Project["openPage"]>;

/**
 * Throws on a refusal, so that a test ends with the real error and doesn't wait in vain for
 * events.
 */
async function watch(page: Page, path: string): Promise<string> {
  const answer = await page.files.watch(path);
  if (!answer.success) throw new Error(answer.error);
  return answer.watchId;
}

/** Waits until the page has heard of a path, or that anything may have changed. */
const heardOf = (page: Page, path: string) =>
  vi.waitFor(() => expect(page.events.some((event) => event.fullPath === path)).toBe(true));

test("two pages hear of each change by their own names for the folder, until they stop", async () => {
  const project = await openProject();
  mkdirSync(project.at("real"));
  symlinkSync(project.at("real"), project.at("link"));
  const [one, other] = [project.openPage(), project.openPage()];
  const watchId = await watch(one, project.at("real"));
  await watch(other, project.at("link"));
  // The line feed in the name must not split the path into two on its way through the watcher.
  writeFileSync(project.at("real", "a\nb"), "");
  await heardOf(one, project.at("real", "a\nb"));
  await heardOf(other, project.at("link", "a\nb"));
  expect(one.events[0]).toMatchObject({ watchId, parentDir: project.at("real"), eventType: "rename" });

  await one.files.unwatch(watchId);
  one.events.length = 0;
  writeFileSync(project.at("real", "c"), "");
  // Once the other page has heard of the change, the empty list of the first means that it was
  // left out, not that the event is still to come.
  await heardOf(other, project.at("link", "c"));
  expect(one.events).toEqual([]);
});

test("folders that came at once, or were renamed, are watched with all that is in them", async () => {
  const project = await openProject();
  const page = project.openPage();
  await watch(page, project.root);
  // All three folders may exist before a watch on the first one is in place, so the inner ones
  // have to be found by looking into it.
  mkdirSync(project.at("new/1/2"), { recursive: true });
  await heardOf(page, project.at("new/1/2"));
  writeFileSync(project.at("new/1/2/file"), "");
  await heardOf(page, project.at("new/1/2/file"));

  page.events.length = 0;
  renameSync(project.at("new"), project.at("renamed"));
  // Nothing was written to this file; it has to be named because its path is new.
  await heardOf(page, project.at("renamed/1/2/file"));
  writeFileSync(project.at("renamed/1/2/other"), "");
  await heardOf(page, project.at("renamed/1/2/other"));
});

test("a folder that was deleted and comes back is watched again", async () => {
  const project = await openProject();
  const page = project.openPage();
  mkdirSync(project.at("a/b"), { recursive: true });
  await watch(page, project.at("a"));
  rmSync(project.at("a"), { recursive: true });
  // When the watched folder itself goes, no single path is told but a global event, which means
  // that anything may have changed.
  await vi.waitFor(() => expect(page.events.some(({ isGlobal }) => isGlobal)).toBe(true));
  mkdirSync(project.at("a/c"), { recursive: true });
  await vi.waitFor(() => {
    // The folder may be watched again only after the first attempts. Each retry writes other
    // content, so there is a fresh change to hear of.
    writeFileSync(project.at("a/c/file"), String(Math.random()));
    expect(page.events.some((event) => event.fullPath === project.at("a/c/file"))).toBe(true);
  });
});

test("packages are left out, and what happens in git is one change, wherever its folder lies", async () => {
  const project = await openProject();
  const git = (...args: string[]) => execFileSync("git", args, { cwd: project.root, stdio: "pipe" });
  git("init", "-q");
  // A linked working tree needs a commit to start from, and the name and address given here make
  // it independent of the machine's git settings.
  git("-c", "user.name=a", "-c", "user.email=a@b", "commit", "-q", "--allow-empty", "-m", "first");
  git("worktree", "add", "-q", join(project.root, "linked"));
  mkdirSync(project.at("node_modules/a"), { recursive: true });
  const [main, linked] = [project.openPage(), project.openPage()];
  await watch(main, project.root);
  await watch(linked, project.at("linked"));

  writeFileSync(project.at("node_modules/a/index.js"), "");
  // The branch is stored in the main repository's git folder, outside `linked`, yet the second
  // page must hear of it as a change to its own ".git".
  git("branch", "other");
  await heardOf(main, project.at(".git"));
  await heardOf(linked, project.at("linked", ".git"));
  const named = main.events.map(({ fullPath }) => fullPath);
  // Neither the package's file nor a path inside ".git" may appear, only the folder ".git" as a
  // whole.
  expect(named.filter((path) => path !== project.at(".git"))).toEqual([]);
});

test("what can't be watched says so", async () => {
  const project = await openProject();
  const { files } = project.openPage();
  writeFileSync(project.at("file"), "");
  expect(await files.watch(project.at("none"))).toMatchObject({ success: false, code: "ENOENT" });
  expect(await files.watch(project.at("file"))).toMatchObject({ success: false });
  expect(await files.watch(project.outside())).toMatchObject({ success: false, code: "EACCES" });
});

test.runIf(process.platform === "linux")(
  "folders that are opened and closed leave no process behind",
  async () => {
    const project = await openProject();
    const page = project.openPage();
    const children = () =>
      execFileSync("ps", ["-o", "stat=,comm=", "--ppid", String(process.pid)], { encoding: "utf8" });
    for (let time = 0; time < 3; time++) await page.files.unwatch(await watch(page, project.root));
    // A state of Z marks a child that has ended but was never waited for; the pattern looks for
    // shells among them.
    expect(children()).not.toMatch(/^Z.*sh/m);
  },
);
