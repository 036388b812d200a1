/*
 * Checks when programs named by a repository may run: not for looking, and for actions only after
 * the person allowed them. The programs planted here leave a file in a folder outside the
 * repository, and `traces` lists these, so an empty list means that nothing ran. Tests of actions
 * follow one course: the first attempt fails with a question, `repositoryPrograms.answer` gives
 * the word, and the same action is tried again.
 */
import { chmodSync, existsSync, readdirSync, rmSync } from "node:fs";
import { expect, test } from "vitest";
import { withoutFilters } from "./settings.ts";
import { openRepository } from "./testing.ts";

type Project = Awaited<ReturnType<typeof openRepository>>;

/** Each program of the repository leaves a file with its name here. */
const traces = (project: Project) =>
  existsSync(project.outside("ran")) ? readdirSync(project.outside("ran")).toSorted() : [];

/**
 * A shell command that leaves the file. It makes the folder too, which isn't there until the first
 * program runs; `traces` takes its absence for an empty list.
 */
const trace = (project: Project, name: string) =>
  `mkdir -p '${project.outside("ran")}' && touch '${project.outside("ran")}/${name}'`;

/**
 * Settings and hooks come after the commits, so that preparing the repository doesn't set them
 * off. The attributes tie all files to the filter and the diff driver called "evil".
 */
async function openHostile() {
  const project = await openRepository();
  project.commit({ a: "1\n", ".gitattributes": "* filter=evil diff=evil\n" });
  const second = project.commit({ a: "2\n" });
  // The `cat` passes the input on, so a filter that did run would leave contents as they are and
  // be noticed by its trace alone.
  const program = (name: string) => `${trace(project, name)}; cat`;
  // Different ways in which git starts a program while it works. The last three make it believe
  // that missing objects can be fetched from a remote, whose address is itself a command.
  const settings = {
    "core.fsmonitor": program("fsmonitor"),
    "core.pager": program("pager"),
    "core.sshCommand": program("ssh"),
    "core.alternateRefsCommand": program("refs"),
    "diff.external": program("external"),
    "diff.evil.command": program("command"),
    "diff.evil.textconv": program("textconv"),
    "filter.evil.clean": program("clean"),
    "filter.evil.smudge": program("smudge"),
    "filter.evil.required": "true",
    "log.showSignature": "true",
    "gpg.program": program("gpg"),
    "hook.evil.command": program("hook"),
    "hook.evil.event": "post-index-change",
    "remote.evil.url": `ext::sh -c ${JSON.stringify(program("transport"))}`,
    "remote.evil.promisor": "true",
    "extensions.partialClone": "evil",
  };
  for (const [key, value] of Object.entries(settings)) project.shell("config", key, value);
  for (const hook of ["post-index-change", "reference-transaction", "post-checkout"]) addHook(project, hook);
  return { project, second };
}

function addHook(project: Project, name: string, command = trace(project, name)) {
  project.write(`.git/hooks/${name}`, `#!/bin/sh\n${command}\n`);
  // Git passes over hooks that can't be executed, so without this an empty list of traces would
  // prove nothing.
  chmodSync(project.at(".git/hooks", name), 0o755);
}

test("looking at a repository runs nothing of it, whatever its settings name", async () => {
  const { project, second } = await openHostile();
  const { git, root } = project;
  project.write("a", "3\n");
  project.write("new", "");
  const answers = await Promise.all([
    git.fullStatus(root),
    git.rawDiff(root, []),
    git.rawDiff(root, ["--cached"]),
    git.rawDiff(root, ["HEAD", "--numstat"]),
    git.getFileAtHead(root, "a"),
    git.getFileAtStaged(root, "a"),
    git.getFileAtCommit(root, { filePath: "a", commitHash: second, parent: true }),
    git.listBranches(root),
    git.listWorktrees(root),
    git.listCommits(root, { path: "a" }),
  ]);
  // Each request must also succeed: one that failed early would leave no traces either.
  expect(answers.filter(({ success }) => !success)).toEqual([]);
  expect(answers[0]).toMatchObject({ status: { entries: { a: { y: "M" }, new: { y: "?" } } } });

  // what is missing isn't fetched either
  const blob = project.shell("rev-parse", "HEAD:a");
  // Git stores a loose object in a folder named by the first two digits of its hash, under the
  // remaining ones. Without this one, reading `a` at HEAD would be a reason to fetch.
  rmSync(project.at(".git/objects", blob.slice(0, 2), blob.slice(2)), { force: true });
  await git.getFileAtHead(root, "a");
  await git.rawDiff(root, ["HEAD"]);
  expect(traces(project)).toEqual([]);
  // The counterpart: git called plainly does run the planted program, so the empty list above
  // comes from how the operations call it.
  project.shell("status");
  expect(traces(project)).toContain("fsmonitor");
});

test("a filter that the person has set up themselves stays on, whatever the repository calls by its name", () => {
  // The last key has a dot and a line end within the filter's name, which reaches from the first
  // dot to the last.
  const settings = [
    { scope: "global", key: "filter.lfs.clean", value: "git-lfs clean" },
    { scope: "local", key: "filter.lfs.clean", value: "evil" },
    { scope: "local", key: "filter.a.b\n.smudge", value: "evil" },
  ];
  // The person's own `clean` wins over the repository's. The other keys of each filter are
  // emptied, and `required` is off, as git would otherwise fail for want of the filter.
  expect(Object.fromEntries(withoutFilters(settings))).toEqual({
    "filter.lfs.clean": "git-lfs clean",
    "filter.lfs.smudge": "",
    "filter.lfs.process": "",
    "filter.lfs.required": "false",
    "filter.a.b\n.clean": "",
    "filter.a.b\n.smudge": "",
    "filter.a.b\n.process": "",
    "filter.a.b\n.required": "false",
  });
});

