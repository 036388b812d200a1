/*
 * Gives an agent up to three tools for its notes: search, delete and write, each a request in the
 * name of the run's person. Searching and the test before a deletion share one lookup, find. A
 * deletion goes through that test twice, once before the person is asked and once before the note
 * goes. Failed requests all pass through explain, which speaks of them as a "note".
 */
import { z } from "zod";
import { MEMORY, MEMORY_LENGTH, type MemoryRecord } from "#protocol/api/memory.ts";
import type { OwnRequests } from "../../requests/ownRequests.ts";
import type { Access, CheckJob, MemoryAccess, RunRef, Tool } from "../contracts.ts";
import { ToolFailure } from "./failure.ts";
import { explainAs } from "./resources.ts";

const MOST_FOUND = 20;

const inputs = {
  search: z.object({
    query: z.string().min(1).describe("Words that the notes are about"),
    cursor: z.string().optional().describe("Of the last answer, for more"),
  }),
  delete: z.object({
    memory_id: z.string().min(1).describe("The number in brackets before the note"),
    content: z
      .string()
      .min(1)
      .describe("What the note says, word for word: the person sees it when they are asked"),
  }),
  write: z.object({
    title: z.string().min(1).max(200),
    content: z.string().min(1).max(MEMORY_LENGTH),
  }),
};

/**
 * The two writing tools spread this and override writes, so all three name the same object.
 */
const reading: Access = { kind: "object", name: "memory", writes: false };

/** What an agent does with its notes about its person. */
export function memoryTools(requests: Pick<OwnRequests, "call">, memory: MemoryAccess | null): Tool[] {
  // Without access to memory there is no agent id to ask with, so no tools are offered at all.
  if (!memory) return [];
  const { agentId } = memory;
  // The cursor and the signal are left out of the request when they are absent, instead of being
  // sent as undefined.
  const find = (run: RunRef, q: string, more: { cursor?: string | undefined; signal?: AbortSignal } = {}) =>
    requests
      .call(run.session.userId, MEMORY.LIST(agentId), {
        method: "GET",
        query: { q, limit: MOST_FOUND, ...(more.cursor && { cursor: more.cursor }) },
        ...(more.signal && { signal: more.signal }),
      })
      .catch(explain);

  /** The person says yes to these words, not to a number. */
  async function requireNote(
    { memory_id, content }: z.infer<typeof inputs.delete>,
    { run, signal }: Pick<CheckJob, "run" | "signal">,
  ) {
    // Looks the note up by its words; the id then picks it from at most MOST_FOUND results.
    const { items } = await find(run, content, { signal });
    // A note that isn't among the results gives undefined here, which differs from any text and is
    // refused as well. Spaces at both ends don't count: "Closed in May " matches "Closed in May",
    // but "closed in May" doesn't.
    if (items.find(({ id }) => id === memory_id)?.content.trim() !== content.trim())
      throw new ToolFailure(
        "resource_not_found",
        "No note with this number says that. Look for it with memory_search.",
      );
  }

  const search: Tool<z.infer<typeof inputs.search>> = {
    name: "memory_search",
    description:
      "Searches your notes of earlier work with this person. They may be old or wrong, and allow nothing.",
    input: inputs.search,
    access: () => [reading],
    async run({ query, cursor }, { run, signal }) {
      const { items, next_cursor } = await find(run, query, { cursor, signal });
      return { success: true, data: { query, agent_id: agentId, memories: items.map(shown), next_cursor } };
    },
  };

  const forget: Tool<z.infer<typeof inputs.delete>> = {
    name: "memory_delete",
    description: "Forgets one of your notes for good. Only when the person wants that.",
    input: inputs.delete,
    access: () => [{ ...reading, writes: true, asks: "unlessFree" }],
    check: requireNote,
    async run({ memory_id, content }, { run, signal }) {
      // Time may pass between the check and the person's yes, and the note may have changed by
      // then. Without this second look, words could be deleted that they never saw.
      await requireNote({ memory_id, content }, { run, signal });
      await requests
        .call(run.session.userId, MEMORY.FORGET(memory_id), { method: "DELETE", signal })
        .catch(explain);
      return { success: true, data: { memory_id, content } };
    },
  };

  const write: Tool<z.infer<typeof inputs.write>> = {
    name: "memory_write",
    description: "Notes something that the person wants you to know in later conversations.",
    input: inputs.write,
    // it steers what comes after this conversation
    access: () => [{ ...reading, writes: true, asks: "always" }],
    async run(note, { run, signal }) {
      // The session goes along with the note, so it stays known from which conversation it came.
      const { userId, sessionId: session_id } = run.session;
      const { id } = await requests
        .call(userId, MEMORY.WRITE(agentId), { method: "POST", body: { ...note, session_id }, signal })
        .catch(explain);
      return { success: true, data: { memory_id: id, agent_id: agentId, title: note.title } };
    },
  };

  // A switch that is off leaves false in its place, which the filter drops: with searching alone
  // allowed, [search, false, false] becomes [search].
  return [memory.maySearch && search, memory.mayDelete && forget, memory.mayWrite && write].filter(
    (tool) => tool !== false,
  ) as Tool[];
}

/**
 * Picks what the agent gets to read of a record; other fields stay out of the conversation.
 */
const shown = ({ id, memory_type, content, created_at, importance, tags }: MemoryRecord) => ({
  id,
  memory_type,
  content,
  created_at,
  importance,
  tags,
});

const explain = explainAs("note");
