/*
 * Takes a conversation back to an earlier message, with the files its agents changed from there
 * on, and can preview or undo that, fork the conversation or tell what one turn did to files.
 * Rewind and undo plan files from recorded steps, divide them into moves and files that stay, and
 * hand a note with the moves to perform, which writes the note, moves the files, tells the backend
 * and finishes. That note is what outlives a crash: settle ends or reverses it, at creation, on a
 * timer and before the next rewind or undo. The backend's list of rewinds decides which of the two
 * happens.
 */
import { shorten } from "#protocol/shorten.ts";
import { randomUUID } from "node:crypto";
import { cp } from "node:fs/promises";
import { dirname, join } from "node:path";
import type {
  LeftFile,
  Rewind,
  RewindKeep,
  RewindPreview,
  TimelineOperations,
  TurnFileChange,
  Unsaved,
} from "#protocol/agent/timeline.ts";
import { NOT_MINE } from "#protocol/agent/elsewhere.ts";
import { isQuestion, runsOfTurn } from "#protocol/agent/messages.ts";
import { CHAT, type RewindImpact, type RewindRequest } from "#protocol/api/chat.ts";
import { SPACE_CHECKPOINT } from "#protocol/api/checkpoint.ts";
import { WORKSPACE } from "#protocol/api/workspace.ts";
import { errorCode, HostFailure, messageOf } from "../../core/failure.ts";
import { HOST_START, removeDrafts } from "../../core/files.ts";
import type { Log } from "../../core/log.ts";
import { createQueues } from "../../core/queue.ts";
import { BackendRefusal, type OwnRequests } from "../../requests/ownRequests.ts";
import { CODE_ROOT } from "../codeRoots.ts";
import type { FileKeeper, RunRef, SessionRef, Transcript, Transcripts, TurnFiles } from "../contracts.ts";
import { joinChanges } from "../fileHistory/fileHistory.ts";
import { movesIn } from "../fileHistory/movedFiles.ts";
import type { Kept } from "../../checkpoints/contents.ts";
import { describePlan, movesBack, type PlannedFile } from "../fileHistory/planRewind.ts";
import { backwards, type Move } from "../fileHistory/putBack.ts";
import { copySteps, type FileStep } from "../fileHistory/steps.ts";
import { OWN_FILES } from "../permissions/describeCall.ts";
import { SUBAGENTS } from "../runs/childRecords.ts";
import type { Session } from "../runs/session.ts";
import type { TurnWords } from "../runs/turn.ts";
import { sessionFolder } from "../sessionFolder.ts";
import { type Note, readNote, removeNote, unsettled, writeNote } from "./note.ts";

/**
 * Opening a session is needed to bring it to rest. Finding one may answer undefined, and then
 * finish has nobody to tell.
 */
interface Surroundings {
  accounts: string;
  log: Log;
  requests: Pick<OwnRequests, "call">;
  transcripts: Transcripts;
  files: FileKeeper;
  open(session: SessionRef): Promise<Session>;
  find(sessionId: string): Session | undefined;
}

/**
 * The parameters of an operation without the ids that arrive in the separate session or owner
 * argument.
 */
type Request<Name extends keyof TimelineOperations> = Omit<
  Parameters<TimelineOperations[Name]>[0],
  "sessionId" | "organizationId"
>;

/** Which files get another content, and which stay. */
interface Division {
  /**
   * A move names its path relative to its folder, while a file that stays names the joined path.
   * Whoever compares the two has to join first, as without does.
   */
  moves: Move[];
  left: LeftFile[];
}

/** Why a state stands in the workspace's list. */
const BEFORE_REWIND = "rewind";
const ANSWER_MS = 60_000;
/**
 * Shorter than the other limit, as settle and perform look at the list from within their session's
 * queue, and whatever is queued behind them waits too.
 */
