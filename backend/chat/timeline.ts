/*
 * Puts the HTTP routes for rewinds, forks and checkpoints on the backend's api. A handler checks
 * its body or query against a schema in requests, settles who asks, hands the work to a sibling
 * module and wraps the result with answer. Session routes get their asker from admit, which the
 * caller supplies; checkpoint routes ask sessions.signedIn, as their paths name no session. After
 * a change, the rewind, undo, retry, fork and unfork routes also tell others of it, and they do so
 * once the work is done, so that a failed call announces nothing.
 */
import type { Context } from "hono";
import { z } from "zod";
import { CHAT, type RewindAnswer } from "#protocol/api/chat.ts";
import { SPACE_CHECKPOINT } from "#protocol/api/checkpoint.ts";
import type { TurnSummary } from "#protocol/agent/timeline.ts";
import type { CheckpointPolicy } from "#protocol/host/checkpoint.ts";
import type { Backend } from "../core/backend.ts";
import { answer, pathId, readBody, readQuery, route } from "../core/http.ts";
import { addCheckpoint, listCheckpoints, readCheckpoint } from "./checkpoints.ts";
import { forkSession, unforkSession } from "./forks.ts";
import { readSession } from "./records.ts";
import {
  type Asker,
  listRewinds,
  readImpact,
  retryRecords,
  rewind,
  takeBackRecords,
  undoRewind,
} from "./rewinds.ts";
import { tellSessionChanged } from "./tellSession.ts";

/**
 * An empty id is refused, but no particular form is asked for: whatever has 1 to 200 characters
 * passes.
 */
const id = z.string().min(1).max(200);
const keep = z.enum(["before", "upTo"]);
/**
 * Takes JSON numbers from 0 up without converting text, so "3" is refused here. The limit and
 * offset of checkpoints are coerced instead, because a query string delivers them as text.
 */
const count = z.number().int().min(0);
const path = z.string().min(1).max(10_000);

/**
 * z.object drops keys that it doesn't know. In takeBack the union tries message_id first, so a
 * body with both ids comes through with message_id alone.
 */
const requests = {
  rewind: z.object({
    id,
    target_message_id: id,
    keep,
    revision: count,
    leave: z.array(path).max(10_000),
    records_too: z.boolean(),
    reason: z.string().max(1_000),
    restored: count,
    left: z.array(
      z.object({
        path,
        reason: z.enum([
          "changed_since",
          "changed_between",
          "not_kept",
          "not_allowed",
          "left_out",
          "place_taken",
        ]),
      }),
    ),
  }),
  impact: z.object({ message_id: id, keep }),
  retry: z.object({ rewind_id: id.optional() }),
  takeBack: z.union([z.object({ message_id: id }), z.object({ rewind_id: id })]),
  fork: z.object({ fork_anchor_message_id: id.optional() }),
  checkpoint: z.object({
    space_id: id,
    file_checkpoint_hash: z.string().max(64).optional(),
    file_checkpoint_folder: path.optional(),
    agent_run_id: z.string().max(200).optional(),
    trigger: z.string().min(1).max(100).optional(),
    user_prompt: z.string().max(10_000).optional(),
    anchor_session_id: id.optional(),
    anchor_message_id: id.optional(),
    checkpoint_policy: z.custom<CheckpointPolicy>((value) => typeof value === "object").optional(),
    diff_summary: z.custom<TurnSummary>((value) => typeof value === "object").optional(),
  }),
  checkpoints: z.object({
    limit: z.coerce.number().int().min(1).max(100).optional(),
    offset: z.coerce.number().int().min(0).optional(),
  }),
};

/** A list of all files that a turn has changed. */
const MAX_REWIND_BYTES = 16 * 1024 * 1024;

/**
 * What addTimeline needs from whoever sets it up. The handlers rely on admit to give both userId
 * and sessionId.
 */
interface Surroundings {
  /** Who asks about the session of the path, which must be theirs. */
  admit(c: Context): Asker;
  /**
   * Gets the answer without its isNew mark. It is called for a new rewind, and for a new undo
   * unless that undo concerned records.
   */
  tellRewound(asker: Asker, answer: RewindAnswer): void;
}

