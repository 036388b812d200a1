/*
 * Brings skills in from an address, a catalog, given files or an opened folder, in two steps.
 * `take` reads the source, splits it into one group for each SKILL.md, writes the readable groups
 * into a new batch folder and tells what is in them. `keep` needs the id of that batch: it sends
 * the chosen slugs to the backend and hands newly imported ones to `local`. `leave` drops a batch
 * unused. The steps share nothing but the batch on disk and its note.json, and a later `take` of
 * the same owner removes earlier batches.
 */
import { randomUUID } from "node:crypto";
import { readdir, rm } from "node:fs/promises";
import { basename, join } from "node:path";
import { type SkillRecord, SKILLS } from "#protocol/api/skills.ts";
import type {
  FailedSkill,
  KeepSkillsRequest,
  TakenSkill,
  TakenSkills,
  TakeSkillsRequest,
} from "#protocol/host/skills.ts";
import { describeSkill } from "#protocol/skills/describe.ts";
import { groupFilesBySkillMd, hasSkillMd, SKILL_MD } from "#protocol/skills/files.ts";
import { slugifySkillName } from "#protocol/skills/names.ts";
import { HostFailure } from "../core/failure.ts";
import { readJson, realPath, writePrivately } from "../core/files.ts";
import { safeName } from "../core/safeName.ts";
import type { Grants } from "../files/grants.ts";
import type { OwnRequests } from "../requests/ownRequests.ts";
import { collect, findFiles, type FoundFile, toSkillFiles } from "./collect.ts";
import { findDoubts } from "./doubts.ts";
import { type LocalSkills, replaceFolder, type SkillOwner } from "./localSkills.ts";
import { type Found, isZip, readAddress, readArchive } from "./sources.ts";

interface TakeOptions {
  grants: Pick<Grants, "find">;
  requests: Pick<OwnRequests, "call">;
  local: LocalSkills;
  loadPackage: LoadPackage;
}

/** The files of what a catalog offers, as they were announced. */
export type LoadPackage = (userId: string, id: string) => Promise<{ path: string; bytes: Uint8Array }[]>;

/** What is noted beside each batch that is laid aside. */
interface Note {
  address?: string;
  /** The names of the skills by their folders there. */
  names: Record<string, string>;
}

const MOST_SKILLS = 50;

