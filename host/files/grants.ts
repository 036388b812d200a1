import { mkdir } from "node:fs/promises";
import { basename, dirname, isAbsolute, join, parse, resolve } from "node:path";
import type { KnownFolder } from "#protocol/host/folders.ts";
import { messageOf } from "../core/failure.ts";
import { isFolder, isInside, readJson, realPath, writePrivately } from "../core/files.ts";
import { createQueues } from "../core/queue.ts";
import { neverCounts } from "../core/neverCounts.ts";
import { isSame, nameOwnFolder, type Owner } from "./owner.ts";
import { findRepository, type Repository } from "./repository.ts";
import { safeName } from "../core/safeName.ts";
import { isClosedShare, openShare } from "../core/shares.ts";

/** A real path, and the folder that counts in which it lies: what the functions for files below a folder take. */
export interface Place {
  root: string;
  path: string;
}

interface Answer extends Owner {
  folder: string;
  isAllowed: boolean;
  /** ISO 8601. */
  answeredAt?: string;
  /**
   * The folder's repository as it was when the person chose the folder: what programs do there later opens nothing
   * more.
   */
  repository?: Repository;
}

interface ChosenFile {
  accountId: string;
  path: string;
}

interface Stored {
  /** What the person answered about folders, by choosing them or when asked. */
  answers: Answer[];
  /** The owners of the folders that Norvane makes for agents, by their names. */
  own: Record<string, Owner>;
  /** Single files that the person chose, wherever they lie. */
  files: ChosenFile[];
}

export interface GrantOptions {
  file: string;
  /** Where the folders of agents are made. */
  agentFolders: string;
  /** The installation's data folder. */
  ownData: string;
}

/**
 * The folders in which Norvane may work: those that the person chose on this device, and those it made for agents
 * itself, each for one account in one organisation. Names in messages, downloads and workspaces come from others
 * and open nothing.
 */
