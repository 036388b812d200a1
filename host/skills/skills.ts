/*
 * Answers what pages ask about skills and routes each question by the skill's key. Keys that begin
 * with user: belong to the backend and have a copy on this computer, which local manages; other
 * keys name built-in skills or folders in a workspace, which are read where they lie and can't be
 * changed. An operation first settles the owner, then gets files through filesOf or a writable
 * place through changeable. Before install or remove touches changed files, keepChanges sends them
 * to the backend. Operations that alter files end by telling the follower.
 */
import { join } from "node:path";
import { SKILLS } from "#protocol/api/skills.ts";
import { WORKSPACE } from "#protocol/api/workspace.ts";
import type { LocalSkill, SkillFileContent, SkillOperations, SkillRef } from "#protocol/host/skills.ts";
import { isIgnoredInSkill, isSafeSkillPath, SKILL_MD } from "#protocol/skills/files.ts";
import { parseSkillFrontmatter } from "#protocol/skills/frontmatter.ts";
import { builtInSkills } from "#machine/builtInSkills.ts";
import { HostFailure } from "../core/failure.ts";
import { realPath } from "../core/files.ts";
import type { Grants, Place } from "../files/grants.ts";
import { removeInside, writeInside } from "../files/inside.ts";
import type { OwnRequests } from "../requests/ownRequests.ts";
import { createApprovedTexts } from "./approvedTexts.ts";
import { collect, type CollectedFile, type CollectedFiles, findFiles, toSkillFiles } from "./collect.ts";
import { createFollower } from "./follow.ts";
import { createLocalSkills, type LocalState, type SkillOwner } from "./localSkills.ts";
import { createOffers, THIS_COMPUTER } from "./offers.ts";
import { createTaking, type LoadPackage } from "./takeSkills.ts";
import { readWorkspaceSkill, scanWorkspace, wayOfWorkspaceSkill } from "./workspaceSkills.ts";

export interface SkillOptions {
  /** The folder below which each account has its own. */
  accounts: string;
  /**
   * Decides whether a workspace's folder may be opened; without a grant the workspace counts as
   * having no skills.
   */
  grants: Pick<Grants, "find">;
  requests: Pick<OwnRequests, "call" | "download">;
  /**
   * When left out, a loader that finds nothing takes its place.
   */
  loadPackage?: LoadPackage;
  /** Files of somebody's skills have changed. */
  onChanged(owner: SkillOwner): void;
}

export type Skills = ReturnType<typeof createSkills>;

