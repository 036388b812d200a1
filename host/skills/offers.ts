import { existsSync } from "node:fs";
import { delimiter, join } from "node:path";
import { AGENT } from "#protocol/api/agent.ts";
import type { CarriedSkill } from "#protocol/api/skills.ts";
import { getSkillReadiness } from "#protocol/skills/readiness.ts";
import { builtInSkills } from "#machine/builtInSkills.ts";
import { isFolder, realPath } from "../core/files.ts";
import type { Grants, Place } from "../files/grants.ts";
import type { OwnRequests } from "../requests/ownRequests.ts";
import type { LocalSkills, SkillOwner } from "./localSkills.ts";
import { readWorkspaceSkill, wayOfWorkspaceSkill } from "./workspaceSkills.ts";

export type OfferState =
  | "offered"
  /** Switched off for this agent, or for the person altogether. */
  | "off"
  /** Needs a key, a program or another system. */
  | "not_ready"
  /** Has another text than the one that the person has switched on. */
  | "changed";

/** A skill that an agent carries, as it stands at the beginning of a run. */
export interface Offer {
  key: string;
  slug: string;
  description: string;
  state: OfferState;
  versionSeq?: number;
  /** The names of the variables that the skill's scripts get. */
  envNames: readonly string[];
  /** Where the skill was found below the working folder, and what its text is known by. */
  way?: string;
  hash?: string;
}

export interface Computer {
  system: string;
  hasProgram(name: string): boolean;
}

/** `hash` is that of the text in the working folder now, for a skill that lies there. */
export function stateOfOffer(carried: CarriedSkill, computer: Computer, hash?: string): OfferState {
  const { enabled, user_enabled, content_hash, env_names = [] } = carried;
  if (!enabled || !user_enabled) return "off";
  if (carried.skill_canonical_key.startsWith("workspace:") && (!hash || hash !== content_hash))
    return "changed";
  const config = { env: Object.fromEntries(env_names.map((name) => [name, "given"])) };
  const readiness = getSkillReadiness(carried, config, computer.system, computer.hasProgram);
  return readiness === "ready" ? "offered" : "not_ready";
}

/** For whom skills are offered, and where they work. */
export interface Reader extends SkillOwner {
  agentId: string;
  workspaceId?: string | null | undefined;
  folder: string;
}

interface OfferOptions {
  grants: Pick<Grants, "find">;
  requests: Pick<OwnRequests, "call">;
  local: LocalSkills;
}

/** An agent goes on without skills rather than waiting long for them. */
const PATIENCE_MS = 3_000;

/** What agents are offered of the skills that they carry, and where these lie. */
export function createOffers({ grants, requests, local }: OfferOptions) {
  return {
    /** The offers by their keys, so that services find again what they have read. */
    async of(reader: Reader): Promise<Offer[]> {
      const signal = AbortSignal.timeout(PATIENCE_MS);
      const { skills } = await requests.call(reader.accountId, AGENT.SKILLS(reader.agentId), {
        method: "GET",
        signal,
      });
      const offers = await Promise.all(skills.map((carried) => describe(carried, reader)));
      return offers.filter((offer) => offer !== null).sort((one, other) => (one.key < other.key ? -1 : 1));
    },

    /**
     * Where a skill's files lie, brought here if they aren't; null for a skill of the working folder that has changed.
     */
    async folderOf(reader: Reader, { key, versionSeq, way, hash }: Offer): Promise<string | null> {
      const builtIn = builtInSkills().find(({ record }) => record.skill_key === key);
      if (builtIn) return realPath(builtIn.folder);
      if (way === undefined) return local.bring(reader, key, versionSeq);
      const place = await grants.find(reader, reader.folder);
      const found = place && (await readWorkspaceSkill(place, reader.workspaceId!, way));
      return found && found.content_hash === hash ? found.realpath : null;
    },

    /** A mark of a skill's text as it lies here now, by which a person's yes to it is kept. */
    async hashOf(owner: SkillOwner, { key, versionSeq }: Offer): Promise<string> {
      if (key.startsWith("user:")) await local.bring(owner, key, versionSeq);
      return (await local.stateOf(owner, key))?.hash ?? "";
    },

    /** The folders of skills that agents may read, though none of them belongs to a working folder. */
    async foldersHere(owner: SkillOwner, offers: readonly Offer[]): Promise<string[]> {
      const folders = offers
        .filter(({ state, way }) => state === "offered" && way === undefined)
        .map(({ key }) => {
          const builtIn = builtInSkills().find(({ record }) => record.skill_key === key);
          return builtIn?.folder ?? local.folderOf(owner, key);
        });
      const there = await Promise.all(
        folders.map(async (folder) => ((await isFolder(folder)) ? [folder] : [])),
      );
      return Promise.all(there.flat().map(realPath));
    },
  };

  async function describe(carried: CarriedSkill, reader: Reader): Promise<Offer | null> {
    const { skill_canonical_key: key, slug, description, version_seq, env_names = [] } = carried;
    const offer = {
      key,
      slug,
      description,
      envNames: env_names,
      ...(version_seq && { versionSeq: version_seq }),
    };
    if (!key.startsWith("workspace:")) return { ...offer, state: stateOfOffer(carried, THIS_COMPUTER) };
    const way = reader.workspaceId ? wayOfWorkspaceSkill(key, reader.workspaceId) : null;
    const place: Place | null = way === null ? null : await grants.find(reader, reader.folder);
    const found = place && (await readWorkspaceSkill(place, reader.workspaceId!, way!));
    if (!found) return null;
    const state = stateOfOffer(carried, THIS_COMPUTER, found.content_hash);
    return {
      ...offer,
      slug: found.slug,
      description: found.description,
      way: way!,
      hash: found.content_hash,
      state,
    };
  }
}

export type Offers = ReturnType<typeof createOffers>;

export const THIS_COMPUTER: Computer = {
  system: process.platform,
  hasProgram: (name) =>
    /^[\w.+-]+$/.test(name) &&
    (process.env.PATH ?? "")
      .split(delimiter)
      .some((folder) => ["", ".exe", ".cmd"].some((ending) => existsSync(join(folder, name + ending)))),
};
