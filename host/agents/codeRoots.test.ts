/*
 * Binds conversations to folders of a real git repository and checks where an agent then works.
 * openBindings sets up a repository with one commit and a linked working tree, and returns the
 * operations together with a findRoot for one fixed conversation. The tests bind through the
 * operations and look at the result through findRoot, which reads the same stored files, so both
 * have to agree on the accounts folder and on whose conversation it is.
 */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { ada } from "../files/testing.ts";
import { openRepository } from "../git/testing.ts";
import { createCodeRootOperations, isCodeRoot } from "./codeRoots.ts";
import type { RunRef } from "./contracts.ts";
import { findRoot } from "./permissions/workplace.ts";

const session = { userId: ada.accountId, organizationId: "team", sessionId: "one" };

async function openBindings(owner = ada) {
  const project = await openRepository();
  project.commit({ a: "1" });
  project.shell("worktree", "add", "-q", project.at("linked"));
  const accounts = join(project.root, "..", "data", "accounts");
  const { grants } = project;
  const operations = createCodeRootOperations({
    accounts,
    grants,
    ownerOfPage: async () => owner,
    isBusy: (sessionId) => sessionId === "busy",
  });
  // The run names the repository itself as its folder, so findRoot falls back to that wherever no
  // binding holds.
  const run = { session, options: { workingDir: project.root } } as RunRef;
  return { project, accounts, ...operations, findRoot: () => findRoot({ accounts, grants }, run) };
}

test("an agent works in the working tree that its conversation was bound to, as long as that is there", async () => {
  const { project, accounts, bindSessionCodeRoot, listSessionCodeRoots, findRoot } = await openBindings();
  const linked = project.at("linked");
  expect(await findRoot()).toBe(project.root);
  const request = { sessionId: "one", rootPath: linked, branch: "linked" };
  expect(await bindSessionCodeRoot(request)).toEqual({ success: true, rootPath: linked, revision: 1 });
  // The caller's 5 is higher than the stored 1, so the next revision is 6.
  expect(await bindSessionCodeRoot({ ...request, revision: 5 })).toMatchObject({ revision: 6 });
  expect(await findRoot()).toBe(linked);
  // "two" was never bound and appears in neither list.
  expect(await listSessionCodeRoots({ sessionIds: ["one", "two"] })).toEqual({
    success: true,
    bindings: { one: { rootPath: linked, branch: "linked" } },
    gone: {},
  });
  expect([
    await isCodeRoot(accounts, ada, linked),
    await isCodeRoot(accounts, ada, project.outside()),
  ]).toEqual([true, false]);

  // The binding stays stored when its folder goes: the agent falls back to the run's own folder,
  // and the list tells the binding under `gone`.
  project.shell("worktree", "remove", linked);
  expect(await findRoot()).toBe(project.root);
  const { bindings, gone } = await listSessionCodeRoots({ sessionIds: ["one", "two"] });
  expect([bindings, gone]).toEqual([{}, { one: { rootPath: linked, branch: "linked" } }]);
});

test("a workspace that has opened a part of its repository comes back to just that", async () => {
  const ben = { ...ada, accountId: "ben" };
  const { project, bindSessionCodeRoot } = await openBindings(ben);
  const part = project.at("packages");
  mkdirSync(part);
  // The part isn't the top of its repository. It can be bound because it was opened itself.
  await project.grants.allowFolder(ben, part);
  const { success } = await bindSessionCodeRoot({ sessionId: "one", rootPath: part });
  expect(success).toBe(true);
});

// Each case passes the checks that come before its own. "a" is the committed file, "folder" is an
// ordinary folder inside the repository, and "busy" is the one conversation that isBusy knows.
test.each([
  ["invalid_session_id", " ", "."],
  ["invalid_root_path", "one", "../outside"],
  ["not_found", "one", "none"],
  ["not_a_directory", "one", "a"],
  ["not_git_worktree", "one", "folder"],
  ["session_busy", "busy", "."],
])("%s is why %j isn't bound to %s", async (reason, sessionId, path) => {
  const { project, bindSessionCodeRoot, findRoot } = await openBindings();
  mkdirSync(project.at("folder"));
  expect(await bindSessionCodeRoot({ sessionId, rootPath: project.at(path) })).toMatchObject({
    success: false,
    reason,
  });
  expect(await findRoot()).toBe(project.root);
});