/** The skills of this computer, for pages and for agents. */
export function createSkills({
  accounts,
  grants,
  requests,
  onChanged,
  loadPackage = async () => [],
}: SkillOptions) {
  const local = createLocalSkills(accounts, requests);
  const { changed, follow, close } = createFollower(local.folderOfAll, onChanged);
  // The approved texts lie beside the folder of skills, not in it: for a/skills this gives
  // a/approved-skills. Inside, they would stand among the skills themselves.
  const approved = createApprovedTexts((owner) => join(local.folderOfAll(owner), "..", "approved-skills"));
  const taking = createTaking({ grants, requests, local, loadPackage });

  return { offers: createOffers({ grants, requests, local }), operationsFor, close };

  /** What pages can ask, in the name of whoever is signed in. */
  function operationsFor(
    accountId: () => Promise<string>,
    signal: AbortSignal,
  ): Omit<SkillOperations, "onChanged"> {
    // The account is asked for at each request, so the answer follows whoever is signed in at that
    // moment.
    const ownerOf = async ({ organizationId }: { organizationId: string }): Promise<SkillOwner> => ({
      accountId: await accountId(),
      organizationId,
    });

    return {
      async list(where) {
        follow(await ownerOf(where));
        // Only built-in skills are listed here; listing also makes the follower attend to this
        // owner's folder.
        return { skills: builtInSkills().map(({ record }) => record) };
      },

      async workspaceScan({ workspaceId, ...where }) {
        const place = await placeOfWorkspace(await ownerOf(where), workspaceId);
        // A workspace without a folder, or with one that wasn't granted, gives the same empty
        // answer as one without skills.
        return place ? scanWorkspace(place, workspaceId, signal) : { truncated: false, skills: [] };
      },

      async approve(skill) {
        const owner = await ownerOf(skill);
        // Keeps the files as they are now, and changesSince later holds the current files against
        // them. Both use filesOf, so they see the skill the same way.
        await approved.keep(owner, skill.skillKey, (await filesOf(owner, skill)).files);
      },

      async changesSince(skill) {
        const owner = await ownerOf(skill);
        return approved.changesSince(owner, skill.skillKey, (await filesOf(owner, skill)).files);
      },

      async readContent(skill) {
        const owner = await ownerOf(skill);
        const textOf = ({ files }: CollectedFiles) => {
          const text = files.find(({ path }) => path === SKILL_MD);
          return { content: text ? Buffer.from(text.bytes).toString() : null };
        };
        if (!isFromBackend(skill)) return textOf(await filesOf(owner, skill));
        const here = await local.levelledStateOf(owner, skill.skillKey);
        // Changed words exist only on this computer, so they go before whatever the backend has.
        if (here?.isChanged) return textOf(here);
        // whoever only looks at a skill needn't have its files
        const query = { organization_id: owner.organizationId };
        const path = SKILLS.PACKAGE(skill.skillKey);
        // The backend is asked even when an unchanged copy lies here, since it may have a newer
        // version. If the call fails, that copy answers instead; without one the error goes on to
        // the caller.
        try {
          return {
            content: (await requests.call(owner.accountId, path, { method: "GET", query })).doc_content,
          };
        } catch (error) {
          if (here) return textOf(here);
          throw error;
        }
      },

      take: async (source) => taking.take(await ownerOf(source), source),
      async keep(taken) {
        const owner = await ownerOf(taken);
        const kept = await taking.keep(owner, taken);
        // Comes after keep has finished, so whoever hears of it finds the files in place. If keep
        // throws, nothing is reported.
        changed(owner);
        return kept;
      },
      leave: async (taken) => taking.leave(await ownerOf(taken), taken.id),

      async changed({ skillKeys, ...where }) {
        const owner = await ownerOf(where);
        // Other kinds of skills can't be changed, so their keys drop out: of user:a and
        // workspace:w/b only user:a is looked at.
        const own = skillKeys.filter((skillKey) => isFromBackend({ skillKey }));
        const states = await Promise.all(own.map((key) => local.levelledStateOf(owner, key)));
        // The states stand in the order of own, whichever came first, so the index fits. A skill
        // without a state here counts as unchanged.
        return own.filter((_, index) => states[index]?.isChanged);
      },

      missingPrograms: async ({ names }) => names.filter((name) => !THIS_COMPUTER.hasProgram(name)),

      async files(skill): Promise<LocalSkill> {
        const owner = await ownerOf(skill);
        const sizesOf = ({ files }: CollectedFiles) =>
          files.map(({ path, bytes }) => ({ path, bytes: bytes.length }));
        if (!isFromBackend(skill))
          return { files: sizesOf(await filesOf(owner, skill)), canChange: false, isChanged: false };
        // Asks for the latest state, which also fetches a skill whose files are gone from this
        // computer.
        const state = await local.latestStateOf(owner, skill.skillKey);
        return {
          files: sizesOf(state),
          canChange: isOwn(state),
          isChanged: state.isChanged,
          ...(state.installed && { versionSeq: state.installed.seq }),
        };
      },

      async readFile({ path, ...skill }): Promise<SkillFileContent> {
        const { files, skipped } = await filesOf(await ownerOf(skill), skill);
        const file = files.find((each) => each.path === path);
        // Bytes that aren't text are only counted, not sent.
        if (file) return file.isText ? textIn(file) : { kind: "binary", bytes: file.bytes.length };
        // A skipped file exists but wasn't read, so it is told apart from a missing one. The 0 is
        // no measured size.
        if (skipped.some((each) => each.path === path)) return { kind: "too-large", bytes: 0 };
        throw new HostFailure("ENOENT", "The skill has no such file.");
      },

      async writeFile({ path, content, encoding, ...skill }) {
        // changeable checks path and ownership and must come before the write. It also brings the
        // copy up to date, so the change lands on the latest files.
        const place = await changeable(await ownerOf(skill), skill, path);
        await writeInside(place.root, place.path, Buffer.from(content, encoding ?? "utf8"));
        changed(await ownerOf(skill));
      },

      async removeFile({ path, ...skill }) {
        // SKILL.md can be rewritten with writeFile, but not removed.
        if (path === SKILL_MD)
          throw new HostFailure("PERMISSION_DENIED", "Without its SKILL.md it is no skill.");
        const place = await changeable(await ownerOf(skill), skill, path);
        await removeInside(place.root, place.path);
        changed(await ownerOf(skill));
      },

      async collect({ unsaved = {}, ...skill }) {
        // unsaved holds texts by path that aren't on disk yet, so a page can collect what it shows
        // before it saves.
        const { files, skipped, totalBytes } = await filesOf(await ownerOf(skill), skill, unsaved);
        return { files: toSkillFiles(files), skipped, totalBytes };
      },

      async install({ versionSeq, resolution, ...skill }) {
        const owner = await ownerOf(skill);
        const state = await local.levelledStateOf(owner, skill.skillKey);
        // Without changes there is nothing to lose, and the version is installed straight away.
        if (state?.isChanged) {
          const target = await requests.call(
            owner.accountId,
            SKILLS.VERSION(skill.skillKey, String(versionSeq)),
            { method: "GET", query: { organization_id: owner.organizationId } },
          );
          // Files that were changed but equal the wanted version need no keeping and cause no
          // conflict.
          const isTarget = target.bundle_sha256 === state.hash;
          // Returns before anything is altered, so the caller can ask the person and call again
          // with a resolution.
          if (!isTarget && !resolution) return { status: "conflict" };
          // Has to succeed before the install below replaces the files. If the backend refuses,
          // the error ends the call and the files stay as they were.
          if (!isTarget) await keepChanges(owner, skill.skillKey, state, resolution === "fork_as_copy");
        }
        await local.install(owner, skill.skillKey, versionSeq);
        changed(owner);
        return { status: "installed" };
      },

      async remove(skill) {
        const owner = await ownerOf(skill);
        if (!isFromBackend(skill)) throw new HostFailure("PERMISSION_DENIED", "This skill lies elsewhere.");
        const state = await local.levelledStateOf(owner, skill.skillKey);
        // There is no question to the person here: changes to their own skill become a draft,
        // changes to somebody else's become a new skill. Only then do the files go.
        if (state?.isChanged) await keepChanges(owner, skill.skillKey, state, false);
        await local.remove(owner, skill.skillKey);
        changed(owner);
      },
    };
  }

  /** Nothing that somebody wrote goes with the files: it becomes a version of their skill, or a skill of their own. */
  async function keepChanges(owner: SkillOwner, key: string, state: LocalState, asCopy: boolean) {
    const { accountId, organizationId: organization_id } = owner;
    const files = toSkillFiles(state.files);
    // A version can only be added to a skill of one's own. Changes to another's skill become a
    // copy, even when none was asked for.
    if (isOwn(state) && !asCopy) {
      // As a draft, the version keeps the words without becoming the published one.
      const draft = { version_label: "", change_note: "", is_draft: true, visibility: "private" as const };
      await requests.call(accountId, SKILLS.PUBLISH(key), {
        method: "POST",
        body: { organization_id, files, ...draft },
      });
      return;
    }
    // The last part of the key: user:abc/report gives report. A key without a slash gives the
    // whole key, so there is always a value.
    const slug = key.split("/").at(-1)!;
    await requests.call(accountId, SKILLS.CREATE, {
      method: "POST",
      body: { organization_id, slug, name: nameIn(state) || slug, files },
    });
  }

  /** The files of a skill, from wherever it comes. */
  async function filesOf(
    owner: SkillOwner,
    { skillKey }: Pick<SkillRef, "skillKey">,
    unsaved: Record<string, string> = {},
  ): Promise<CollectedFiles> {
    // Unsaved texts count only on this branch; for skills from elsewhere the files are read as
    // they lie.
    if (isFromBackend({ skillKey })) {
      if (Object.keys(unsaved).length === 0) return local.latestStateOf(owner, skillKey);
      // The result is dropped on purpose: this call makes sure that the files are here, and the
      // next one lays the unsaved texts over them. The non-null assertion below rests on it.
      await local.latestStateOf(owner, skillKey);
      return (await local.stateOf(owner, skillKey, unsaved))!;
    }
    const place = await placeOfOther(owner, skillKey);
    return collect(await findFiles(place.root, place.path));
  }

  /** The folder of a skill that doesn't come from the backend. */
  async function placeOfOther(owner: SkillOwner, skillKey: string): Promise<Place> {
    const builtIn = builtInSkills().find(({ record }) => record.skill_key === skillKey);
    if (builtIn) {
      // The skill's folder is its own root, with links in its path resolved, so nothing outside it
      // belongs to the place.
      const folder = await realPath(builtIn.folder);
      return { root: folder, path: folder };
    }
    // workspace:w1/x gives w1. Any other form gives undefined, which runs through the next lines
    // and ends in ENOENT.
    const workspaceId = /^workspace:([^/]+)\//.exec(skillKey)?.[1];
    const way = workspaceId && wayOfWorkspaceSkill(skillKey, workspaceId);
    const place = workspaceId && (await placeOfWorkspace(owner, workspaceId));
    // The key comes from the caller, so it isn't enough that it is well formed: the skill must
    // really be found in the workspace.
    const isThere = place && typeof way === "string" && (await readWorkspaceSkill(place, workspaceId, way));
    if (!isThere) throw new HostFailure("ENOENT", "There is no such skill on this computer.");
    // The root stays the granted one, while the path goes down to the skill.
    return { root: place.root, path: join(place.path, way) };
  }

  // The folder comes from the backend's list for this owner, not from the request, and must also
  // be granted on this computer. Null covers an unknown workspace, one without a folder, and one
  // without a grant.
  async function placeOfWorkspace(owner: SkillOwner, workspaceId: string): Promise<Place | null> {
    const query = { organization_id: owner.organizationId };
    const { workspaces } = await requests.call(owner.accountId, WORKSPACE.LIST, { method: "GET", query });
    const folder = workspaces.find(({ id }) => id === workspaceId)?.working_dir;
    return folder ? grants.find(owner, folder) : null;
  }

  async function changeable(owner: SkillOwner, { skillKey }: SkillRef, path: string): Promise<Place> {
    // Checked before the skill is looked up, so a bad path costs no request and gives the same
    // error for any skill.
    if (!isSafeSkillPath(path) || isIgnoredInSkill(path))
      throw new HostFailure("UNSAFE_PATH", "A file of a skill can't be called so.");
    // Null stands for a skill that doesn't come from the backend and is refused just like somebody
    // else's.
    const state = isFromBackend({ skillKey }) ? await local.latestStateOf(owner, skillKey) : null;
    if (!state || !isOwn(state))
      throw new HostFailure("PERMISSION_DENIED", "Only your own skills can be changed.");
    // The skill's folder is the root, which keeps writes and removals within this one skill.
    return { root: state.folder, path: join(state.folder, path) };
  }
}

const isFromBackend = ({ skillKey }: Pick<SkillRef, "skillKey">) => skillKey.startsWith("user:");
/**
 * A state without an installed version counts as not one's own, so the doubtful case is closed to
 * changes.
 */
const isOwn = ({ installed }: LocalState) => installed?.isOwn === true;
const textIn = ({ bytes }: CollectedFile) => ({
  kind: "text" as const,
  content: Buffer.from(bytes).toString(),
});

/**
 * Gives an empty string when there is no SKILL.md, and the caller then falls back on the slug.
 */
function nameIn({ files }: LocalState): string {
  const text = files.find(({ path }) => path === SKILL_MD);
  return text ? parseSkillFrontmatter(Buffer.from(text.bytes).toString()).displayName : "";
}
