import { randomUUID } from "node:crypto";
import { mkdir, readdir, rename, rm, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { type SkillPackage, SKILLS } from "#protocol/api/skills.ts";
import { normalizeSkillMd } from "#protocol/skills/frontmatter.ts";
import { isSafeSkillPath, SKILL_MD } from "#protocol/skills/files.ts";
import { skillKeyToLocalSlug } from "#protocol/skills/names.ts";
import { sha256 } from "#machine/skillBundle.ts";
import { atOnce } from "../core/atOnce.ts";
import { HostFailure } from "../core/failure.ts";
import { draftName, isFolder, readJson, realPath, writePrivately } from "../core/files.ts";
import { createQueues } from "../core/queue.ts";
import { safeName } from "../core/safeName.ts";
import type { OwnRequests } from "../requests/ownRequests.ts";
import { collect, type CollectedFile, type CollectedFiles, findFiles, hashOf } from "./collect.ts";

/** In whose name skills lie on this computer. */
export interface SkillOwner {
  accountId: string;
  organizationId: string;
}

/** What is noted of a skill's folder as it came from the backend. */
interface Installed {
  seq: number;
  hash: string;
  isOwn: boolean;
}

export interface LocalState extends CollectedFiles {
  folder: string;
  installed: Installed | null;
  /** A mark of the files as they are. */
  hash: string;
  isChanged: boolean;
}

/** How long whoever has the files here waits to hear whether there are newer ones. */
const PATIENCE_MS = 3_000;
const DOWNLOADS_AT_ONCE = 8;
const WRITES_AT_ONCE = 16;

export type LocalSkills = ReturnType<typeof createLocalSkills>;

/** The person's skills that come from the backend: their files lie here as long as the person is signed in. */
export function createLocalSkills(accounts: string, requests: Pick<OwnRequests, "call" | "download">) {
  const enqueue = createQueues();

  const folderOfAll = ({ accountId, organizationId }: SkillOwner) =>
    join(accounts, safeName(accountId), safeName(organizationId), "skills");
  /** "user:3f2a9c1b/report" lies in "3f2a9c1b/report", since two people's skills may have one name. */
  const folderOf = (owner: SkillOwner, key: string) => {
    const [mark = ""] = key.slice(key.indexOf(":") + 1).split("/");
    return join(folderOfAll(owner), safeName(mark), skillKeyToLocalSlug(key));
  };
  const local = {
    folderOfAll,
    folderOf,

    /** Texts that nobody has saved yet stand in the place of what lies on the disk. */
    async stateOf(
      owner: SkillOwner,
      key: string,
      unsaved: Record<string, string> = {},
    ): Promise<LocalState | null> {
      const named = folderOf(owner, key);
      return (await isFolder(named)) ? stateIn(await realPath(named), unsaved) : null;
    },

    /**
     * Brings a skill here, and answers its folder, with the version that the person uses unless they have changed it
     * here.
     */
    bring: (owner: SkillOwner, key: string, versionSeq?: number): Promise<string> =>
      enqueue(folderOf(owner, key), async () => {
        const state = await local.stateOf(owner, key);
        const isThere = state?.installed && (versionSeq === undefined || state.installed.seq === versionSeq);
        if (state && (isThere || state.isChanged)) return state.folder;
        return put(owner, key, await versionOf(owner, key, versionSeq ?? "used"));
      }),

    /** Takes the place of whatever lies there. */
    install: (owner: SkillOwner, key: string, versionSeq: number): Promise<string> =>
      enqueue(folderOf(owner, key), async () => {
        const version = await versionOf(owner, key, versionSeq);
        const state = await local.stateOf(owner, key);
        if (!state || state.hash !== version.bundle_sha256) return put(owner, key, version);
        await note(state.folder, version);
        return state.folder;
      }),

    /** The backend has just taken these files as a version of the person's own. */
    adopt: (owner: SkillOwner, key: string, seq: number, files: readonly CollectedFile[]): Promise<void> =>
      enqueue(folderOf(owner, key), async () => {
        const folder = folderOf(owner, key);
        const named = normalize(files, skillKeyToLocalSlug(key));
        await replaceFolder(folder, named);
        await note(folder, { version_seq: seq, bundle_sha256: hashOf(named), is_own: true });
      }),

    /** The same, with what the backend knows: changes may have become a version a moment ago. */
    async levelledStateOf(owner: SkillOwner, key: string): Promise<LocalState | null> {
      const state = await local.stateOf(owner, key);
      if (!state?.isChanged) return state;
      const used = await versionOf(owner, key, "used").catch(() => null);
      if (used?.bundle_sha256 !== state.hash) return state;
      await note(state.folder, used);
      return local.stateOf(owner, key);
    },

    /**
     * A skill as the person uses it now, perhaps since they published on another computer, with what they have changed
     * here.
     */
    async latestStateOf(owner: SkillOwner, key: string): Promise<LocalState> {
      const here = await local.levelledStateOf(owner, key);
      if (here?.isChanged) return here;
      const used = await versionOf(owner, key, "used", here ? PATIENCE_MS : undefined).catch((error) => {
        // without a connection it goes on as it lies here
        if (!here) throw error;
      });
      if (!used || used.version_seq === here?.installed?.seq) return here!;
      await local.bring(owner, key, used.version_seq);
      return (await local.stateOf(owner, key))!;
    },

    remove: (owner: SkillOwner, key: string): Promise<void> =>
      enqueue(folderOf(owner, key), async () => {
        await rm(dirname(folderOf(owner, key)), { recursive: true, force: true });
      }),
  };
  return local;

  function versionOf(owner: SkillOwner, key: string, seq: number | "used", patienceMs?: number) {
    return requests.call(owner.accountId, SKILLS.VERSION(key, String(seq)), {
      method: "GET",
      query: { organization_id: owner.organizationId },
      ...(patienceMs && { signal: AbortSignal.timeout(patienceMs) }),
    });
  }

  async function put(owner: SkillOwner, key: string, version: SkillPackage): Promise<string> {
    const files: CollectedFile[] = [];
    await atOnce(DOWNLOADS_AT_ONCE, version.files, async (file) => {
      const bytes = await requests.download(owner.accountId, file.download_url);
      if (sha256(bytes) !== file.sha256)
        throw new HostFailure("DAMAGED_DOWNLOAD", `The file ${file.path} came damaged.`);
      files.push({ path: file.path, bytes, isText: file.content_type.startsWith("text/") });
    });
    const folder = folderOf(owner, key);
    await replaceFolder(folder, files);
    await note(folder, version);
    return realPath(folder);
  }

  async function note(
    folder: string,
    { version_seq, bundle_sha256, is_own }: Pick<SkillPackage, "version_seq" | "bundle_sha256" | "is_own">,
  ) {
    const installed: Installed = { seq: version_seq, hash: bundle_sha256, isOwn: is_own };
    await writePrivately(noteOf(folder), installed);
  }
}

const noteOf = (folder: string) => join(dirname(folder), "installed.json");

async function stateIn(folder: string, unsaved: Record<string, string> = {}): Promise<LocalState> {
  const installed = await readJson<Installed>(noteOf(folder));
  const found = (await findFiles(folder)).map((file) =>
    Object.hasOwn(unsaved, file.path)
      ? { ...file, read: async () => Buffer.from(unsaved[file.path]!) }
      : file,
  );
  const collected = await collect(found);
  const files = normalize(collected.files, basename(folder));
  const hash = hashOf(files);
  return { ...collected, files, folder, installed, hash, isChanged: hash !== installed?.hash };
}

/**
 * Removes the unchanged skills of an account that signs out. What people have changed is nowhere else, and waits for
 * them.
 */
export async function removeUnchangedSkills(folderOfAll: string): Promise<void> {
  for (const mark of await readdir(folderOfAll).catch(() => new Array<string>())) {
    const folders = await readdir(join(folderOfAll, mark), { withFileTypes: true }).catch(() => []);
    const states = await Promise.all(
      folders
        .filter((each) => each.isDirectory() && !each.name.startsWith("."))
        .map(({ name }) => stateIn(join(folderOfAll, mark, name))),
    );
    if (!states.some(({ isChanged }) => isChanged))
      await rm(join(folderOfAll, mark), { recursive: true, force: true });
  }
}

/** A skill's files as the backend keeps them, so that both sides see the same text. */
function normalize(files: readonly CollectedFile[], slug: string): CollectedFile[] {
  return files.map((file) => {
    if (file.path !== SKILL_MD || !file.isText) return file;
    return { ...file, bytes: Buffer.from(normalizeSkillMd(Buffer.from(file.bytes).toString(), slug)) };
  });
}

/**
 * Whole or not at all, so that no file in it needs a draft of its own. Scripts may be run as they are. Without `flush`,
 * a power cut may leave empty files.
 */
export async function replaceFolder(
  folder: string,
  files: readonly CollectedFile[],
  { flush = true } = {},
): Promise<void> {
  const draft = join(dirname(folder), draftName(randomUUID()));
  try {
    await mkdir(draft, { recursive: true, mode: 0o700 });
    await atOnce(WRITES_AT_ONCE, files, async ({ path, bytes }) => {
      if (!isSafeSkillPath(path))
        throw new HostFailure("UNSAFE_PATH", `The file ${path} would lie elsewhere.`);
      const place = join(draft, path);
      await mkdir(dirname(place), { recursive: true, mode: 0o700 });
      const isScript = Buffer.from(bytes.subarray(0, 2)).toString() === "#!";
      await writeFile(place, bytes, { mode: isScript ? 0o700 : 0o600, flush });
    });
    await rm(folder, { recursive: true, force: true });
    await rename(draft, folder);
  } finally {
    await rm(draft, { recursive: true, force: true });
  }
}
