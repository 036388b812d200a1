import type { Context } from "hono";
import { z } from "zod";
import { memoryToolsOf } from "#protocol/agent/config.ts";
import { HINT_LENGTH, MEMORY, MEMORY_LENGTH, MEMORY_TYPES } from "#protocol/api/memory.ts";
import type { BackendPart } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId, readBody, readQuery, route } from "../core/http.ts";
import { inSlices } from "../core/slices.ts";
import { every, HOUR, isoTime, SECOND } from "../core/time.ts";
import { readAgent } from "../agents/records.ts";
import { requireOwnSession } from "../chat/rights.ts";
import { requireRole } from "../organizations/rights.ts";
import { closestMemories } from "./closeness.ts";
import { tellDevices } from "./devices.ts";
import { memoryFailure } from "./failures.ts";
import { observeConversations } from "./observe.ts";
import { createPortraits } from "./portrait.ts";
import { recall } from "./recall.ts";
import { eraseForgotten, eraseRecalled } from "./recalled.ts";
import {
  addMemory,
  announce,
  correctMemory,
  enabledSince,
  forgetAll,
  forgetMemory,
  listMemories,
  makeRoom,
  recordOf,
  requireMemory,
} from "./records.ts";
import { noteable } from "./safeWords.ts";
import { MEMORY_MIGRATIONS, type MemoryRow, type Owner } from "./schema.ts";

/** How long after the start the index is warmed up: once the window has opened. */
const WARMS_AFTER = 5 * SECOND;
const MOST_FOUND = 200;
const MOST_IMPORTANT = 5;

const content = z.string().trim().min(1).max(MEMORY_LENGTH);
const requests = {
  preferences: z.object({ organization_id: z.string().min(1) }),
  newPreferences: z.object({ organization_id: z.string().min(1), is_enabled: z.boolean() }),
  list: z.object({
    type: z.enum(MEMORY_TYPES).optional(),
    q: z.string().max(1_000).optional(),
    cursor: z.string().optional(),
    limit: z.coerce.number().int().min(1).max(100).default(30),
  }),
  correct: z.object({ content }),
  hint: z.object({ text: z.string().trim().min(1).max(HINT_LENGTH.most) }),
  recall: z.object({
    agent_id: z.string().min(1),
    session_id: z.string().min(1),
    message_id: z.string().min(1),
    text: z.string(),
  }),
  write: z.object({ title: z.string().trim().max(200), content, session_id: z.string().min(1) }),
};