/** Going back, forks, and the moments to which one can go back. */
export function addTimeline(backend: Backend, { admit, tellRewound }: Surroundings) {
  const { api, sessions } = backend;

  api.get(route(CHAT.REWINDS, "id"), (c) => {
    const { sessionId } = admit(c);
    return answer<typeof CHAT.REWINDS>(c, { rewinds: listRewinds(backend, sessionId) });
  });

  api.get(route(CHAT.REWIND_IMPACT, "id"), async (c) => {
    const { message_id, keep } = readQuery(c, requests.impact);
    // admit runs while the arguments are gathered, so if it throws, readImpact has not begun.
    return answer<typeof CHAT.REWIND_IMPACT>(c, await readImpact(backend, admit(c), message_id, keep));
  });

  api.post(route(CHAT.REWIND, "id"), async (c) => {
    // The byte limit is reached before the schema's own limits: 10,000 paths of 10,000 characters
    // would be 100 million, while 16 MiB are 16,777,216 bytes, or some 1,600 for each of 10,000
    // paths.
    const request = await readBody(c, requests.rewind, MAX_REWIND_BYTES);
    const asker = admit(c);
    // isNew is split off because it is meant for this handler and not for the client. Where it is
    // false, the client still gets its full answer, but nobody is told a second time.
    const { isNew, ...done } = await rewind(backend, asker, request);
    if (isNew) tellRewound(asker, done);
    return answer<typeof CHAT.REWIND>(c, done);
  });

  api.delete(route(CHAT.UNDO_REWIND, "id", "rewindId"), async (c) => {
    const asker = admit(c);
    const { isNew, ...done } = await undoRewind(backend, asker, pathId(c, "rewindId"));
    // Needs both conditions: an undo that is not new, or one whose rewind is_of_records, is
    // answered without tellRewound.
    if (isNew && !done.rewind.is_of_records) tellRewound(asker, done);
    return answer<typeof CHAT.UNDO_REWIND>(c, done);
  });

  api.post(route(CHAT.RETRY_RECORDS, "id"), async (c) => {
    const request = await readBody(c, requests.retry);
    const asker = admit(c);
    const done = await retryRecords(backend, asker, request);
    // The session is read after retryRecords has finished, so the message carries the record as
    // the retry left it.
    tellSessionChanged(backend, asker.userId, readSession(backend, asker.sessionId), "updated");
    return answer<typeof CHAT.RETRY_RECORDS>(c, done);
  });

  api.post(route(CHAT.TAKE_BACK_RECORDS, "id"), async (c) => {
    const request = await readBody(c, requests.takeBack);
    return answer<typeof CHAT.TAKE_BACK_RECORDS>(c, await takeBackRecords(backend, admit(c), request));
  });

  api.post(route(CHAT.FORK, "id"), async (c) => {
    const { fork_anchor_message_id: anchor } = await readBody(c, requests.fork);
    const { userId, sessionId } = admit(c);
    // forkSession gives back an id, from which the whole record is read. Without an anchor in the
    // body it gets undefined.
    const fork = readSession(backend, forkSession(backend, sessionId, anchor));
    tellSessionChanged(backend, userId, fork, "created");
    // The session that was forked is announced as well, and read anew after the fork.
    tellSessionChanged(backend, userId, readSession(backend, sessionId), "updated");
    return answer<typeof CHAT.FORK>(c, fork);
  });

  api.post(route(CHAT.UNFORK, "id"), (c) => {
    const { userId, sessionId } = admit(c);
    // Must be read before unforkSession, while the record still names the session from which it
    // was forked.
    const parent = readSession(backend, sessionId).forked_from_id;
    unforkSession(backend, sessionId);
    const session = readSession(backend, sessionId);
    tellSessionChanged(backend, userId, session, "updated");
    // A session without a parent announces itself alone.
    if (parent) tellSessionChanged(backend, userId, readSession(backend, parent), "updated");
    return answer<typeof CHAT.UNFORK>(c, session);
  });

  api.post(SPACE_CHECKPOINT.CREATE, async (c) => {
    // The asker is settled before the body is read: if signedIn throws, up to 16 MiB need not be
    // taken in.
    const asker = sessions.signedIn(c.req);
    const request = await readBody(c, requests.checkpoint, MAX_REWIND_BYTES);
    return answer<typeof SPACE_CHECKPOINT.CREATE>(c, addCheckpoint(backend, asker, request));
  });

  api.get(route(SPACE_CHECKPOINT.LIST, "id"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    // Both the user and the space of the path go along, so the list can be bound to the two of
    // them.
    const page = listCheckpoints(backend, userId, pathId(c, "id"), readQuery(c, requests.checkpoints));
    return answer<typeof SPACE_CHECKPOINT.LIST>(c, page);
  });

  api.get(route(SPACE_CHECKPOINT.DETAIL, "id"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    return answer<typeof SPACE_CHECKPOINT.DETAIL>(c, readCheckpoint(backend, userId, pathId(c, "id")));
  });
}
