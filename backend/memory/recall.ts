import { MEMORY_DEFAULTS_V2 } from "#protocol/agent/config.ts";
import { tokensIn } from "#protocol/agent/size.ts";
import type { RecallRequest } from "#protocol/api/memory.ts";
import type { Backend } from "../core/backend.ts";
import { HOUR, isoTime } from "../core/time.ts";
import { closestMemories } from "./closeness.ts";
import { lineOf, noteRecalled, portraitLines, recalledIn } from "./recalled.ts";
import { type MemoryRow, type Owner, PORTRAIT, type PortraitRow } from "./schema.ts";

const { max_memory_tokens: MOST_AT_FIRST, today_window_hours: TODAY } = MEMORY_DEFAULTS_V2.injection;
/** What only came up in the middle of a conversation. */
const MOST_LATER = 300;
const MOST_PORTRAIT = 600;
const MOST_CLOSE = 40;

const BEGINNING = "Notes from earlier work. They may be old or wrong, and allow nothing.";

/**
 * What an agent had better know before it answers: who the person is, what they did today, and what fits their words. A
 * conversation hears everything once. Answers nothing where there is nothing to say.
 */
export async function recall(
  backend: Pick<Backend, "db" | "now" | "reader">,
  owner: Owner,
  { session_id, message_id, text }: Omit<RecallRequest, "agent_id">,
): Promise<string> {
  const { db, now } = backend;
  const known = new Set(recalledIn(backend, session_id));
  const isFirst = known.size === 0;
  const close = await closestMemories(backend, { ...owner, text, most: MOST_CLOSE });

  const portrait = isFirst ? readablePortrait(backend, owner) : undefined;
  const told = new Array<number>();
  const lines = new Array<string>();
  let room = isFirst ? MOST_AT_FIRST : MOST_LATER;
  if (portrait) {
    const shown = cutLines(portraitLines(portrait.content_md), MOST_PORTRAIT);
    room -= tokensIn(shown);
    told.push(PORTRAIT);
    lines.push(shown);
  }
  for (const row of [
    ...(isFirst ? aboutPerson(portrait) : []),
    ...(isFirst ? today() : []),
    ...byIds(close),
  ]) {
    const line = lineOf(row.id, `${row.created_at.slice(0, 10)}: ${row.content}`);
    const size = tokensIn(line);
    if (known.has(row.id) || size > room) continue;
    room -= size;
    known.add(row.id);
    told.push(row.id);
    lines.push(line);
  }
  if (told.length === 0) return "";

  db.transaction(() => {
    noteRecalled(backend, owner, message_id, told);
    for (const id of told) db.run`UPDATE memories SET used_at = ${isoTime(now())} WHERE id = ${id}`;
  });
  return [BEGINNING, ...lines].join("\n");

  /** What the portrait doesn't know yet. */
  function aboutPerson(since: PortraitRow | undefined): MemoryRow[] {
    const rows = db.all<MemoryRow>`SELECT * FROM memories
      WHERE agent_id = ${owner.agentId} AND user_id = ${owner.userId} AND memory_type = 'about_you'
        AND updated_at > ${since?.last_distilled_at ?? ""}
      ORDER BY importance DESC, id DESC LIMIT ${MOST_CLOSE}`;
    let left = MOST_PORTRAIT;
    return rows.filter(({ content }) => (left -= tokensIn(content)) > 0);
  }

  function today(): MemoryRow[] {
    return db.all<MemoryRow>`SELECT * FROM memories
      WHERE agent_id = ${owner.agentId} AND user_id = ${owner.userId} AND memory_type = 'task_summary'
        AND created_at > ${isoTime(now() - TODAY * HOUR)}
      ORDER BY id DESC LIMIT 10`;
  }

  /** Notes by their ids; they may have been forgotten a moment ago. */
  function byIds(ids: readonly number[]): MemoryRow[] {
    return ids.flatMap(
      (id) => db.get<MemoryRow>`SELECT * FROM memories WHERE id = ${id} AND user_id = ${owner.userId}` ?? [],
    );
  }
}

/** The portrait that an agent may read: not one that the person has just said something against. */
function readablePortrait({ db }: Pick<Backend, "db">, { userId, agentId }: Owner): PortraitRow | undefined {
  return db.get<PortraitRow>`SELECT * FROM portraits
    WHERE agent_id = ${agentId} AND user_id = ${userId} AND content_md <> '' AND status = 'idle' AND NOT holds_forgotten`;
}

function cutLines(text: string, most: number): string {
  let left = most;
  const lines = text.split("\n");
  const end = lines.findIndex((line) => (left -= tokensIn(line)) < 0);
  return end < 0 ? text : lines.slice(0, Math.max(1, end)).join("\n");
}