const LOOK_MS = 5_000;
/** How much of a message is shown: enough to know it again in a list. */
const MAX_PROMPT = 500;
/**
 * A note that could not be ended, for instance without a connection, gets its next try after this
 * time.
 */
const SETTLE_AGAIN_MS = 30_000;

export type Rewinds = ReturnType<typeof createRewinds>;

/** Conversations that go back in time, with what agents did to files: whole, or not at all. */
export function createRewinds(around: Surroundings) {
  const { accounts, log, requests, transcripts, files } = around;
  // Both perform and settle queue under the session id, so that neither works on a note the other
  // still has in hand. A queued task must not wait for another one of the same session, which is
  // why atRest settles before its work and not within perform.
  const inTurn = createQueues();
  // Unref keeps this timer from holding the process open. Nobody waits for settleAll, so it has to
  // catch its own errors.
  const timer = setInterval(() => void settleAll(), SETTLE_AGAIN_MS).unref();
  void settleAll();

  return {
    settle,
    // Stops further rounds only; a round that has begun goes on.
    close: () => clearInterval(timer),

    // Has the file histories follow a workspace from one folder to another, then tells the
    // backend. When the backend call fails, the following is taken back before the caller gets the
    // error.
    async followFolder(owner: Omit<SessionRef, "sessionId">, request: Request<"followFolder">) {
      const { workspaceId, from, to, type } = request;
      // first, as agents begin a history of their own there as soon as the workspace is
      const unfollow = await files.followFolder(owner, from, to);
      const body = { working_dir: to, ...(type && { working_dir_type: type }) };
      const signal = AbortSignal.timeout(ANSWER_MS);
      await requests
        .call(owner.userId, WORKSPACE.UPDATE(workspaceId), { method: "PATCH", body, signal })
        .catch(async (error) => {
          await unfollow();
          throw error;
        });
    },

    // Goes the same way as rewind as far as the plan, but moves nothing. The revision in the
    // answer has to come back with the rewind, which refuses when the conversation has another one
    // by then.
    async preview(session: SessionRef, request: Request<"previewRewind">): Promise<RewindPreview> {
      const { messageId, keep } = request;
      const impact = await readImpact(session, messageId, keep);
      // Without a local transcript no message ids are known, and the steps are found by the run
      // ids of the impact alone.
      const messageIds = goingOf((await transcripts.readLocal(session)) ?? [], impact);
      const steps = stepsFrom(await files.steps(session), impact, messageIds);
      const planned = await files.plan(session, steps, unsavedIn(request));
      const { revision, messages, records, has_copied: hasCopied = false } = impact;
      return { revision, messages, records, files: describePlan(planned), hasCopied };
    },

    /** Reads one file, as it is and as it would be. */
    async readChange(session: SessionRef, request: Request<"readFileChange">) {
      const { messageId, keep, folder, path } = request;
      const impact = await readImpact(session, messageId, keep);
      const messageIds = goingOf((await transcripts.readLocal(session)) ?? [], impact);
      // The steps are cut to those that go before they are narrowed to one path. The other way
      // round would not change which steps count, but here each step keeps its place even if none
      // of its changes concern the file. The path asked for is the joined one.
      const steps = stepsFrom(await files.steps(session), impact, messageIds)
        .filter((step) => step.folder === folder)
        .map((step) => ({ ...step, changes: step.changes.filter((one) => join(folder, one.path) === path) }));
      const planned = (await files.plan(session, steps, {})).find((file) => file.path);
      // A file that isn't allowed gives the same empty answer as one without a plan, and none of
      // its text is read.
      if (!planned || planned.reason === "not_allowed") return { before: null, after: null };
      const { now, to } = planned;
      // What lies in the folder now may not be held under its blob yet, so it is kept before both
      // texts are read. A text that is still missing afterwards comes out as null.
      await files.keep([{ folder, path: planned.path, from: now, to }]);
      const texts = await files.readTexts(folder, [now, to]);
      return { before: textOf(texts, now), after: textOf(texts, to) };
    },

    // Everything up to perform can still fail without a file having moved: the impact, the
    // revision, the plan and the division. The note is made last, from what has passed all of
    // these.
    async rewind(session: SessionRef, request: Request<"rewindSession">): Promise<Rewind> {
      const { messageId, keep, revision, leave, filesToo, reason } = request;
      return atRest(session, async (transcript) => {
        let impact = await readImpact(session, messageId, keep);
        const messageIds = goingOf(await transcript.read(), impact);
        // Messages the backend refused are removed before the revisions are compared, and the
        // impact is read anew if there were any. The ids were gathered before that, so the removed
        // messages still stand in the event that finish sends.
        if (await dropRefused(transcript, messageIds)) impact = await readImpact(session, messageId, keep);
        if (impact.revision !== revision) throw new HostFailure("PREVIEW_STALE", STALE);
        // Without filesToo no step is planned, and only the conversation goes back.
        const steps = filesToo ? stepsFrom(await files.steps(session), impact, messageIds) : [];
        const planned = await files.plan(session, steps, { ...unsavedIn(request), leave });
        // First divide sorts out what can't move, then keepOwn takes away what may be the person's
        // own and couldn't be kept. The order matters, as only files that would really move need a
        // copy in the workspace's list.
        const { moves, left } = await keepOwn(session, planned, await divide(planned));
        // The id is made here and not by the backend, so that findDone can look for this very
        // rewind when the answer to the request is lost. The note carries the same body.
        const body: RewindRequest = {
          id: randomUUID(),
          target_message_id: messageId,
          keep,
          revision,
          leave,
          records_too: filesToo,
          reason,
          restored: countFiles(moves),
          left,
        };
        // Null becomes undefined and is then left out of the note, in which case finish forgets no
        // answers.
        const since = impact.since ?? undefined;
        const note: Note = { session, moves, request: body, messageIds, ...(since && { since }) };
        return (await perform(note)).rewind;
      });
    },

    /** Answers the files that stay, because somebody has changed them since, and which records did not come again. */
    async undo(session: SessionRef, request: Request<"undoRewind">) {
      const { rewindId } = request;
      return atRest(session, async () => {
        // Finds the steps that finish has recorded for this rewind. Planning them back gives the
        // files the content they had before it.
        const steps = (await files.steps(session)).filter(({ runId }) => runId === nameOf(rewindId));
        // No steps here can also mean that the rewind moved no files. Only a count above 0 at the
        // backend shows that files went back elsewhere; with 0 the undo goes on and concerns the
        // messages alone.
        if (steps.length === 0 && (await hasRestoredFiles(session, rewindId)))
          throw new HostFailure(NOT_MINE, "The files that went back lie on another device.");
        const { unsaved = [], unsavedTexts } = unsavedIn(request);
        // what came back below somebody's unsaved words goes again from below them
        const cameBack = steps.flatMap(({ folder, changes }) =>
          changes.flatMap(({ path, before }) => (before ? [] : join(folder, path))),
        );
        // If the rewind's step has a null before for a.ts in /w, then /w/a.ts is taken out of the
        // unsaved files. A file with content on that side keeps its mark.
        const wishes = { unsaved: unsaved.filter((file) => !cameBack.includes(file)), unsavedTexts };
        const { moves, left } = await divide(await files.plan(session, steps, wishes));
        // An undo has neither a request nor messages that go. The field undoes is what tell,
        // finish and findDone go by instead.
        const done = await perform({ session, moves, undoes: rewindId, messageIds: [] });
        const { failed, records_left: recordsLeft } = done.rewind;
        // The first part stayed when the moves were divided, the second when they were carried
        // out.
        return { left: [...left, ...done.left], recordsLeft, failed };
      });
    },

    // Copies the conversation at the backend, up to a message if one is given, and then what this
    // computer has noted about it. Once the backend has answered with an id the fork exists, so
    // trouble with the copies is logged and the id still returned.
    async fork(session: SessionRef, messageId?: string): Promise<string> {
      const transcript = await transcripts.open(session);
      // The backend forks what it has, so whatever was said here must have arrived first.
      await requireSent(transcript);
      const { id } = await requests.call(session.userId, CHAT.FORK(session.sessionId), {
        method: "POST",
        body: messageId ? { fork_anchor_message_id: messageId } : {},
        signal: AbortSignal.timeout(ANSWER_MS),
      });
      const fork = { ...session, sessionId: id };
      const [from, to] = [session, fork].map((one) => sessionFolder(accounts, one));
      for (const name of [OWN_FILES, CODE_ROOT, SUBAGENTS])
        await cp(join(from!, name), join(to!, name), { recursive: true }).catch((error) => {
          // A missing source only means that the session never had such a folder, which is no
          // reason for a warning.
          if (errorCode(error) !== "ENOENT") warn("a fork lacks what the agent had noted", error, session);
        });
      await copySteps(accounts, session, fork).catch((error) =>
        warn("a fork can't show what its turns did to files", error, session),
      );
      return id;
    },

    // Tells what a turn did to files, with one entry for each file however many steps changed it.
    // An unknown message or a turn without steps gives an empty list.
    async readTurn(session: SessionRef, messageId: string): Promise<TurnFileChange[]> {
      const known = await files.steps(session);
      if (known.length === 0) return [];
      // after a sign-out only the backend has the messages
      const messages =
        (await transcripts.readLocal(session)) ?? (await (await transcripts.open(session)).read());
      const answer = messages.find(({ id }) => id === messageId);
      // an answer that is still being written isn't stored yet
      const asked = answer ? undefined : messages.findLast(isQuestion)?.id;
      // A stored answer names its run. For one that isn't stored, the last question leads to the
      // latest step recorded for it, and that step names the run.
      const runId = answer?.agent_run_id ?? known.findLast((step) => step.messageId === asked)?.runId;
      if (!runId) return [];
      const runs = runsOfTurn(messages, runId);
      const steps = known.filter((step) => runs.has(step.runId));
      const found = new Array<TurnFileChange>();
      // Paths in steps are relative to their folder, so the same path in two folders means two
      // files and must not be joined.
      for (const [folder, own] of Map.groupBy(steps, (step) => step.folder)) {
        const changes = joinChanges(own);
        const texts = await files.readTexts(
          folder,
          changes.flatMap(({ before, after }) => [before, after]),
        );
        // Maps the new path to the old one. When a.ts became b.ts, the change of a.ts is skipped
        // and b.ts is listed with a.ts as its from, so a moved file shows once and not as one
        // deleted and one added.
        const moves = movesIn(changes);
        const hasMoved = new Set(moves.values());
        for (const { path, before, after, reason } of changes.filter(
          (change) => !hasMoved.has(change.path),
        )) {
          // A side that is null drops out here: a file that was created has only an after, and is
          // held if that one blob is there.
          const sides = [before, after].flatMap((side) => side ?? []);
          const isHeld = !reason && sides.every(({ blob }) => texts.has(blob));
          const isBinary = isHeld && sides.some(({ blob }) => texts.get(blob) === null);
          // A binary side gives an empty text, so that null keeps its meaning of no file on that
          // side. A picture that was added has null before and an empty text after, with isBinary
          // set.
          const textIn = (side: Kept | null) => (side && isBinary ? "" : textOf(texts, side));
          const from = moves.get(path);
          found.push({
            path: join(folder, path),
            before: textIn(before),
            after: textIn(after),
            isHeld,
            ...(isBinary && { isBinary }),
            ...(from && { from: join(folder, from) }),
          });
        }
      }
      return found;
    },

    /** The workspace's list of moments to go back to, on all devices. */
    async noteCheckpoint({ session, runId, options }: RunRef, turn: TurnWords, kept: TurnFiles) {
      // Without a workspace or space there is no list that could take the moment, so nothing is
      // sent.
      const space_id = options.workspaceId ?? options.spaceId;
      if (!space_id) return;
      const { question = "", answerId } = turn;
      const body = {
        space_id,
        file_checkpoint_hash: kept.checkpointHash ?? "",
        ...(kept.checkpointFolder && { file_checkpoint_folder: kept.checkpointFolder }),
        agent_run_id: runId,
        trigger: "agent_turn_done",
        anchor_session_id: session.sessionId,
        anchor_message_id: answerId,
        ...(question && { user_prompt: shorten(question, MAX_PROMPT) }),
        diff_summary: kept.summary,
      };
      // A failure is only logged, so that a missing entry in the list doesn't reach the caller as
      // an error.
      await requests
        .call(session.userId, SPACE_CHECKPOINT.CREATE, { method: "POST", body })
        .catch((error) => warn("a checkpoint is missing in the workspace's list", error, session));
    },
  };

  /** Does something with nothing under way, and everything that was said known to the backend. */
  async function atRest<Result>(
    session: SessionRef,
    work: (transcript: Transcript) => Promise<Result>,
  ): Promise<Result> {
    // The order counts. The session rests first, then a note left by an earlier rewind is settled,
    // as readNote knows one note for a session and perform is about to write another. Only then is
    // the transcript opened and checked, so that the work sees the conversation after that
    // settling.
    const open = await around.open(session);
    return open.atRest(async () => {
      if (!(await settle(session))) throw new HostFailure("NO_CONNECTION", UNREACHABLE);
      const transcript = await transcripts.open(session);
      await requireSent(transcript);
      return work(transcript);
    });
  }

  async function requireSent(transcript: Transcript) {
    await transcript.synced();
    // Messages that wait stop the work, as the backend would decide without them. Refused ones are
    // asked for separately, and dropRefused deals with those that go.
    if (transcript.unsent().isWaiting) throw new HostFailure("NO_CONNECTION", UNREACHABLE);
  }

  /** Drops what the backend never took: it would come back with the next look at the conversation. */
  async function dropRefused(transcript: Transcript, going: readonly string[]): Promise<boolean> {
    // Refused messages before the point of return stay where they are.
    const refused = transcript.unsent().refused.filter((id) => going.includes(id));
    for (const id of refused) await transcript.remove(id);
    // Removing changes the transcript, so it has to be level with the backend again before the
    // impact is read anew.
    if (refused.length > 0) await requireSent(transcript);
    return refused.length > 0;
  }

  function readImpact({ userId, sessionId }: SessionRef, message_id: string, keep: RewindKeep) {
    const query = { message_id, keep };
    const signal = AbortSignal.timeout(ANSWER_MS);
    return requests.call(userId, CHAT.REWIND_IMPACT(sessionId), { method: "GET", query, signal });
  }

  /**
   * An undo is possible only until the person's next message. What they may have written themselves stays in the
   * workspace's list of moments, or in its place.
   */
  async function keepOwn(session: SessionRef, planned: readonly PlannedFile[], { moves, left }: Division) {
    const own = new Set(
      planned.flatMap(({ folder, path, mayBeOwn }) => (mayBeOwn ? join(folder, path) : [])),
    );
    // Files that stay anyway are not overwritten and need no copy. If none of the moves is in
    // doubt, the backend isn't asked at all.
    const unsure = moves.filter(({ folder, path }) => own.has(join(folder, path)));
    if (unsure.length === 0) return { moves, left };
    try {
      const { userId, sessionId } = session;
      const place = await requests.call(userId, CHAT.SESSION(sessionId), { method: "GET" });
      // A state is kept for a whole folder, so ten unsure files in one folder make one entry in
      // the list.
      for (const folder of new Set(unsure.map((move) => move.folder))) {
        const body = {
          space_id: place.workspace_id ?? place.space_id,
          file_checkpoint_hash: await files.keepState(folder, session, BEFORE_REWIND),
          file_checkpoint_folder: folder,
          trigger: BEFORE_REWIND,
          anchor_session_id: sessionId,
        };
        await requests.call(userId, SPACE_CHECKPOINT.CREATE, { method: "POST", body });
      }
      return { moves, left };
    } catch (error) {
      // One failure keeps all unsure files in place, even those in a folder whose entry was
      // already made. The other moves go on, and the files that stay are reported as not_kept.
      warn("what may be the person's own stays, as it can't be kept", error, session);
      const staying = unsure.map(({ folder, path }) => ({
        path: join(folder, path),
        reason: "not_kept" as const,
      }));
      return { moves: without(moves, staying), left: [...left, ...staying] };
    }
  }

  // A planned file with a reason stays, the others become moves from what is there now to what is
  // to be there. Of three files, one with a reason and one that keep reports, a single move
  // remains and two are left.
  async function divide(planned: readonly PlannedFile[]): Promise<Division> {
    const moves = planned.flatMap(({ folder, path, now, to, reason }) =>
      reason ? [] : [{ folder, path, from: now, to }],
    );
    const left = planned.flatMap(({ folder, path, reason }) =>
      reason ? [{ path: join(folder, path), reason }] : [],
    );
    // Runs before anything moves, and answers the files that can't be moved after all.
    const changed = await files.keep(moves);
    return { moves: without(moves, changed), left: [...left, ...changed] };
  }

  /**
   * Files first: they can be put forward again. Once the backend has hidden the messages, it is done. Answers the files
   * that somebody has changed meanwhile, too.
   */
  function perform(note: Note): Promise<{ rewind: Rewind; left: LeftFile[] }> {
    return inTurn(note.session.sessionId, async () => {
      // Must come before the first file moves: after a crash the note is the only thing that tells
      // settle what to put forward again.
      await writeNote(accounts, note);
      // The files are put forward before the error goes on. If that fails too, the note stays and
      // settle tries again.
      const left = await moveFiles(note).catch(async (error) => {
        await forward(note);
        throw error;
      });
      const rewind = await tell(note).catch(async (error) => {
        // A refusal below 500, such as 409, is a clear no, so nothing needs to be looked up. After
        // 502 or a broken connection the backend may have done it all the same, and the list has
        // to tell.
        const isRefused = error instanceof BackendRefusal && error.status < 500;
        // only the answer may have got lost
        const done = isRefused ? null : await findDone(note).catch(() => undefined);
        // Three outcomes part here. Undefined means that the list couldn't be read, so files and
        // note stay as they are until settle knows more. A rewind that was found counts as
        // success, and null means that it never happened and the files go forward again.
        if (done === undefined) throw new HostFailure("NO_CONNECTION", IN_BETWEEN);
        if (done) return done;
        await forward(note);
        throw error;
      });
      // The backend has already decided, so an error here doesn't make the rewind fail. A note
      // that remains has the next settle finish it.
      await finish(note).catch((error) => warn("a rewind waits to be ended", error, note.session));
      return { rewind, left };
    });
  }

  /** Answers those that stay after all; the note names the others. */
  async function moveFiles(note: Note): Promise<LeftFile[]> {
    const left = await files.move(note.moves);
    if (left.length === 0) return left;
    // The note is changed in place, since perform hands the same object to tell. The request
    // therefore reports the files as they really ended up.
    note.moves = without(note.moves, left);
    if (note.request) {
      note.request.left.push(...left);
      note.request.restored = countFiles(note.moves);
    }
    // Written again so that a later forward doesn't touch files that were never moved.
    await writeNote(accounts, note);
    return left;
  }

  // A note carries either undoes or a request. The assertion on the request relies on that.
  async function tell({ session, request, undoes }: Note): Promise<Rewind> {
    const { userId, sessionId } = session;
    const signal = AbortSignal.timeout(ANSWER_MS);
    const { rewind } = undoes
      ? await requests.call(userId, CHAT.UNDO_REWIND(sessionId, undoes), { method: "DELETE", signal })
      : await requests.call(userId, CHAT.REWIND(sessionId), { method: "POST", body: request!, signal });
    return rewind;
  }

  /** Has this computer follow a way back that counts. May be done twice. */
  async function finish(note: Note) {
    const { session, moves, undoes, request, since, messageIds } = note;
    const id = undoes ?? request!.id;
    // The undo of rewind 7 is recorded as undo:7 and the rewind itself as rewind:7, so a search
    // for the rewind's steps doesn't find those of its undo.
    const runId = undoes ? `undo:${id}` : nameOf(id);
    // Settle may finish a note whose steps were already recorded, and adding them twice would put
    // the same change into the history again.
    const isNoted = (await files.steps(session)).some((step) => step.runId === runId);
    for (const [folder, own] of isNoted ? [] : Map.groupBy(moves, (move) => move.folder)) {
      const changes = own.map(({ path, from, to }) => ({ path, before: from, after: to }));
      // The way back becomes a step of its own, which undo can plan from. Its empty messageId
      // keeps it from being taken for the work of a message.
      await files.add(session, { runId, messageId: "", folder, at: new Date().toISOString(), changes });
    }
    if (since) await files.forgetAnswers(session, since);
    // without it, the next run asks
    await transcripts.open(session).catch((error) => warn("a conversation isn't level yet", error, session));
    // Comes after the steps and the forgotten answers: if one of those throws, the note is still
    // there and finish runs again.
    await removeNote(accounts, note);
    // Tells whoever has the session open here; if it isn't open, nothing is sent.
    around
      .find(session.sessionId)
      ?.emit(
        undoes
          ? { type: "agent.stream.unrevert", payload: { rewind_id: id } }
          : { type: "agent.stream.rollback", payload: { message_ids: messageIds } },
      );
  }

  /** Nothing has happened. False when not even that could be done: it is tried again. */
  async function forward(note: Note): Promise<boolean> {
    // The note goes only after the files have been moved. An error in between leaves it for the
    // next round, and false lets settle report that the session isn't ready.
    try {
      await files.move(backwards(note.moves));
      await removeNote(accounts, note);
      return true;
    } catch (error) {
      warn("files can't be put forward again", error, note.session);
      return false;
    }
  }

  /** Ends what a crash or a lost connection has left in between. False when that isn't possible yet. */
  function settle(session: SessionRef): Promise<boolean> {
    return inTurn(session.sessionId, async () => {
      const note = await readNote(accounts, session);
      if (!note) return true;
      // Drafts go before the files are touched again in either direction.
      removeHalfWritten(note);
      try {
        // If the list can't be read, findDone throws and neither way is taken. Guessing could put
        // files forward although the messages are already hidden.
        if (!(await findDone(note))) return await forward(note);
        await finish(note);
        return true;
      } catch (error) {
        warn("a rewind waits to be ended", error, session);
        return false;
      }
    });
  }

  /** Removes what a host that has ended has left half-written in the person's folders. */
  function removeHalfWritten({ session, moves }: Note) {
    try {
      // Several files in one folder need a single look at it.
      const folders = new Set(moves.map(({ folder, path }) => dirname(join(folder, path))));
      for (const folder of folders) removeDrafts(folder, { before: HOST_START });
    } catch (error) {
      warn("half-written files stay in a folder", error, session);
    }
  }

  function listRewinds({ userId, sessionId }: SessionRef) {
    const signal = AbortSignal.timeout(LOOK_MS);
    return requests.call(userId, CHAT.REWINDS(sessionId), { method: "GET", signal });
  }

  // The backend knows the rewinds of all devices, while the steps here know only this one.
  async function hasRestoredFiles(session: SessionRef, rewindId: string): Promise<boolean> {
    const { rewinds } = await listRewinds(session);
    return rewinds.some(({ id, restored }) => id === rewindId && restored > 0);
  }

  /** Finds a way back that was taken; null when the backend knows nothing of it. */
  async function findDone({ session, undoes, request }: Note): Promise<Rewind | null> {
    const asked = listRewinds(session);
    const { rewinds } = await asked.catch((error) => {
      // the conversation itself has gone
      if (error instanceof BackendRefusal && error.status === 404) return { rewinds: [] as Rewind[] };
      throw error;
    });
    const found = rewinds.find(({ id }) => id === (undoes ?? request?.id));
    // A rewind that is to be undone stands in the list either way, so finding it proves nothing.
    // Only undone_at shows that the undo was taken, whereas for a rewind its presence is enough.
    return found && (!undoes || found.undone_at) ? found : null;
  }

  async function settleAll() {
    try {
      // One session after another. An error outside settle's own handling ends this round, and the
      // timer begins a new one.
      for (const session of await unsettled(accounts)) await settle(session);
    } catch (error) {
      log.write("error", "agents", `unfinished rewinds can't be looked for: ${messageOf(error)}`);
    }
  }

  function warn(what: string, error: unknown, { sessionId }: SessionRef) {
    log.write("warn", "agents", `${what}: ${messageOf(error)}`, { session: sessionId });
  }
}

