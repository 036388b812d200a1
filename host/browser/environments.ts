/*
 * Keeps a JSON file for each account that lists its environments and says which workspace uses
 * which. Reads go straight to the file, while changes run in turn under the account's id, so that
 * each one starts from what the last one wrote. The shared environment is never written there: it
 * is what a workspace without a binding falls back to, and it comes first in the list. Clearing
 * one away takes two calls: remove drops the entry and answers its id, and removeFolder then
 * deletes the folder.
 */
import { randomUUID } from "node:crypto";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { type BrowserEnvironment, SHARED_ENVIRONMENT } from "#protocol/host/browserView.ts";
import { HostFailure } from "../core/failure.ts";
import { readJson, writePrivately } from "../core/files.ts";
import { createQueues } from "../core/queue.ts";
import { safeName } from "../core/safeName.ts";

interface Stored {
  /**
   * The mark isOfAgents is set by ofSession, which looks for its name among marked ones alone.
   * Those that bind makes lack it, so the same name may stand here twice.
   */
  environments: { id: string; name: string; isOfAgents?: boolean }[];
  /** The environment of each workspace that has chosen one. */
  bindings: Record<string, string>;
}

/** Which sign-ins a page has: each environment is a folder of its own, below that of its account. */
export function createEnvironments(accounts: string) {
  const inTurn = createQueues();
  const folderOf = (accountId: string) => join(accounts, safeName(accountId), "browser");
  const fileOf = (accountId: string) => join(folderOf(accountId), "environments.json");

  async function read(accountId: string): Promise<Stored> {
    const stored = await readJson<Partial<Stored>>(fileOf(accountId));
    // If nothing has been stored yet, or a field is absent, empty values stand in, so that callers
    // needn't check.
    return { environments: stored?.environments ?? [], bindings: stored?.bindings ?? {} };
  }

  /** Reads, decides and writes in one step: two windows may change something at once. */
  const change = <Result>(accountId: string, apply: (stored: Stored) => { next: Stored; result: Result }) =>
    inTurn(accountId, async () => {
      // If apply throws, nothing is written: a refused bind leaves the file as it was.
      const { next, result } = apply(await read(accountId));
      await writePrivately(fileOf(accountId), next);
      return result;
    });

  return {
    profileOf: (accountId: string, id: string) => join(folderOf(accountId), safeName(id)),

    async list(accountId: string): Promise<BrowserEnvironment[]> {
      const stored = await read(accountId);
      return [{ id: SHARED_ENVIRONMENT, name: "" }, ...stored.environments].map(({ id }) =>
        describe(stored, id),
      );
    },

    async ofSpace(accountId: string, spaceId: string | undefined): Promise<string> {
      const { bindings } = await read(accountId);
      // No workspace and a workspace without a binding both end at the shared one.
      return (spaceId && bindings[spaceId]) || SHARED_ENVIRONMENT;
    },

    /** An agent's browser session by its name, which it gets with its first page. */
    ofSession: (accountId: string, name: string) =>
      change(accountId, (stored) => {
        const known = stored.environments.find((each) => each.isOfAgents && each.name === name);
        if (known) return { next: stored, result: known.id };
        const made = { id: randomUUID(), name, isOfAgents: true };
        return { next: { ...stored, environments: [...stored.environments, made] }, result: made.id };
      }),

    bind: (accountId: string, spaceId: string, wanted: { environmentId?: string; name?: string }) =>
      change(accountId, ({ environments, bindings }) => {
        const name = wanted.name?.trim();
        // A given id wins, and a name beside it is ignored. A name alone makes a new environment;
        // with neither, or with a name of blanks, the workspace goes back to the shared one.
        const made = wanted.environmentId || !name ? [] : [{ id: randomUUID(), name }];
        const id = wanted.environmentId ?? made[0]?.id ?? SHARED_ENVIRONMENT;
        const all = [...environments, ...made];
        if (id !== SHARED_ENVIRONMENT && !all.some((each) => each.id === id))
          throw new HostFailure("NOT_FOUND", "There are no such sign-ins any more.");
        // The old binding goes first, so that the shared case simply leaves it out.
        const { [spaceId]: _, ...others } = bindings;
        const next = {
          environments: all,
          bindings: id === SHARED_ENVIRONMENT ? others : { ...others, [spaceId]: id },
        };
        return { next, result: describe(next, id) };
      }),

    /** Answers what goes, and how many workspaces are back at the shared one. Nothing goes that another one uses. */
    remove: (accountId: string, request: { id: string } | { spaceId: string }) =>
      change(accountId, (stored) => {
        const { environments, bindings } = stored;
        const isOfSpace = "spaceId" in request;
        // Undefined for a workspace without a binding; then nothing is removed.
        const id = isOfSpace ? bindings[request.spaceId] : request.id;
        const left = Object.fromEntries(
          Object.entries(bindings).filter(([space, bound]) =>
            isOfSpace ? space !== request.spaceId : bound !== id,
          ),
        );
        const isKnown = id === SHARED_ENVIRONMENT || environments.some((each) => each.id === id);
        // Say a and b are both bound to e1. Asked for workspace a, the binding of b is left, so e1
        // stays and removed is undefined. Asked for e1 itself, both bindings and e1 go, and
        // rebound is 2.
        const isKept = !id || !isKnown || (isOfSpace && Object.values(left).includes(id));
        const rebound = isOfSpace ? 0 : Object.keys(bindings).length - Object.keys(left).length;
        const next = {
          environments: isKept ? environments : environments.filter((each) => each.id !== id),
          bindings: left,
        };
        return { next, result: { removed: isKept ? undefined : id, rebound } };
      }),

    /** Removes the folder of an environment, once no browser works in it. */
    removeFolder: (accountId: string, id: string) =>
      rm(join(folderOf(accountId), safeName(id)), { recursive: true, force: true, maxRetries: 5 }),
  };
}

/**
 * Describes the state that it is given, so bind passes the changed one to have the new binding
 * counted. An id without an entry gets an empty name, as the shared one does, whose count stays 0
 * because no binding names it.
 */
function describe({ environments, bindings }: Stored, id: string): BrowserEnvironment {
  const { name = "", isOfAgents = false } = environments.find((each) => each.id === id) ?? {};
  const space_ids = Object.keys(bindings).filter((space) => bindings[space] === id);
  return { id, name, isOfAgents, space_ids, using_space_count: space_ids.length };
}
