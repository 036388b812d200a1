/*
 * Lets an agent read the skills offered to it and search for those that its list of skills has no
 * room for. Both tools work on the offers of the current run, and only offers in the state
 * "offered" can be read or found. Reading checks the offer, has the skill's folder brought, and
 * then reads one file inside it, cut to the room left in the run. The same limits that shorten the
 * list in skillsNamed decide whether the search tool is given at all.
 */
import { join } from "node:path";
import { z } from "zod";
import type { ToolErrorKind } from "#protocol/agent/toolResults.ts";
import { isSafeSkillPath, SKILL_LIMITS, SKILL_MD } from "#protocol/skills/files.ts";
import { parseSkillFrontmatter } from "#protocol/skills/frontmatter.ts";
import { realPath } from "../../core/files.ts";
import { readInside } from "../../files/inside.ts";
import { collect, findFiles } from "../../skills/collect.ts";
import type { Offer, OfferState } from "../../skills/offers.ts";
import type { RunRef, RunSkills, Tool } from "../contracts.ts";
import { ToolFailure } from "./failure.ts";
import { cutLines } from "./readFile.ts";
import { roomFor } from "./room.ts";

const readInput = z.object({
  skill: z.string().min(1),
  file: z.string().min(1).optional().describe("Another one than its SKILL.md"),
  offset: z.number().int().min(1).optional().describe("First line to read, from 1"),
});

const searchInput = z.object({ query: z.string().min(1) });

const MOST_FOUND = 20;
const MOST_NAMED = 100;

/**
 * Each pair is spread into ToolFailure as its kind and message. The Record type demands an entry
 * for each state other than "offered", so a new state doesn't compile without its refusal.
 */
const REFUSALS: Record<Exclude<OfferState, "offered">, [ToolErrorKind, string]> = {
  off: ["skill_disabled", "The person has switched this skill off."],
  not_ready: [
    "skill_not_ready",
    "This skill needs a key, a program or another system. The person sees what is missing at the skill.",
  ],
  changed: [
    "skill_not_ready",
    "skill_not_approved: this skill has changed in the working folder since the person switched it on. They can look at it and switch it on again.",
  ],
};

/** The tools by which agents read what they were taught, when it fits. */
export function skillTools(skills: RunSkills) {
  const read: Tool<z.infer<typeof readInput>> = {
    name: "skills_read",
    description: "Reads one of your skills before you do what it is about.",
    input: readInput,
    access: () => [{ kind: "object", name: "skills", writes: false }],

    async run({ skill: name, file = SKILL_MD, offset }, { run }) {
      const offer = await findOffered(run, name);
      // An offer can pass findOffered and still bring no folder; that is answered like a skill
      // that has changed.
      const folder = await skills.bring(run, offer);
      if (!folder) throw new ToolFailure(...REFUSALS.changed);
      const root = await realPath(folder);
      // The name is checked before it is joined to the root, so a refused one never leads to a
      // read.
      if (!isSafeSkillPath(file))
        throw new ToolFailure("resource_not_found", `The skill has no file ${file}.`);
      // Whatever makes the read fail, the model gets this one answer and not the underlying error.
      const content = await readInside(root, join(root, file), SKILL_LIMITS.textBytes).catch(() => {
        throw new ToolFailure("resource_not_found", `The skill has no text ${file}.`);
      });
      const text = content.toString();
      // The names of the other files come only with SKILL.md, from which the model can then ask
      // for one by its name.
      const others = file === SKILL_MD ? await namesIn(root) : [];
      return {
        success: true,
        data: {
          skill: offer.slug,
          folder: root,
          file,
          ...cutLines(file === SKILL_MD ? parseSkillFrontmatter(text).body : text, roomFor(run), offset),
          ...(others.length > 0 && { files: others }),
        },
      };
    },
  };

  const search: Tool<z.infer<typeof searchInput>> = {
    name: "skills_search",
    description: "Finds further skills of yours by words of their names and descriptions.",
    input: searchInput,
    access: () => [{ kind: "object", name: "skills", writes: false }],

    async run({ query }, { run }) {
      // A query of nothing but spaces passes the schema but leaves no words here, so nothing is
      // found.
      const words = query.toLowerCase().split(/\s+/).filter(Boolean);
      const found = (await skills.of(run))
        .filter(({ state }) => state === "offered")
        .map(({ slug, description }) => {
          const text = `${slug} ${description}`.toLowerCase();
          // Words count as parts of the text: "pdf form" has 2 hits in "fill-pdf fills forms". The
          // sort is stable, so skills with equal hits keep the order of the offers.
          return { skill: slug, description, hits: words.filter((word) => text.includes(word)).length };
        })
        .filter(({ hits }) => hits > 0)
        .sort((one, other) => other.hits - one.hits)
        .slice(0, MOST_FOUND);
      return {
        success: true,
        data: { skills: found.map(({ skill, description }) => ({ skill, description })) },
      };
    },
  };

  return {
    /** The tools for skills, where these have a use in this run. */
    async of(run: RunRef): Promise<Tool[]> {
      const offered = (await skills.of(run)).filter(({ state }) => state === "offered");
      if (offered.length === 0) return [];
      // Search is of use only when skillsNamed left out some offered skill; otherwise the model
      // already has them all in its list.
      return (offered.length > skillsNamed(offered, run).length ? [read, search] : [read]) as Tool[];
    },
  };

  // Tells a skill that doesn't exist from one that may not be used now, and returns only an offer
  // that may be read.
  async function findOffered(run: RunRef, name: string): Promise<Offer> {
    const offer = await skills.find(run, name);
    if (!offer) throw new ToolFailure("skill_not_found", `You have no skill "${name}".`);
    if (offer.state !== "offered") throw new ToolFailure(...REFUSALS[offer.state]);
    return offer;
  }
}

async function namesIn(root: string): Promise<string[]> {
  const { files } = await collect(await findFiles(root));
  return files.flatMap(({ path }) => (path === SKILL_MD ? [] : [path])).slice(0, MOST_NAMED);
}

const MOST_SKILLS = 60;
const MOST_LETTERS = 6_000;
const MOST_OF_DESCRIPTION = 200;

/** The lines by which a model knows its skills, as many as it should carry from request to request. */
export function skillsNamed(
  offers: readonly Offer[],
  { options: { modelContextWindow: tokens = Infinity } }: Pick<RunRef, "options">,
): string[] {
  // A window of 8,000 tokens allows 2,000 letters. Without a known window the quotient is infinite
  // and MOST_LETTERS decides.
  const most = Math.min(MOST_LETTERS, tokens / 4);
  // The sum also grows by lines that are dropped, so the first line over the limit ends the list:
  // with room for 100, lines of 60, 50 and 10 leave only the first. The model thus gets the front
  // of the offers without gaps. Descriptions are cut by code points, so no emoji is split into
  // half a surrogate pair.
  let letters = 0;
  return offers
    .filter(({ state }) => state === "offered")
    .slice(0, MOST_SKILLS)
    .map(
      ({ slug, description }) =>
        `- ${slug}: ${Array.from(description).slice(0, MOST_OF_DESCRIPTION).join("")}`,
    )
    .filter((line) => (letters += line.length) <= most);
}
