/*
 * Gives a run the skills of its agent, finds one by name, brings its folder and decides whether a
 * command may have a skill's variables. The list is read at the first request and then kept for
 * the run, so the later lookups all work from the same offers. For a command, keysFor answers only
 * the names of the variables and a fingerprint, while variablesFor fetches the values.
 */
import { SKILLS } from "#protocol/api/skills.ts";
import { plainSkillSlug } from "#protocol/skills/names.ts";
import { messageOf } from "../core/failure.ts";
import type { Log } from "../core/log.ts";
import type { OwnRequests } from "../requests/ownRequests.ts";
import type { Offer, Offers, Reader } from "../skills/offers.ts";
import type { RunRef, RunSkills } from "./contracts.ts";
import { ToolFailure } from "./tools/failure.ts";
import { callsFileIn } from "./tools/skillCall.ts";

interface Surroundings {
  offers: Offers;
  requests: Pick<OwnRequests, "call">;
  /** The id of the agent that works in the run. */
  agentIdOf(run: RunRef): string | undefined;
  /** The folder in which a run's agent works. */
  folderOf(run: RunRef): Promise<string>;
  log: Log;
}

/** The skills of a run's agent, as they were when the run began. */
export function createRunSkills({ offers, requests, agentIdOf, folderOf, log }: Surroundings): RunSkills {
  // Held by the run object itself, so an entry can go when the run is no longer used.
  const known = new WeakMap<RunRef, Promise<Offer[]>>();

  const skills: RunSkills = {
    of(run) {
      // The promise is stored and not its result, so requests at the same time share one reading.
      // A failed reading stands as an empty list for the rest of the run.
      const standing = known.get(run) ?? read(run);
      known.set(run, standing);
      return standing;
    },

    async find(run, name) {
      const all = await skills.of(run);
      const meant = all.filter(({ key, slug }) => [key, slug, plainSkillSlug(slug)].includes(name));
      // Several skills may answer to one name. One that is offered comes first; otherwise the
      // first match is returned, and callers have to look at its state.
      return meant.find(({ state }) => state === "offered") ?? meant[0];
    },

    async bring(run, offer) {
      const reader = await readerOf(run);
      return reader && offers.folderOf(reader, offer);
    },

    foldersHere: async (run) => offers.foldersHere(ownerOf(run), await skills.of(run)),

    async keysFor(run, name, command) {
      const offer = await skills.find(run, name);
      // A skill that isn't offered and one whose folder can't be brought end in the same failure.
      const folder = offer?.state === "offered" && (await skills.bring(run, offer));
      if (!offer || !folder) throw new ToolFailure("skill_not_found", `You have no skill "${name}".`);
      if (!(await callsFileIn(folder, command)))
        throw new ToolFailure(
          "invalid_param_format",
          `With "skill" a command is nothing but the call of one file in ${folder}, by its whole path, and its arguments as plain words.`,
        );
      // agents can write in a working folder, and whatever they wrote there would get the key
      if (offer.way !== undefined || offer.envNames.length === 0) return null;
      // The hash is part of the fingerprint, so the same skill with another hash gets another one:
      // key k and hash h1 give "k h1".
      const hash = await offers.hashOf(ownerOf(run), offer);
      return { skill: offer.slug, names: offer.envNames, fingerprint: `${offer.key} ${hash}` };
    },

    async variablesFor(run, { key }) {
      const { accountId, organizationId: organization_id } = ownerOf(run);
      const options = { method: "GET", query: { organization_id } } as const;
      return (await requests.call(accountId, SKILLS.VARIABLES(key), options)).values;
    },
  };
  return skills;

  async function read(run: RunRef): Promise<Offer[]> {
    try {
      const reader = await readerOf(run);
      return reader ? await offers.of(reader) : [];
    } catch (error) {
      // A failure costs the agent its skills but not the run.
      log.write("info", "agents", `an agent goes without its skills: ${messageOf(error)}`, {
        run: run.runId,
      });
      return [];
    }
  }

  async function readerOf(run: RunRef): Promise<Reader | null> {
    const agentId = agentIdOf(run);
    // Without an agent there is nobody to offer skills to, and both read and bring come back
    // empty.
    if (!agentId) return null;
    const workspaceId = run.options.workspaceId ?? run.options.spaceId;
    return { ...ownerOf(run), agentId, workspaceId, folder: await folderOf(run) };
  }
}

const ownerOf = ({ session: { userId, organizationId } }: RunRef) => ({ accountId: userId, organizationId });
