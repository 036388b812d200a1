/*
 * Works out how files go back to what they held before an agent's steps, and stores what those
 * moves would replace. Planning first gathers the present files, the earlier contents still in the
 * store and the folders that are granted, then lets planRewind decide from these lookups. If files
 * turn out to have been changed by others, their texts are read and the whole plan is made again,
 * and merged texts are stored before it is returned. Texts pass through the store, by folder and
 * blob, which history and this code share.
 */
import { isUtf8 } from "node:buffer";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import type { LeftFile } from "#protocol/agent/timeline.ts";
import { checkFolders, isSameFile, type Kept, readNow } from "../../checkpoints/contents.ts";
import { atOnce } from "../../core/atOnce.ts";
import type { Grants } from "../../files/grants.ts";
import type { FileKeeper, SessionRef } from "../contracts.ts";
import type { AllowanceStore } from "../permissions/allowances.ts";
import type { FileHistory } from "./fileHistory.ts";
import { type FilesNow, type PlannedFile, planRewind } from "./planRewind.ts";
import { putBack } from "./putBack.ts";
import type { FileStep } from "./steps.ts";

interface FileKeeperOptions {
  history: FileHistory;
  grants: Grants;
  allowances: AllowanceStore;
}

/**
 * Besides limiting how many reads overlap, this is the interval at which readAll lets other work
 * run.
 */
const READ_AT_ONCE = 64;
const KEEP_AT_ONCE = 8;
/** How large a text may be: nobody reads more at once. */
const MAX_TEXT_BYTES = 32 * 1024 * 1024;