/** What agents note of their work with each person, who alone reads it, mends it and has it forgotten. */
export const memory: BackendPart = (backend) => {
  const { api, db, hooks, now, reader, sessions } = backend;
  db.migrate("memory", MEMORY_MIGRATIONS);
  reader("memory").serve(import.meta.resolve("./closeness.ts"));
  const portraits = createPortraits(backend);
  const endObserving = observeConversations(backend, portraits.consider);
  const endErasing = every(HOUR, () => void inSlices(eraseForgotten(backend)).catch(console.error));
  const warming = setTimeout(() => void warmUp().catch(console.error), WARMS_AFTER).unref();
  hooks.on("agentGone", ({ agentId }) => eraseRecalled(backend, { agentId }));
  hooks.on("deviceOnLine", (device) => tellDevices(backend, device));
  hooks.on("memberGone", ({ organizationId, userId }) => {
    switchOff(userId, organizationId);
    portraits.forget(userId, organizationId);
  });

  api.get(MEMORY.PREFERENCES, (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { organization_id } = readQuery(c, requests.preferences);
    requireRole(backend, organization_id, userId);
    const is_enabled = enabledSince(backend, userId, organization_id) !== null;
    return answer<typeof MEMORY.PREFERENCES>(c, { organization_id, is_enabled });
  });

  api.patch(MEMORY.UPDATE_PREFERENCES, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const preferences = await readBody(c, requests.newPreferences);
    const { organization_id, is_enabled } = preferences;
    requireRole(backend, organization_id, userId);
    // what was said while notes were off is never read
    if (is_enabled)
      db.run`INSERT OR IGNORE INTO memory_preferences (user_id, organization_id, enabled_at)
        VALUES (${userId}, ${organization_id}, ${isoTime(now())})`;
    else switchOff(userId, organization_id);
    for (const { id } of db.all<{
      id: string;
    }>`SELECT id FROM agents WHERE organization_id = ${organization_id}`)
      announce(backend, { userId, agentId: id });
    return answer<typeof MEMORY.UPDATE_PREFERENCES>(c, preferences);
  });

  api.get(route(MEMORY.LIST, "agentId"), async (c) => {
    const { owner } = ownerOf(c);
    const { q, ...query } = readQuery(c, requests.list);
    const page = q?.trim() ? await find(owner, q, query) : listMemories(backend, owner, query);
    return answer<typeof MEMORY.LIST>(c, page);
  });

  api.patch(route(MEMORY.CORRECT, "id"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { content: words } = await readBody(c, requests.correct);
    const row = requireMemory(backend, userId, pathId(c, "id"));
    const corrected = correctMemory(backend, row, requireNoteable(words));
    announce(backend, { userId, agentId: row.agent_id });
    return answer<typeof MEMORY.CORRECT>(c, corrected);
  });

  api.delete(route(MEMORY.FORGET, "id"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    const row = requireMemory(backend, userId, pathId(c, "id"));
    forgetMemory(backend, row);
    announce(backend, { userId, agentId: row.agent_id });
    return answer<typeof MEMORY.FORGET>(c);
  });

  api.delete(route(MEMORY.FORGET_ALL, "agentId"), (c) => {
    const { owner } = ownerOf(c);
    forgetAll(backend, owner);
    announce(backend, owner);
    return answer<typeof MEMORY.FORGET_ALL>(c);
  });

  api.post(route(MEMORY.USEFUL, "id"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { id, importance: before, agent_id: agentId } = requireMemory(backend, userId, pathId(c, "id"));
    const importance = Math.min(MOST_IMPORTANT, before + 1);
    db.run`UPDATE memories SET importance = ${importance} WHERE id = ${id}`;
    announce(backend, { userId, agentId });
    return answer<typeof MEMORY.USEFUL>(c, { importance });
  });

  api.get(route(MEMORY.EXPORT, "agentId"), (c) => {
    const { owner } = ownerOf(c);
    const { items } = listMemories(backend, owner, { limit: Number.MAX_SAFE_INTEGER - 1 });
    return answer<typeof MEMORY.EXPORT>(c, { memories: items });
  });

  api.get(route(MEMORY.PORTRAIT, "agentId"), (c) =>
    answer<typeof MEMORY.PORTRAIT>(c, portraits.read(ownerOf(c).owner)),
  );

  api.post(route(MEMORY.HINT, "agentId"), async (c) => {
    const { text } = await readBody(c, requests.hint);
    const { owner } = ownerOf(c);
    portraits.addHint(owner, text);
    return answer<typeof MEMORY.HINT>(c, { ...portraits.read(owner), distill_dispatched: true });
  });

  api.post(route(MEMORY.DISTILL, "agentId"), (c) => {
    const { owner } = ownerOf(c);
    const accepted = portraits.distill(owner);
    return answer<typeof MEMORY.DISTILL>(c, { ...portraits.read(owner), accepted });
  });

  api.post(MEMORY.RECALL, async (c) => {
    const { userId } = requireHost(c);
    const { agent_id, ...question } = await readBody(c, requests.recall);
    const agent = readAgent(backend, userId, agent_id);
    requireOwnSession(backend, userId, question.session_id);
    const isOn = enabledSince(backend, userId, agent.organization_id) !== null;
    const text = isOn ? await recall(backend, { userId, agentId: agent.id }, question) : "";
    return answer<typeof MEMORY.RECALL>(c, { text });
  });

  api.post(route(MEMORY.WRITE, "agentId"), async (c) => {
    requireHost(c);
    const { owner, agent } = ownerOf(c);
    const { title, content: words, session_id } = await readBody(c, requests.write);
    requireOwnSession(backend, owner.userId, session_id);
    if (!enabledSince(backend, owner.userId, agent.organization_id)) throw memoryFailure("MEMORY_DISABLED");
    if (!memoryToolsOf(agent.agent_config).mayWrite) throw failure("PERMISSION_DENIED");
    const whole = title && !words.startsWith(title) ? `${title}: ${words}` : words;
    const note = { memory_type: "insight" as const, content: requireNoteable(whole), importance: 3 };
    const added = addMemory(backend, owner, { ...note, tags: [], session_id });
    makeRoom(backend, owner);
    announce(backend, owner);
    return answer<typeof MEMORY.WRITE>(c, added, 201);
  });

  return () => {
    clearTimeout(warming);
    endObserving();
    endErasing();
  };

  /** The first message of the day doesn't wait for the thread and its words. */
  async function warmUp() {
    const latest = db.get<MemoryRow>`SELECT * FROM memories ORDER BY id DESC LIMIT 1`;
    if (latest)
      await closestMemories(backend, {
        userId: latest.user_id,
        agentId: latest.agent_id,
        text: "",
        most: 0,
      });
  }

  /** Whose notes are asked for: those of the sender, with an agent of theirs. */
  function ownerOf(c: Context) {
    const { userId } = sessions.signedIn(c.req);
    const agent = readAgent(backend, userId, pathId(c, "agentId"));
    return { agent, owner: { userId, agentId: agent.id } satisfies Owner };
  }

  function requireHost(c: Context) {
    const who = sessions.signedIn(c.req);
    if (!sessions.isHostItself(c.req)) throw failure("PERMISSION_DENIED");
    return who;
  }

  /** The notes stay, but no model reads them any more, in running conversations neither. */
  function switchOff(userId: string, organizationId: string) {
    const heard = db.all<{ agentId: string }>`SELECT DISTINCT agent_id AS agentId
      FROM memory_recalls JOIN agents ON agents.id = agent_id
      WHERE memory_recalls.user_id = ${userId} AND organization_id = ${organizationId} AND forgotten_at IS NULL`;
    for (const { agentId } of heard) eraseRecalled(backend, { userId, agentId });
    db.run`DELETE FROM memory_preferences WHERE user_id = ${userId} AND organization_id = ${organizationId}`;
  }

  /** The cursor counts those that were found before. */
  async function find(
    owner: Owner,
    text: string,
    query: { type?: string | undefined; cursor?: string | undefined; limit: number },
  ) {
    const from = Number(query.cursor) || 0;
    const found = (await closestMemories(backend, { ...owner, text, most: MOST_FOUND })).flatMap(
      (id) =>
        db.get<MemoryRow>`SELECT * FROM memories WHERE id = ${id} AND user_id = ${owner.userId}
        AND (${query.type ?? null} IS NULL OR memory_type = ${query.type ?? null})` ?? [],
    );
    const end = from + query.limit;
    return {
      items: found.slice(from, end).map(recordOf),
      next_cursor: found.length > end ? String(end) : null,
    };
  }
};

function requireNoteable(text: string): string {
  const words = noteable(text);
  if (!words) throw memoryFailure("HOLDS_SECRET");
  return words;
}