/** The one road for all that comes from elsewhere: laid aside, looked at by the person, and only then theirs. */
export function createTaking({ grants, requests, local, loadPackage }: TakeOptions) {
  // A sibling of the folder that `local` names for this owner, so what is only laid aside never
  // lies among the skills below it.
  const asideOf = (owner: SkillOwner) => join(local.folderOfAll(owner), "..", "taken-skills");
  // `keep` and `leave` get the id from their caller, so it passes through `safeName` before it
  // becomes a step of a path that is read or removed.
  const batchOf = (owner: SkillOwner, id: string) => join(asideOf(owner), safeName(id));

  return {
    async take(owner: SkillOwner, request: TakeSkillsRequest): Promise<TakenSkills> {
      // Reading and grouping come before the removal below: a source that fails or has no SKILL.md
      // leaves the earlier batch in place.
      const { files, name, address } = await read(owner, request);
      const all = groupFilesBySkillMd(files, name);
      const groups = all.slice(0, MOST_SKILLS);
      if (groups.length === 0)
        throw new HostFailure("NO_SKILL_MD", "SKILL.md not found: there is no skill in it.");
      // whoever never answered has closed the window
      await rm(asideOf(owner), { recursive: true, force: true });
      const id = randomUUID();
      const skills: TakenSkill[] = [];
      const names: Note["names"] = {};
      for (const group of groups) {
        const collected = await collect(group.files);
        const text = collected.files.find(({ path }) => path === SKILL_MD);
        // one that can't be read is none
        if (!hasSkillMd(collected.files) || !text?.isText) continue;
        const said = describeSkill(Buffer.from(text.bytes).toString(), group.name);
        // `names` also serves as the list of taken slugs. Without `freeName`, two skills of the
        // same name would share a folder, and the second would replace the first.
        const slug = freeName(slugifySkillName(said.name), names);
        names[slug] = said.display_name;
        // after a power cut nobody asks for them any more
        await replaceFolder(join(batchOf(owner, id), slug), collected.files, { flush: false });
        skills.push({
          slug,
          name: said.display_name,
          description: said.description,
          files: collected.files.length,
          bytes: collected.totalBytes,
          skipped: collected.skipped,
          doubts: findDoubts(collected.files, slug),
        });
      }
      if (skills.length === 0) throw new HostFailure("NO_SKILL_MD", "SKILL.md not found: it can't be read.");
      // Written after all the folders, because `keep` refuses a batch without its note: one that
      // broke off halfway can't be kept.
      await writePrivately(join(batchOf(owner, id), "note.json"), { names, ...(address && { address }) });
      // Counts only the groups beyond the limit: of 53 groups `more` is 3, even if some of the
      // first 50 were skipped as unreadable.
      return { id, skills, more: all.length - groups.length };
    },

    /** Keeps skills. Answers when the backend has them, too: this computer isn't the only one to know them. */
    async keep(owner: SkillOwner, { id, slugs, agentId }: KeepSkillsRequest) {
      const batch = batchOf(owner, id);
      const note = await readJson<Note>(join(batch, "note.json"));
      if (!note)
        throw new HostFailure("NOT_FOUND", "These skills aren't laid aside any more. Choose them again.");
      const skills: SkillRecord[] = [];
      const failed: FailedSkill[] = [];
      const known: string[] = [];
      const laid = await readdir(batch);
      // A slug must be both a folder of the batch and a name in the note; others are passed over
      // without an entry in `failed`. `Object.hasOwn` keeps inherited names such as "constructor"
      // from counting.
      for (const slug of slugs.filter((each) => laid.includes(each) && Object.hasOwn(note.names, each))) {
        const { files } = await collect(await findFiles(await realPath(join(batch, slug))));
        // one by one: each may have 20 MB
        const { results } = await requests.call(owner.accountId, SKILLS.IMPORT, {
          method: "POST",
          body: {
            organization_id: owner.organizationId,
            ...(agentId && { agent_id: agentId }),
            skills: [
              {
                slug,
                name: note.names[slug]!,
                files: toSkillFiles(files),
                ...(note.address && { import_source_url: note.address }),
              },
            ],
          },
        });
        const [result] = results;
        // One skill was sent, so the first result is its answer. An "ok" without a key counts as
        // failed, because nothing could be adopted under it.
        if (result?.ok && result.skill?.skill_key) {
          skills.push(result.skill);
          const { skill_key: key, installed_version_seq: seq = 1 } = result.skill;
          // what the person has changed in it since is theirs
          if (result.already_exists) known.push(key);
          else await local.adopt(owner, key, seq, files);
        } else failed.push({ slug, code: result?.code ?? "INTERNAL_ERROR", message: result?.message ?? "" });
      }
      // After a failure the whole batch stays, so the same id can be used again. Otherwise it
      // goes, together with the skills that weren't chosen.
      if (failed.length === 0) await rm(batch, { recursive: true, force: true });
      return { skills, failed, known };
    },

    leave: (owner: SkillOwner, id: string) => rm(batchOf(owner, id), { recursive: true, force: true }),
  };

  async function read(owner: SkillOwner, request: TakeSkillsRequest): Promise<Found> {
    if ("address" in request) return readAddress(request.address);
    if ("catalogId" in request) {
      const { catalogId } = request;
      return { files: (await loadPackage(owner.accountId, catalogId)).map(asFound), name: catalogId };
    }
    if ("files" in request) {
      const [first] = request.files;
      // The first step of the first path, without its last extension: "pdf-tools/SKILL.md" gives
      // "pdf-tools", "notes.zip" gives "notes". An empty list gives "skill".
      const name = first?.path.split("/")[0]?.replace(/\.\w+$/, "") ?? "skill";
      // Only a file that comes alone is unpacked, and its bytes decide, not its name. An archive
      // among several files stays a plain file.
      if (request.files.length === 1 && first && isZip(first.bytes)) return readArchive(first.bytes, name);
      return { files: request.files.map(asFound), name };
    }
    const place = await grants.find(owner, request.folder);
    if (!place) throw new HostFailure("PERMISSION_DENIED", "Nobody has opened this folder.");
    return { files: await findFiles(place.root, place.path), name: basename(place.path) };
  }
}

/**
 * Gives bytes already in memory the shape of files found on disk. `read` answers null above the
 * limit; exactly `most` bytes still pass.
 */
const asFound = ({ path, bytes }: { path: string; bytes: Uint8Array }): FoundFile => ({
  path,
  read: async (most) => (bytes.length > most ? null : bytes),
});

/**
 * Numbers start at 2: with "pdf" and "pdf-2" taken, "pdf" becomes "pdf-3". Each try cuts the
 * wished name anew, so suffixes don't pile up, and a long name keeps room for its number.
 */
function freeName(wished: string, taken: Record<string, string>): string {
  let name = wished;
  for (let number = 2; Object.hasOwn(taken, name); number += 1) name = `${wished.slice(0, 58)}-${number}`;
  return name;
}
