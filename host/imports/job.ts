/*
 * Runs an import in the background, in batches that pass through the same steps: references are
 * matched to files, a thread copies these, and the archives list the result. The job's status is
 * one object, changed in place, so whoever holds it sees the progress without asking the job. A
 * file that can't be brought is noted as a failure and the rest goes on; an unexpected error ends
 * the job. Stopping is heeded between batches and also handed to the running thread.
 */
import { lstat } from "node:fs/promises";
import {
  type ImportFailure,
  type ImportJobRequest,
  type ImportJobStatus,
  type ImportSessionRef,
  type ImportSource,
  PROGRAM_IDS,
} from "#protocol/host/import.ts";
import { ThreadFailure, inThread } from "#machine/threads.ts";
import { messageOf } from "../core/failure.ts";
import type { Log } from "../core/log.ts";
import { type Archives, keyOf, type Place } from "./archives.ts";
import { filesOf } from "./programs.ts";
import type { Copied, Copy, Task } from "./thread.ts";

/**
 * Holds for each call of a thread, so for one batch and not for the whole import.
 */
const LIMITS = { megabytes: 1024, seconds: 600 };
/** In how many steps at least people see that an import goes on. */
const STEPS = 20;
const MAX_BATCH = 200;

/**
 * Serves scanning as well as copying; the answer's type depends on the task, so callers cast it.
 */
export const askThread = (task: Task, signal?: AbortSignal) =>
  inThread(import.meta.resolve("./thread.ts"), task, { ...LIMITS, signal });

interface Found extends Copy, ImportSessionRef {
  updatedAt: string;
}

export interface JobOptions {
  archives: Archives;
  place: Place;
  /** A file counts that the person has chosen. */
  findChosen(path: string): Promise<{ root: string; path: string } | null>;
  log: Log;
}