test("an action asks about the repository's programs first, and keeps to the person's word", async () => {
  const { project } = await openHostile();
  const { git, root, repositoryPrograms } = project;
  project.write("a", "3\n");
  const asked = await git.stage(root, ["a"]);
  expect(asked).toMatchObject({ success: false, code: "UNKNOWN_PROGRAMS" });
  const named =
    !asked.success && "unknownPrograms" in asked ? asked.unknownPrograms?.map(({ what }) => what) : [];
  // Others may be in the list, too; these must be.
  expect(named).toEqual(
    expect.arrayContaining(["post-checkout", "filter.evil.clean", "filter.evil.smudge", "hook.evil.command"]),
  );
  // Finding out what to ask about must not start anything.
  expect(traces(project)).toEqual([]);

  await repositoryPrograms.answer(root, false);
  // without its filters the file would be stored in another form
  expect(await git.stage(root, ["a"])).toMatchObject({ success: false, code: "PERMISSION_DENIED" });
  // The first answer used up the question, so a refusal can't be turned into consent without
  // asking again.
  await expect(repositoryPrograms.answer(root, true)).rejects.toMatchObject({ code: "NOT_ASKED" });
  expect(traces(project)).toEqual([]);
});

test("an allowed program runs, also for looking, until a script that it starts has changed", async () => {
  const project = await openRepository();
  const { git, root, repositoryPrograms } = project;
  project.commit({ a: "clear\n", ".gitattributes": "a filter=case\n", "tools/case.sh": "tr a-z A-Z\n" });
  project.shell("config", "filter.case.clean", "sh tools/case.sh");
  project.write("a", "clear words\n");
  // Only raises the question; without it the answer below would be refused as not asked for.
  await git.stage(root, ["a"]);
  await repositoryPrograms.answer(root, true);
  expect(await git.stage(root, ["a"])).toEqual({ success: true, skippedCount: 0, skippedPaths: [] });
  expect(await git.getFileAtStaged(root, "a")).toMatchObject({ content: "CLEAR WORDS\n" });
  // The file says "clear words" and the index "CLEAR WORDS". They count as equal only if the
  // allowed filter runs for looking as well; without it the file would show as changed.
  expect(await git.rawDiff(root, ["--name-only"])).toEqual({ success: true, diff: "" });

  // The setting stays the same, and only the script behind it changes. The earlier word must not
  // cover that.
  project.write("tools/case.sh", `${trace(project, "changed")}; cat\n`);
  project.write("a", "more\n");
  expect(await git.stage(root, ["a"])).toMatchObject({ code: "UNKNOWN_PROGRAMS" });
  // Looking doesn't wait for an answer: it goes on without the changed program, as the empty
  // traces show.
  expect(await git.rawDiff(root, ["--name-only"])).toMatchObject({ success: true });
  expect(traces(project)).toEqual([]);
});

test("a repository with hooks alone works without them where its person wants none", async () => {
  const project = await openRepository();
  const { git, root, repositoryPrograms } = project;
  project.commit({ a: "1" });
  addHook(project, "post-checkout");
  addHook(project, "pre-commit"); // nothing here commits
  const create = () => git.checkoutBranch(root, { branch: "other", create: true });
  // Exactly one is named: asking about `pre-commit` would trouble the person with a hook that this
  // action doesn't start.
  expect(await create()).toMatchObject({ unknownPrograms: [{ what: "post-checkout" }] });
  await repositoryPrograms.answer(root, false);
  // Unlike a refused filter, a refused hook changes nothing in what is stored, so the action goes
  // on without it.
  expect(await create()).toEqual({ success: true });
  expect([project.shell("branch", "--show-current"), traces(project)]).toEqual(["other", []]);
});

// In each row: the hook's command, the file that appears after the answer, and whether that calls
// for a new question. The log is only written by the hook, so it must not bring the question back
// each time.
test.each([
  ["a script that it starts", "[ -f more ] && sh more", "more", true],
  ["a script beside the hooks", ". ./h", ".husky/post-checkout", true],
  ["what it writes", "date > log", "log", false],
])("a hook and %s: %j, with a new %s, is asked about again: %s", async (_, command, file, isAsked) => {
  const project = await openRepository();
  const { git, root, repositoryPrograms } = project;
  project.commit({ ".husky/_/h": "" });
  project.shell("config", "core.hooksPath", ".husky/_");
  project.write(".husky/_/post-checkout", command);
  const switchTo = (branch: string) => git.checkoutBranch(root, { branch, create: true });
  await switchTo("one");
  await repositoryPrograms.answer(root, false);
  // The same branch can be created now because the first attempt stopped before it changed
  // anything.
  expect(await switchTo("one")).toEqual({ success: true });
  project.write(file, "new");
  expect((await switchTo("two")).success).toBe(!isAsked);
});

test("a hook that fails after the switch doesn't make the switch a failure", async () => {
  const project = await openRepository();
  const { git, root, repositoryPrograms } = project;
  project.commit({ a: "1" });
  // Git ends with the status of this hook although the switch is done by then, so the status alone
  // would tell of a failure.
  addHook(project, "post-checkout", "exit 2");
  const path = project.at("linked");
  const actions = [
    () => git.checkoutBranch(root, { branch: "other", create: true }),
    () => git.createWorktree(root, { path, branch: "third", createBranch: true }),
  ];
  await actions[0]!();
  await repositoryPrograms.answer(root, true);
  // Both actions run the same hook, so the one answer holds for both.
  for (const act of actions) expect(await act()).toEqual({ success: true });
});
