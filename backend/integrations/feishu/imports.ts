/*
 * Runs imports as background jobs and tells how they stand. start puts a task into a map in
 * memory; run then fills its result in place while tasksOf and find read the same object, and skip
 * and cancel steer it through that object and an AbortController. When the job ends, the entry
 * leaves the map and find turns to the stored job instead. Tables come before documents, since a
 * document may contain tables that were just imported.
 */
import type {
  FeishuDocumentChoice,
  FeishuImportRequest,
  FeishuFailure,
  FeishuImportResult,
  FeishuImportTask,
  FeishuTableChoice,
} from "#protocol/api/feishu.ts";
import type { Language } from "#protocol/language.ts";
import type { Backend } from "../../core/backend.ts";
import { ApiFailure, failure } from "../../core/failure.ts";
import { inTurn } from "../../core/inTurn.ts";
import { DAY } from "../../core/time.ts";
import type { FeishuAccounts } from "./accounts.ts";
import { importDocument } from "./importDocument.ts";
import {
  bringAttachments,
  type ImportedTable,
  importTable,
  linkTables,
  removeHalfTables,
  type TableJob,
  writeLinks,
} from "./importTable.ts";

/**
 * Names the jobs in start and find alike, and is also part of the key for the queue and of the
 * lines in the log.
 */
const KIND = "feishu-import";
/** How long somebody can still ask how an import went. */
const KEPT_FOR = DAY;

/**
 * One import that waits or runs. It lives in memory only, and its result changes as the work goes
 * on.
 */
interface Running {
  userId: string;
  request: FeishuImportRequest;
  status: "queued" | "running";
  result: FeishuImportResult;
  /** What is being read right now. */
  current?: { table: FeishuTableChoice; skip: AbortController };
}

