/*
 * Ties the history of resources to HTTP and to the clock. Each route finds out who is asking,
 * looks up the resource, either directly or through a version with `admitToVersion`, checks the
 * person's role and leaves the rest to `keep.ts` and `records.ts`. Without a request, versions are
 * made when an agent's run ends and when a person has worked for ten minutes, and old ones are
 * deleted hourly. That work comes as generators which run in the background, and the part returns
 * a function that ends both timers.
 */
import { z } from "zod";
import { isActiveRun } from "#protocol/api/chat.ts";
import { VERSION } from "#protocol/api/version.ts";
import { findFacts } from "../access/request.ts";
import { requireOn } from "../access/roles.ts";
import type { BackendPart } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId, readBody, readQuery, route } from "../core/http.ts";
import { HOUR, MINUTE, every, isoTime } from "../core/time.ts";
import { inSlices } from "../core/slices.ts";
import { title } from "../core/titles.ts";
import { AGENT_STEP_MIGRATIONS } from "./agentSteps.ts";
import { forgetOldVersions } from "./forget.ts";
import { keepLongWork, keepVersion, keepWorkOf } from "./keep.ts";
import { admitToVersion, contentOf, listVersions, readVersion } from "./records.ts";
import { VERSION_MIGRATIONS } from "./schema.ts";

const resource = { resource_type: z.string(), resource_id: z.string() };

/**
 * A cursor is a version number that arrives as query text, hence the coercion. In `update` a
 * missing name leaves the old one, whereas null takes it away.
 */
const requests = {
  list: z.object({
    ...resource,
    named: z.literal("true").optional(),
    cursor: z.coerce.number().int().optional(),
  }),
  keep: z.object({ ...resource, name: title.optional() }),
  update: z.object({ name: title.nullable().optional(), is_pinned: z.boolean().optional() }),
};

/** What documents and decks were before: their versions, what agents changed, and words that can't be merged. */
export const versions: BackendPart = (backend) => {
  const { api, db, hooks, resources, sessions, now } = backend;
  db.migrate("agentSteps", AGENT_STEP_MIGRATIONS);
  db.migrate("recoveryDrafts", VERSION_MIGRATIONS);

  api.get(VERSION.LIST, (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { resource_type, resource_id, named, cursor } = readQuery(c, requests.list);
    const facts = findFacts(backend, resource_type, resource_id);
    // No level is asked for, because someone who may merely read can still have drafts in the
    // list; `listVersions` leaves out what they may not see.
    requireOn(backend, userId, facts);
    const page = listVersions(backend, userId, facts, { isNamed: named === "true", cursor });
    return answer<typeof VERSION.LIST>(c, page);
  });

  api.post(VERSION.KEEP, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { resource_type, resource_id, name } = await readBody(c, requests.keep);
    const facts = findFacts(backend, resource_type, resource_id);
    requireOn(backend, userId, facts, "editor");
    const kept = keepVersion(backend, facts, { ...(name && { name }) });
    return answer<typeof VERSION.KEEP>(c, {
      version: kept === undefined ? null : readVersion(backend, userId, facts, kept),
    });
  });

  api.patch(route(VERSION.UPDATE, "id"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const changes = await readBody(c, requests.update);
    const { version, facts } = admitToVersion(backend, userId, pathId(c, "id"));
    // Authors get past `admitToVersion` to their own drafts even without the right to edit, so
    // that right is asked for separately.
    requireOn(backend, userId, facts, "editor");
    const { name, is_pinned } = { ...version, ...changes };
    // whoever lets one go that is old already has as long to think again
    db.run`UPDATE versions SET name = ${name}, is_pinned = ${Number(is_pinned)},
      aging_since = iif(aging_since IS NULL, NULL, ${isoTime(now())}) WHERE id = ${version.id}`;
    return answer<typeof VERSION.UPDATE>(c, { version: readVersion(backend, userId, facts, version.id) });
  });

  api.post(route(VERSION.RESTORE, "id"), async (c) => {
    const who = sessions.actor(c.req);
    const { version, facts } = admitToVersion(backend, who.userId, pathId(c, "id"));
    requireOn(backend, who.userId, facts, "editor");
    const { past } = resources.kindOf(facts.type)!;
    if (!past) throw failure("NOT_FOUND");
    await past.restore(who, facts.id, contentOf(backend, version).content, Boolean(version.is_part));
    // If what stands there now equals the newest version, that one is the answer and no new one is
    // made.
    const restored = keepVersion(backend, facts)!;
    return answer<typeof VERSION.RESTORE>(c, {
      version: readVersion(backend, who.userId, facts, restored),
    });
  });

  api.get(route(VERSION.PREVIEW, "id"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { version, facts } = admitToVersion(backend, userId, pathId(c, "id"));
    const { past } = resources.kindOf(facts.type)!;
    if (!past) throw failure("NOT_FOUND");
    const { content, before } = contentOf(backend, version);
    return answer<typeof VERSION.PREVIEW>(c, past.preview(facts.id, content, before));
  });

  // a version takes longer than whoever tells of the end should wait for
  hooks.on("runChanged", ({ sessionId, run }) => {
    // `keepWorkOf` queries the open work at the moment it is called, so the call stands inside the
    // callback, after the commit.
    if (!isActiveRun(run))
      db.afterCommit(() => inBackground(keepWorkOf(backend, { id: run.run_id, session_id: sessionId })));
  });
  // Work that began at 12:00:30 is too young for a round at 12:10:00 and is kept by the one at
  // 12:11:00, so a sitting can last almost eleven minutes.
  const endings = [
    every(MINUTE, () => inBackground(keepLongWork(backend))),
    every(HOUR, () => inBackground(forgetOldVersions(backend))),
  ];
  return () => endings.forEach((end) => end());
};

/**
 * Nobody awaits this, so a failure is logged here rather than left as an unhandled rejection.
 */
const inBackground = (work: Iterable<unknown>) =>
  void inSlices(work).catch((error) => console.error("[backend] versions:", error));
