import { mkdirSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { FolderOrder, FolderQuestion } from "#protocol/api/folderQuery.ts";
import { ada } from "../files/testing.ts";
import { createOwnIndexes } from "../git/ownIndex.ts";
import { createProgramAnswers } from "../git/programs.ts";
import { createGitRunner } from "../git/run.ts";
import { openRepository } from "../git/testing.ts";
import { answerFolderQueries } from "./folderQueries.ts";

/** A workspace's folder, and how a device that asks for it is answered. */
async function openWorkspace() {
  const project = await openRepository();
  const data = join(project.root, "..", "data");
  const git = createGitRunner(
    createOwnIndexes(join(data, "far")),
    createProgramAnswers(join(data, "accounts")),
  );
  let answer: (order: FolderOrder, userId: string) => Promise<unknown>;
  answerFolderQueries({
    link: { on: (_kind, answerer) => void (answer = answerer as typeof answer) },
    grants: project.grants,
    git,
  });
  const ask = (question: FolderQuestion, changes: Partial<FolderOrder> = {}, userId = ada.accountId) =>
    answer(
      {
        organization_id: ada.organizationId!,
        working_dir: project.root,
        ...question,
        ...changes,
      } as FolderOrder,
      userId,
    );
  return { ...project, ask };
}

const listing = (path: string) => ({ action: "fs.list_dir", params: { path } }) as const;
const preview = (path: string) => ({ action: "fs.read_preview", params: { path } }) as const;
const diff = (file_path: string, staged = false) =>
  ({ action: "git.diff", params: { file_path, staged } }) as const;
const status = { action: "git.status", params: {} } as const;

test("another device sees folders, texts and pictures, and of large ones the beginning", async () => {
  const { ask, root, at, write } = await openWorkspace();
  write("src/a.ts", "let a = 1;\n");
  write("long.txt", "x".repeat(300_000));
  write("dot.png", Buffer.from([0x89, 0x50]));
  write("huge.png", Buffer.alloc(5 * 1024 * 1024 + 1));
  write("data.bin", Buffer.from([1, 0, 2]));
  expect(await ask(listing(root))).toMatchObject({
    entries: [
      { name: "src", path: at("src"), isDirectory: true },
      { name: "data.bin", size: 3, modifiedAt: expect.any(Number) },
      { name: "dot.png" },
      { name: "huge.png" },
      { name: "long.txt" },
    ],
    truncated: false,
  });
  expect(await ask(preview(at("src/a.ts")))).toMatchObject({ kind: "text", content: "let a = 1;\n" });
  expect(await ask(preview(at("long.txt")))).toMatchObject({ kind: "text", truncated: true, size: 300_000 });
  expect(await ask(preview(at("dot.png")))).toMatchObject({ kind: "image", content: "iVA=" });
  expect(await ask(preview(at("huge.png")))).toMatchObject({ kind: "image", content: "", truncated: true });
  expect(await ask(preview(at("data.bin")))).toMatchObject({ kind: "binary", content: "" });
});

test("nothing is answered that lies elsewhere, holds keys, or belongs to somebody else", async () => {
  const { ask, grants, root, at, outside, write } = await openWorkspace();
  write(".env", "TOKEN=1");
  write("notes.txt", "");
  writeFileSync(outside("secret.txt"), "secret");
  symlinkSync(outside("secret.txt"), at("way.txt"));
  symlinkSync(at(".env"), at("harmless.txt"));
  const neighbour = join(root, "..", "neighbour");
  mkdirSync(neighbour);
  await grants.allowFolder(ada, neighbour);

  const refused: [FolderQuestion, Partial<FolderOrder>?, string?][] = [
    [preview(outside("secret.txt"))],
    [preview(at("way.txt"))],
    [preview(at("harmless.txt"))],
    [preview(at(".env"))],
    [preview(at(".git/config"))],
    [listing(at(".git"))],
    [listing(at("..", "outside"))],
    [listing("notes.txt")],
    [preview(at("gone.txt"))],
    // open as well, but not this workspace's
    [listing(neighbour)],
    [listing(root), { organization_id: "other" }],
    [listing(root), {}, "bob"],
    // the backend may say anything of where a workspace lies
    [listing(outside()), { working_dir: outside() }],
    [status, { working_dir: "/" }],
  ];
  for (const [question, changes, userId] of refused)
    await expect(ask(question, changes, userId), JSON.stringify([question, changes])).rejects.toMatchObject({
      code: "PATH_DENIED",
    });

  await grants.forget(ada, root);
  await expect(ask(listing(root))).rejects.toMatchObject({ code: "PATH_DENIED" });
});

test("the status tells what is staged and what isn't, and a change shows without the keys beside it", async () => {
  const { ask, at, commit, shell, write } = await openWorkspace();
  expect(await ask(status)).toMatchObject({ is_repo: true, is_dirty: false, total_file_count: 0 });
  commit({ "conf/app.txt": "one\n", "conf/.env": "TOKEN=1\n", old: "1\n2\n3\n4\n" });
  write("conf/app.txt", "one\ntwo\n");
  shell("add", "-A");
  shell("mv", "old", "neu und anders");
  write("conf/app.txt", "two\n");
  write("conf/.env", "TOKEN=2\n");
  write("new.txt", "new\n");
  expect(await ask(status)).toEqual({
    is_repo: true,
    is_dirty: true,
    branch: "main",
    ahead_count: 0,
    behind_count: 0,
    staged_lines_added: 1,
    staged_lines_removed: 0,
    unstaged_lines_added: 1,
    unstaged_lines_removed: 2,
    total_file_count: 5,
    files: expect.arrayContaining([
      { path: "conf/app.txt", status: "M", is_staged: true, lines_added: 1, lines_removed: 0 },
      { path: "conf/app.txt", status: "M", is_staged: false, lines_added: 0, lines_removed: 1 },
      { path: "neu und anders", status: "R", is_staged: true, lines_added: 0, lines_removed: 0 },
      { path: "new.txt", status: "?", is_staged: false },
    ]),
  });
  const staged = (await ask(diff("conf/app.txt", true))) as { diff: string };
  expect(staged.diff).toContain("+two");
  expect(((await ask(diff("conf/app.txt"))) as { diff: string }).diff).toContain("-one");
  for (const closed of ["conf/.env", "conf", ".", "../outside"])
    expect(await ask(diff(closed)), closed).toEqual({ diff: "" });

  rmSync(at(".git"), { recursive: true });
  expect(await ask(status)).toMatchObject({ is_repo: false });
});