/** Brings conversations over, one batch after the other; what has come stays, however it ends. */
export function startJob({ sources }: ImportJobRequest, { archives, place, findChosen, log }: JobOptions) {
  const stopping = new AbortController();
  const status: ImportJobStatus = {
    state: "running",
    progress: { done: 0, total: sources.reduce((sum, { sessionRefs }) => sum + sessionRefs.length, 0) },
    report: { archived: 0, unchanged: 0, failures: [] },
  };
  /** What wasn't here before. */
  const added = new Set<string>();
  // Not awaited, so the caller gets the status while it is still running. Both ways of ending set
  // the state here, and an error after a stop counts as cancelled, since stopping a thread makes
  // it fail.
  void work().then(
    () => (status.state = stopping.signal.aborted ? "cancelled" : "completed"),
    (error) => {
      status.state = stopping.signal.aborted ? "cancelled" : "error";
      if (status.state === "error")
        log.write("warn", "imports", `an import has ended early: ${messageOf(error)}`);
    },
  );
  return {
    status,
    // Only asks for the stop: the state stays "running" until the work has ended.
    cancel: () => stopping.abort(),
    /** Takes back what it brought, but for what somebody goes on from already. */
    discard: () =>
      archives.remove(place, (ref) => added.has(keyOf(ref)) && ref.openedSessionIds.length === 0),
  };

  async function work() {
    // A total of 7 gives batches of 1, 1000 gives 50, and 10,000 would give 500 but is held to
    // 200. A total of 0 gives 0, which does no harm, as there is then no reference to loop over.
    const size = Math.min(MAX_BATCH, Math.ceil(status.progress.total / STEPS));
    for (const { source, sessionRefs } of sources) {
      const find = await finderFor(source);
      for (let start = 0; start < sessionRefs.length && !stopping.signal.aborted; start += size) {
        const refs = sessionRefs.slice(start, start + size);
        const found = await Promise.all(refs.map(find));
        // Only null falls through to the failure; UNCHANGED is a string and passes. `found` keeps
        // the order of `refs`, so the index matches them.
        refs.forEach((ref, at) => found[at] ?? fail(source, ref, "unreadable"));
        await bring(found.filter((one) => one !== null && one !== UNCHANGED) as Found[]);
        status.report.unchanged += found.filter((one) => one === UNCHANGED).length;
        status.progress.done += refs.length;
      }
    }
  }

  /** The names that a page gives only choose among what lies there. */
  async function finderFor(source: ImportSource) {
    const program = PROGRAM_IDS.find((id) => id === source);
    // Listed once for each source and kept by id. For a source that is no program the map stays
    // empty, so its ids find nothing unless they are chosen files.
    const files = new Map(program ? (await filesOf(program)).map((file) => [file.id, file]) : []);
    const before = await archives.list(place);
    return async (ref: ImportSessionRef): Promise<Found | typeof UNCHANGED | null> => {
      const { sourceSessionId } = ref;
      const file = source === "file" ? await chosen(sourceSessionId) : files.get(sourceSessionId);
      if (!file) return null;
      const { root, path, updatedAt } = file;
      // The workspace has to match as well: the same conversation asked for in another one is
      // brought anew, and adding it then removes the old file.
      const isKnown = before.some(
        (known) =>
          known.source === source &&
          known.sourceSessionId === sourceSessionId &&
          known.workspaceId === ref.workspaceId &&
          known.updatedAt === updatedAt,
      );
      const into = archives.fileOf(place, { source, ...ref });
      return isKnown ? UNCHANGED : { ...ref, source, root, path, into, updatedAt };
    };
  }

  async function chosen(path: string) {
    const found = await findChosen(path);
    // `lstat` doesn't follow a link; a file that has gone since it was chosen gives null and so
    // counts as unreadable.
    const known = found && (await lstat(found.path).catch(() => null));
    return known && { ...found, updatedAt: known.mtime.toISOString() };
  }

  async function bring(files: Found[]) {
    if (files.length === 0) return;
    const copy = files.map(({ source, root, path, into }) => ({ source, root, path, into }));
    const copied = (await askThread({ copy }, stopping.signal).catch((error) => {
      // A stop, or an error that isn't the thread's own, ends the whole job. Any other failure of
      // the thread becomes null, which leads to the single tries below.
      if (!(error instanceof ThreadFailure) || error.code === "STOPPED") throw error;
      return null;
    })) as Copied[] | null;
    if (!copied) {
      // one of them takes all others along: it is found by reading each alone
      if (files.length === 1) return fail(files[0]!.source, files[0]!, "unreadable");
      // One after the other, each in its own call. If one of 50 files breaks the thread, 50 more
      // calls follow, and the other 49 can still come over. A single file isn't split again, so
      // this goes only one level deep.
      for (const file of files) await bring([file]);
      return;
    }
    const importedAt = new Date().toISOString();
    // Has to be read before adding: only keys that were missing here count as brought by this job,
    // so discarding leaves an archive that was merely renewed.
    const before = new Set((await archives.list(place)).map(keyOf));
    const brought = files.flatMap(({ source, sourceSessionId, workspaceId, updatedAt }, at) => {
      const result = copied[at]!;
      // A result with a reason is a failure; any other holds the fields that complete the
      // archive's entry. Results are matched to files by their position.
      if (!("reason" in result))
        return [{ source, sourceSessionId, workspaceId, updatedAt, importedAt, ...result }];
      fail(source, { sourceSessionId }, result.reason);
      return [];
    });
    await archives.add(place, brought);
    for (const key of brought.map(keyOf)) if (!before.has(key)) added.add(key);
    status.report.archived += brought.length;
  }

  function fail(source: ImportSource, ref: Pick<ImportSessionRef, "sourceSessionId">, reason: ImportFailure) {
    status.report.failures.push({ source, sourceSessionId: ref.sourceSessionId, reason });
  }
}

/** Says that nothing was said in a conversation since it was brought over. */
const UNCHANGED = "unchanged";
