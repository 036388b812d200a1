/*
 * Offers the import operations to windows by joining three parts: threads that read foreign files,
 * jobs that bring them over, and the archives that keep them. Operations on archives and jobs
 * first ask who is signed in, and reach only what belongs to that account. Jobs live in memory:
 * `run` enters them, and asking for the status, cancelling and discarding find them there by id.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import type { ImportOperations, ScannedSource } from "#protocol/host/import.ts";
import { isFolder } from "../core/files.ts";
import type { Log } from "../core/log.ts";
import { neverCounts } from "../core/neverCounts.ts";
import type { Grants } from "../files/grants.ts";
import { type Archives, isNamed } from "./archives.ts";
import { askThread, startJob } from "./job.ts";
import { detectPrograms } from "./programs.ts";
import type { Scanned } from "./thread.ts";

export interface ImportOptions {
  archives: Archives;
  grants: Grants;
  /** The installation's data folder. */
  ownData: string;
  /**
   * Asked anew at each operation instead of being kept, since the account can change while the
   * operations live on.
   */
  accountId(): Promise<string>;
  log: Log;
}

/** What a window gets of an archive at once; nobody reads further back in one go. */
const SHOWN_BYTES = 16 * 1024 * 1024;

/** Shared by all windows, so that any of them sees how a job goes on. */
export function createImports({
  archives,
  grants,
  ownData,
  accountId,
  log,
}: ImportOptions): ImportOperations {
  // Entries stay when a job has ended, so that its status can still be read and what it brought
  // discarded.
  const jobs = new Map<string, ReturnType<typeof startJob> & { accountId: string }>();
  // Another account's job looks just like an unknown one: its status is null, cancelling does
  // nothing, and discarding deletes 0.
  const jobOf = async (jobId: string) => {
    const job = jobs.get(jobId);
    return job?.accountId === (await accountId()) ? job : undefined;
  };

  return {
    detect: async () => ({ sources: await detectPrograms() }),

    async scan({ source, since }) {
      return groupByFolder((await askThread({ scan: source, since })) as Scanned[], ownData);
    },

    async run(request) {
      const owner = { accountId: await accountId(), organizationId: request.options.targetOrganizationId };
      // Nothing is awaited between this check and the entry below, so two calls with the same id
      // can't both start a job.
      if (jobs.has(request.jobId)) return;
      const findChosen = (path: string) => grants.find(owner, path);
      jobs.set(request.jobId, {
        accountId: owner.accountId,
        ...startJob(request, { archives, place: owner, findChosen, log }),
      });
    },
    status: async ({ jobId }) => (await jobOf(jobId))?.status ?? null,
    cancel: async ({ jobId }) => (await jobOf(jobId))?.cancel(),
    discard: async ({ jobId }) => ({ deleted: (await (await jobOf(jobId))?.discard()) ?? 0 }),

    async keepReceived({ organizationId, workspaceId, sourceSessionId, title, messages }) {
      const place = { accountId: await accountId(), organizationId };
      const name = { source: "colleague", sourceSessionId } as const;
      const ref = { ...name, workspaceId };
      // The words are written before the index names them: if writing fails, no archive is listed
      // that lacks its words.
      await archives.write(place, ref, messages);
      const importedAt = new Date().toISOString();
      // `||` and not `??`, since a message without a known time carries an empty string; without
      // messages the time of import counts too.
      const updatedAt = messages.at(-1)?.created_at || importedAt;
      await archives.add(place, [
        { ...ref, title, messageCount: messages.length, importedAt, updatedAt, cwd: "" },
      ]);
      // Read back from the index, because adding keeps the opened sessions of an earlier archive
      // with the same key.
      return (await archives.find(place.accountId, { ...name, organizationId }))!;
    },
    listArchives: async (organizationId) => archives.list({ accountId: await accountId(), organizationId }),
    async getArchive(name) {
      const place = { accountId: await accountId(), organizationId: name.organizationId };
      const meta = await archives.find(place.accountId, name);
      return meta ? { meta, messages: await archives.readNewest(place, meta, SHOWN_BYTES) } : null;
    },
    bindOpenedSession: async (request) => archives.bind(await accountId(), request),
    async deleteArchive(name) {
      const place = { accountId: await accountId(), organizationId: name.organizationId };
      // The workspace plays no part in the name, so the archive goes whichever workspace it lies
      // in; the count is 0 when there was none.
      return { deleted: await archives.remove(place, isNamed(name)) };
    },
    async deleteArchivesForWorkspace({ organizationId, workspaceId }) {
      const place = { accountId: await accountId(), organizationId };
      return { deleted: await archives.remove(place, (ref) => ref.workspaceId === workspaceId) };
    },
  };
}

/** Groups conversations by where the other program worked, as far as a workspace may work there. */
async function groupByFolder(sessions: readonly Scanned[], ownData: string): Promise<ScannedSource> {
  // Grouped first, so that each folder is checked once, however many conversations name it.
  const byFolder = Map.groupBy(sessions, ({ cwd }) => cwd);
  const found: ScannedSource = { workspaces: [], orphanSessions: [] };
  for (const [cwd, all] of byFolder) {
    const told = all.map(({ session }) => session);
    // An empty folder name, a folder that is gone and one that may not be a workspace all end
    // among the orphans. `.git` only has to exist, since in a linked worktree it is a file.
    if (cwd && (await isFolder(cwd)) && !(await neverCounts(cwd, ownData)))
      found.workspaces.push({ cwd, isRepository: existsSync(join(cwd, ".git")), sessions: told });
    else found.orphanSessions.push(...told);
  }
  return found;
}