const STALE = "The conversation has changed. Look at it again.";
const UNREACHABLE = "Norvane's server can't be reached, so nothing was taken back.";
const IN_BETWEEN = "Norvane's server can't be reached. As soon as it answers, this is ended or undone.";

/**
 * Fills in an empty list and an empty record, so that plan gets both whatever the request
 * contains.
 */
const unsavedIn = ({ unsaved = [], unsavedTexts = {} }: Unsaved): Unsaved => ({ unsaved, unsavedTexts });

/** The name under which the files' own steps stand in their history. */
const nameOf = (rewindId: string) => `rewind:${rewindId}`;

/** How many files these moves concern: one that moves back is one. */
const countFiles = (moves: readonly Move[]): number =>
  moves.length - movesBack(moves.map(({ from: now, ...move }) => ({ ...move, now }))).size;

/**
 * Compares joined paths, so that a file of the same name in another folder isn't taken out with
 * it.
 */
const without = (moves: readonly Move[], left: readonly LeftFile[]): Move[] =>
  moves.filter(({ folder, path }) => !left.some((file) => file.path === join(folder, path)));

/**
 * Null stands for no file, for content that isn't held and for content that isn't text. Callers
 * that must tell these apart look at the map themselves, as readTurn does.
 */
const textOf = (texts: ReadonlyMap<string, string | null>, file: { blob: string } | null) =>
  (file && texts.get(file.blob)) ?? null;

/** The ids of the messages that go, as this computer has them. */
function goingOf(messages: readonly { id: string }[], { first_message_id: first }: RewindImpact): string[] {
  // With messages a, b and c and b as the first that goes, the answer is b and c. If the first
  // isn't known here, none are named.
  const start = messages.findIndex(({ id }) => id === first);
  return start < 0 ? [] : messages.slice(start).map(({ id }) => id);
}

/** The steps from the first that belongs to what goes; later ones build on it. */
function stepsFrom(
  all: readonly FileStep[],
  { run_ids: runIds }: RewindImpact,
  messageIds: readonly string[],
): FileStep[] {
  // Copied steps belong to the conversation this one was forked from, so its files are not taken
  // back from here.
  const steps = all.filter(({ isCopied }) => !isCopied);
  const going = new Set([...runIds, ...messageIds]);
  // Either the run or the message of a step may tell that it goes. If the second of four steps is
  // the first to match, steps two to four are answered, even if the third matches nothing.
  const start = steps.findIndex(({ runId, messageId }) => going.has(runId) || going.has(messageId));
  return start < 0 ? [] : steps.slice(start);
}