/** What people bring over from Feishu. Each person's imports run one after the other, whatever their windows do. */
export function createFeishuImports(backend: Backend, accounts: FeishuAccounts) {
  const { jobs, now } = backend;
  const running = new Map<string, Running>();
  // Has to come before the first start, so that it meets only tables left over from an earlier run
  // of the backend.
  removeHalfTables(backend);

  return {
    start(userId: string, request: FeishuImportRequest, language: Language): string {
      // Old jobs are cleared out here, when somebody starts an import, and not by a timer.
      jobs.forget(KIND, now() - KEPT_FOR);
      // asked first, so that nobody waits for what can't begin
      accounts.clientFor(request.organization_id, userId);
      const task: Running = { userId, request, status: "queued", result: emptyResult() };
      // The key holds the person's id, so different people don't wait for each other. The signal
      // is asked again once it is this import's turn, as it may have been aborted in the queue.
      // The entry is deleted on success and failure alike.
      const id = jobs.start<FeishuImportResult>(KIND, { userId }, ({ id: own, signal }) =>
        inTurn(`${KIND} ${userId}`, async () => {
          signal.throwIfAborted();
          task.status = "running";
          await run(task, language, signal);
          return task.result;
        }).finally(() => void running.delete(own)),
      );
      // Safe after jobs.start, even if the work began at once: a finally callback runs later than
      // this synchronous code, so the entry can't be deleted before it is set.
      running.set(id, task);
      return id;
    },

    /** The person's imports that wait or run, in their order. */
    tasksOf: (userId: string): FeishuImportTask[] =>
      [...running].flatMap(([id, task]) => (task.userId === userId ? [toTask(id, task)] : [])),

    find(userId: string, id: string, language: string): FeishuImportTask {
      const task = running.get(id);
      // Somebody else's import isn't answered from memory. The search below takes the person's id
      // too, and ends in NOT_FOUND if it yields nothing.
      if (task?.userId === userId) return toTask(id, task);
      const job = jobs.find<FeishuImportResult>(KIND, id, userId);
      if (!job) throw failure("NOT_FOUND");
      const { result, state } = job;
      const error = job.failure?.messageIn(language) ?? null;
      // Here the job has left the map, so a state other than "done" is told as failed. The request
      // was kept only in memory and is null now.
      return { id, status: state === "done" ? "done" : "failed", error, request: null, result };
    },

    /** Skips a table. What was read of it so far is removed. */
    skip(userId: string, id: string, table: FeishuTableChoice) {
      const { current } = requireRunning(userId, id);
      // Only the table being read right now can be skipped. If the import has moved on since the
      // person clicked, this answers NOT_FOUND instead of stopping the next table.
      if (!current || !isSameTable(current.table, table)) throw failure("NOT_FOUND");
      // Makes the client's signal abort inside importTable, which removes its table and throws.
      // run then files the choice under skipped_tables.
      current.skip.abort();
    },

    /** Cancels an import that hasn't begun. */
    cancel(userId: string, id: string, choice: FeishuTableChoice | FeishuDocumentChoice) {
      const { request, result, current } = requireRunning(userId, id);
      if ("doc_token" in choice) {
        const document = request.documents.find(({ doc_token }) => doc_token === choice.doc_token);
        if (!document || isIn([...result.created_documents, ...result.failed_documents], document))
          throw failure("NOT_FOUND");
        // Cancelling the same document twice is no error and adds it once.
        if (!isIn(result.cancelled_documents, document)) result.cancelled_documents.push(document);
        return;
      }
      // Taken from the request rather than from the caller, because the comparisons below and in
      // run are by identity. An equal object from outside would never match there.
      const table = request.tables.find((one) => isSameTable(one, choice));
      const begun = [...result.created_tables, ...result.failed_tables, ...result.skipped_tables];
      if (!table || begun.some((one) => isSameTable(one, table)) || current?.table === table)
        throw failure("NOT_FOUND");
      if (!result.cancelled_tables.includes(table)) result.cancelled_tables.push(table);
    },
  };

  function requireRunning(userId: string, id: string): Running {
    // An unknown id and another person's import give the same answer, so nobody learns which ids
    // exist.
    const task = running.get(id);
    if (task?.userId !== userId) throw failure("NOT_FOUND");
    return task;
  }

  async function run(task: Running, language: Language, signal: AbortSignal) {
    const { request, result, userId } = task;
    const { organization_id, space_id, collection_id, include_attachments } = request;
    // Makes a job whose client listens to the given signal. While tables are read it also includes
    // the skip of that table; the later stages listen to the import's signal alone.
    const jobFor = (stop: AbortSignal): TableJob => ({
      backend,
      userId,
      organization_id,
      space_id,
      collection_id,
      onMisplaced: () => void (result.is_misplaced = true),
      language,
      client: accounts.clientFor(organization_id, userId, stop),
      includesAttachments: include_attachments,
    });
    const toldAs = (error: unknown): FeishuFailure => {
      // Throws if the whole import is being stopped, which leaves the catch and ends run, so no
      // table or document is listed as failed for that reason. Errors other than ApiFailure go to
      // the log, and the person is told INTERNAL_ERROR.
      signal.throwIfAborted();
      if (!(error instanceof ApiFailure)) console.error(`[backend] "${KIND}":`, error);
      const refusal = error instanceof ApiFailure ? error : failure("INTERNAL_ERROR");
      return { error: refusal.messageIn(language), ...refusal.reason };
    };

    const tables: ImportedTable[] = [];
    for (const table of request.tables) {
      // Read afresh at each turn, so a table cancelled while an earlier one was being imported is
      // still left out.
      if (result.cancelled_tables.includes(table)) continue;
      const skip = new AbortController();
      task.current = { table, skip };
      try {
        const imported = await importTable(jobFor(AbortSignal.any([signal, skip.signal])), table);
        tables.push(imported);
        result.created_tables.push({ ...table, id: imported.id });
      } catch (error) {
        // Counts as skipped only if the import itself goes on. If both signals are aborted, toldAs
        // throws instead.
        if (skip.signal.aborted && !signal.aborted) result.skipped_tables.push(table);
        else result.failed_tables.push({ ...table, ...toldAs(error) });
      }
      // From here on a late skip finds no current table. The next turn sets its own.
      delete task.current;
    }
    const job = jobFor(signal);
    result.phase = "phase_b";
    // Waits for the loop above, because a link can only be made when both of its tables stand. An
    // error here isn't tied to a single table and ends the import.
    await linkTables(job, tables);
    result.phase = "phase_c";
    await writeLinks(job, tables);
    if (include_attachments) {
      result.phase = "phase_d";
      // The old count is read before the await, so these additions have to stay one after the
      // other; run at the same time, they would overwrite each other.
      for (const table of tables) result.missing_files += await bringAttachments(job, table);
    }
    result.phase = "docs";
    // A failed document is noted and the next one still gets its turn.
    for (const document of request.documents) {
      if (isIn(result.cancelled_documents, document)) continue;
      try {
        const { id, missing } = await importDocument(job, document, tables);
        result.missing_files += missing;
        result.created_documents.push({ ...document, id });
      } catch (error) {
        result.failed_documents.push({ ...document, ...toldAs(error) });
      }
    }
    result.phase = "done";
  }
}

/**
 * A function and not a constant, because run and cancel push into these arrays: two imports must
 * not share them.
 */
const emptyResult = (): FeishuImportResult => ({
  phase: "phase_a",
  created_tables: [],
  failed_tables: [],
  created_documents: [],
  failed_documents: [],
  skipped_tables: [],
  cancelled_tables: [],
  cancelled_documents: [],
  missing_files: 0,
  is_misplaced: false,
});

/**
 * Hands out the live result, not a copy. The error is null because an import still in the map
 * hasn't ended.
 */
const toTask = (id: string, { status, request, result }: Running): FeishuImportTask => ({
  id,
  status,
  error: null,
  request,
  result,
});

/**
 * Both parts have to match; the name plays no role, as it is optional and only for display.
 */
const isSameTable = (one: FeishuTableChoice, other: FeishuTableChoice) =>
  one.app_token === other.app_token && one.table_id === other.table_id;

const isIn = (documents: readonly FeishuDocumentChoice[], { doc_token }: FeishuDocumentChoice) =>
  documents.some((document) => document.doc_token === doc_token);