export function createFileKeeper({ history, grants, allowances }: FileKeeperOptions): FileKeeper {
  const { contents } = history;
  return {
    steps: history.steps,
    add: history.add,
    followFolder: history.followFolder,
    keepState: history.keepState,

    async plan(session, steps, { unsaved = [], unsavedTexts = {}, leave = [] }) {
      const folders = [...new Set(steps.map(({ folder }) => folder))];
      const [now, kept, open] = await Promise.all([
        readAll(steps),
        Promise.all(folders.map(async (folder) => [folder, await keptOf(folder, steps)] as const)),
        findOpen(session, folders),
      ]);
      const keptIn = new Map(kept);
      const files: FilesNow = {
        now: (file) => now.get(file) ?? null,
        isKept: (folder, blob) => keptIn.get(folder)?.has(blob) === true,
        // The first pass goes without texts, so that no content is read unless a file turns out to
        // be changed by others.
        textOf: () => undefined,
        isOpen: (folder) => open.has(folder),
        isUnsaved: (file) => unsaved.includes(file),
        unsavedText: (file) => unsavedTexts[file],
        isLeftOut: (file) => leave.includes(file),
      };
      const planned = planRewind(steps, files);
      // A merge needs a text on both sides, so files that are gone now or would be deleted keep
      // their reason. The prefix covers both changed_since and changed_between.
      const mixed = planned.filter(({ reason, now, to }) => now && to && reason?.startsWith("changed"));
      if (mixed.length === 0) return planned;
      const texts = await readMixed(mixed, steps);
      // A null, for content that is no text or did not fit, becomes undefined here, the same as a
      // blob that was not found.
      const textOf = (folder: string, blob: string) => texts.get(folder)?.get(blob) ?? undefined;
      const again = planRewind(steps, { ...files, textOf });
      // A merged text may be content that no step has recorded, so it goes into the store before
      // anybody can act on the plan.
      await atOnce(KEEP_AT_ONCE, again, async ({ folder, text }) => {
        if (text !== undefined) await contents.keepText(folder, text);
      });
      return again;
    },

    async keep(moves) {
      const staying = new Array<LeftFile>();
      for (const [folder, own] of Map.groupBy(moves, (move) => move.folder)) {
        // A move whose from is null expects no file at its path, so there is no content to store
        // or compare.
        const there = own.flatMap(({ path, from }) => (from ? [{ path, from }] : []));
        const { files, leftOut } = await contents.keep(
          folder,
          there.map(({ path }) => path),
        );
        const isLeftOut = new Set(leftOut);
        // a full disk takes in nothing more, but mostly the content has been there since the agent wrote it
        const held = await contents.sizes(
          folder,
          there.flatMap(({ path, from }) => (isLeftOut.has(path) ? [from.blob] : [])),
        );
        for (const { path, from } of there) {
          // A file that could not be taken in passes if the store already holds its from blob,
          // else it stays as not_kept. A file that was taken in must still equal from: if the plan
          // saw blob 2 and the store just took in 3, it stays as changed_since.
          if (isLeftOut.has(path) ? held.has(from.blob) : isSameFile(files.get(path) ?? null, from)) continue;
          staying.push({
            path: join(folder, path),
            reason: isLeftOut.has(path) ? "not_kept" : "changed_since",
          });
        }
      }
      return staying;
    },

    move: (moves) => putBack(contents, moves),

    readTexts,
    forgetAnswers: allowances.forgetSince,
  };

  async function readTexts(folder: string, files: readonly (Kept | null)[]) {
    const blobs = files.flatMap((file) => file?.blob || []);
    const sizes = await contents.sizes(folder, blobs).catch(() => new Map<string, number>());
    const texts = new Map<string, string | null>([...sizes.keys()].map((blob) => [blob, null]));
    let room = MAX_TEXT_BYTES;
    // The room is shared and is reduced even by a blob that doesn't fit. Sizes of 20, 15 and 1 MiB
    // take it from 32 to 12, -3 and -4, so the first alone is read and the others stay null.
    const fitting = [...sizes].flatMap(([blob, size]) => ((room -= size) >= 0 ? [blob] : []));
    // Content with invalid UTF-8 or a zero byte keeps its null, so binary files are not merged as
    // lines.
    for (const [blob, content] of await contents.read(folder, fitting))
      if (isUtf8(content) && !content.includes(0)) texts.set(blob, content.toString());
    return texts;
  }

  /** The texts of files in which others have written beside an agent: as they are, and as it found and left them. */
  async function readMixed(mixed: readonly PlannedFile[], steps: readonly FileStep[]) {
    const texts = new Map<string, Map<string, string | null>>();
    for (const [folder, own] of Map.groupBy(mixed, (file) => file.folder)) {
      const paths = new Set(own.map(({ path }) => path));
      const changes = steps
        .filter((step) => step.folder === folder)
        .flatMap((step) => step.changes.filter(({ path }) => paths.has(path)));
      // readTexts reads from the store and not from the disk, so the present contents must be
      // taken in first. If that fails, planning goes on with whatever texts the store has.
      await contents.keep(folder, [...paths]).catch(() => undefined);
      const sides = changes.flatMap(({ before, after }) => [before, after]);
      texts.set(folder, await readTexts(folder, [...own.map(({ now }) => now), ...sides]));
    }
    return texts;
  }

  /** Which of the contents that would come back are still kept. */
  async function keptOf(folder: string, steps: readonly FileStep[]): Promise<ReadonlyMap<string, number>> {
    // The first before of each path counts, as that is where a rewind ends: after 1 to 2 and 2 to
    // 3, blob 1 alone is looked up. Asking has() lets a null, for a file the agent made, hold its
    // place against later steps.
    const before = new Map<string, Kept | null>();
    for (const { changes } of steps.filter((step) => step.folder === folder))
      for (const change of changes) if (!before.has(change.path)) before.set(change.path, change.before);
    const blobs = [...before.values()].flatMap((kept) => kept?.blob ?? []);
    // the folder may be gone
    return contents.sizes(folder, blobs).catch(() => new Map<string, number>());
  }

  async function findOpen({ userId, organizationId }: SessionRef, folders: readonly string[]) {
    const places = await Promise.all(
      folders.map((folder) => grants.find({ accountId: userId, organizationId }, folder)),
    );
    // The grant must be for this very path; one that is found but names another folder doesn't
    // open it.
    return new Set(folders.filter((folder, index) => places[index]?.path === folder));
  }
}

/** The texts of these steps' files, by whole path. */
async function readAll(steps: readonly FileStep[]): Promise<Map<string, Kept | null>> {
  // Keyed by whole path, so a file that several steps changed is read once.
  const places = new Map(
    steps.flatMap(({ folder, changes }) =>
      changes.map(({ path }) => [join(folder, path), { folder, path }] as const),
    ),
  );
  const isFolderReal = checkFolders();
  const now = new Map<string, Kept | null>();
  await atOnce(READ_AT_ONCE, [...places], async ([file, { folder, path }]) => {
    // others get their turn in between
    if (now.size % READ_AT_ONCE === 0) await setImmediate();
    now.set(file, await readNow(folder, path, isFolderReal));
  });
  return now;
}