export function createGrants({ file, agentFolders, ownData }: GrantOptions) {
  for (const own of [agentFolders, ownData]) openShare(own);
  /** Files that were chosen in this run of the host: they count to its end, whatever shows them. */
  const chosen = new Set<string>();
  /** Questions that some window has put before the person. */
  const asked = new Set<string>();
  const enqueue = createQueues();
  let reading: Promise<Stored> | undefined;
  const read = () => (reading ??= readJson<Partial<Stored>>(file).then(complete));

  /** Changes what is stored, one change after the other; what can't be stored doesn't count. */
  const change = (apply: (stored: Stored) => Stored | Promise<Stored>) =>
    enqueue(file, async () => {
      const next = await apply(await read());
      await writePrivately(file, next);
      reading = Promise.resolve(next);
    });

  async function answer(owner: Owner, path: string, isAllowed: boolean): Promise<boolean> {
    if (isAllowed) openShare(path);
    const folder = await realPath(path);
    if (isAllowed && (await neverCounts(folder, ownData))) return false;
    const around = isAllowed ? await findRepository(folder, parse(folder).root) : null;
    const repository = around && !(await neverCounts(around.folder, ownData)) ? around : undefined;
    await change(({ answers, ...rest }) => ({
      ...rest,
      answers: [
        ...answers.filter((known) => !isAbout(known, owner, folder)),
        {
          ...owner,
          folder,
          isAllowed,
          answeredAt: new Date().toISOString(),
          ...(repository && { repository }),
        },
      ],
    }));
    return true;
  }

  async function foldersOf(owner: Owner): Promise<string[]> {
    const { answers, own } = await read();
    const ownFolders = Object.keys(own).filter((name) => isSame(own[name]!, owner));
    const parent = await realPath(agentFolders);
    return [
      ...answers.filter((known) => known.isAllowed && isSame(known, owner)).map(({ folder }) => folder),
      ...ownFolders.map((name) => join(parent, name)),
    ];
  }

  const grants = {
    /** Every folder that counts there. */
    foldersOf,

    /** Opens a folder for good: projects stay where they were opened. False for one that never counts, see below. */
    allowFolder: (owner: Owner, path: string) => answer(owner, path, true),
    refuseFolder: (owner: Owner, path: string) => answer(owner, path, false),

    async allowFile({ accountId }: Owner, path: string) {
      openShare(path);
      const file = { accountId, path: await realPath(path) };
      chosen.add(keyOfFile(file));
      // on a full disk it counts for this run alone
      await change((stored) => ({ ...stored, files: [...stored.files.filter(isOther(file)), file] })).catch(
        (error) => console.warn("[folders] a chosen file can't be kept:", messageOf(error)),
      );
    },

    /** Closes the single files of earlier runs that no tab shows any more. */
    async keepFiles(accountId: string, shown: readonly string[]) {
      const paths = await Promise.all(shown.map(realPath));
      const isKept = (file: ChosenFile) =>
        file.accountId !== accountId || chosen.has(keyOfFile(file)) || paths.includes(file.path);
      const { files } = await read();
      if (!files.every(isKept)) await change((stored) => ({ ...stored, files: stored.files.filter(isKept) }));
    },

    /** The place of `path` when Norvane may work there, else nothing. */
    async find(owner: Owner, path: string): Promise<Place | null> {
      // which says what may be looked up
      await read();
      const target = await realPath(path);
      if (isInside(await realPath(ownData), target)) return null;
      const root = (await foldersOf(owner)).find((folder) => isInside(folder, target));
      if (root) return { root, path: target };
      const { files } = await read();
      const file = { accountId: owner.accountId, path: target };
      const isChosen = chosen.has(keyOfFile(file)) || !files.every(isOther(file));
      return isChosen ? { root: dirname(target), path: target } : null;
    },

    /** The place of what has this name, where that is a link as well: to be moved or removed itself. */
    async findEntry(owner: Owner, path: string): Promise<Place | null> {
      const full = resolve(path);
      const folder = full !== dirname(full) && (await grants.find(owner, dirname(full)));
      if (!folder) return null;
      const entry = join(folder.path, basename(full));
      return isInside(entry, await realPath(ownData)) ? null : { root: folder.root, path: entry };
    },

    /** When the person opened the folder, or one around it; empty for one of Norvane's own. */
    async openedAt(owner: Owner, folder: string): Promise<string> {
      const { answers } = await read();
      const chosen = answers.find(
        (known) => known.isAllowed && isSame(known, owner) && isInside(known.folder, folder),
      );
      return chosen?.answeredAt ?? "";
    },

    /**
     * The repository around a folder that counts, without which git finds nothing there; nothing for one that is a
     * repository itself.
     */
    async repositoryAround(owner: Owner, folder: string): Promise<Repository | null> {
      const { answers } = await read();
      const chosen = answers.find(
        (known) => known.isAllowed && isSame(known, owner) && isInside(known.folder, folder),
      );
      if (!chosen) return null;
      return (
        (folder !== chosen.folder && (await findRepository(folder, chosen.folder))) ||
        chosen.repository ||
        null
      );
    },

    /**
     * A workspace says where it works. That opens nothing; answers whether to ask the person about it, which is due
     * once for a folder that is there, could count, and that nobody has answered about.
     */
    async isQuestion(owner: Owner, path: string): Promise<boolean> {
      if (!isAbsolute(path)) return false;
      const folder = await realPath(path);
      await nameOrganization(owner, folder);
      const { answers } = await read();
      const question = questionOf(owner, folder);
      if (asked.has(question) || answers.some((known) => isAbout(known, owner, folder))) return false;
      if ((await grants.find(owner, folder)) || !(isClosedShare(folder) || (await isFolder(folder))))
        return false;
      if (await neverCounts(folder, ownData)) return false;
      asked.add(question);
      return true;
    },

    /** What the person answered, in all organisations. */
    async list(accountId: string): Promise<KnownFolder[]> {
      const { answers } = await read();
      return answers
        .filter((known) => known.accountId === accountId)
        .map(({ folder, organizationId, isAllowed }) => ({ folder, organizationId, isAllowed }));
    },

    /** Takes an answer back: the folder is as unknown as before it. */
    async forget(owner: Owner, folder: string) {
      asked.delete(questionOf(owner, folder));
      await change(({ answers, ...rest }) => ({
        ...rest,
        answers: answers.filter((known) => !isAbout(known, owner, folder)),
      }));
    },

    /** Where a space has a folder of its own, or will have it. */
    async ownFolder(owner: Owner, organizationName: string, spaceName: string): Promise<string> {
      let name = "";
      await change(async ({ own, ...rest }) => {
        name = await nameOwnFolder(agentFolders, own, owner, safeName(organizationName));
        return { ...rest, own: { ...own, [name]: owner } };
      });
      return join(agentFolders, name, safeName(spaceName));
    },

    async makeOwnFolder(owner: Owner, organizationName: string, spaceName: string): Promise<string> {
      const path = await grants.ownFolder(owner, organizationName, spaceName);
      await mkdir(path, { recursive: true });
      return path;
    },
  };
  return grants;

  /** The folder of a new organisation is made before the organisation, and gets its id once somebody works there. */
  async function nameOrganization(owner: Owner, folder: string) {
    const parent = await realPath(agentFolders);
    const { own } = await read();
    const unnamed = { ...owner, organizationId: null };
    const name = Object.keys(own).find(
      (candidate) => isSame(own[candidate]!, unnamed) && isInside(join(parent, candidate), folder),
    );
    if (name && owner.organizationId)
      await change((stored) => ({ ...stored, own: { ...stored.own, [name]: owner } }));
  }
}

export type { Owner };
export type Grants = ReturnType<typeof createGrants>;

/** Lists from before folders had owners hold nothing that could still count. */
function complete(stored: Partial<Stored> | null): Stored {
  const { answers = [], own = {}, files = [] } = stored ?? {};
  for (const { folder, isAllowed } of answers) if (isAllowed) openShare(folder);
  for (const { path } of files) openShare(path);
  return { answers, own, files };
}

const keyOfFile = ({ accountId, path }: ChosenFile) => JSON.stringify([accountId, path]);

const isOther = (file: ChosenFile) => (other: ChosenFile) => keyOfFile(other) !== keyOfFile(file);

const isAbout = (answer: Answer, owner: Owner, folder: string) =>
  answer.folder === folder && isSame(answer, owner);

const questionOf = ({ accountId, organizationId }: Owner, folder: string) =>
  JSON.stringify([accountId, organizationId, folder]);
