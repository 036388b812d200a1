// Runs in the thread "memory".
import { DatabaseSync } from "node:sqlite";
import type { Backend } from "../core/backend.ts";
import type { ReaderJobs } from "../core/reader.ts";
import { DAY } from "../core/time.ts";
import { wordsOf } from "../core/words.ts";
import type { Owner } from "./schema.ts";

export interface ClosenessQuestion extends Owner {
  text: string;
  most: number;
  now: number;
}

/** The closest notes first; those that share no word with the text are none. */
export async function closestMemories(
  { reader, now }: Pick<Backend, "reader" | "now">,
  question: Omit<ClosenessQuestion, "now">,
): Promise<number[]> {
  const answer = await reader("memory").ask("closest", {
    ...question,
    now: now(),
  } satisfies ClosenessQuestion);
  return JSON.parse(new TextDecoder().decode(answer));
}

interface KnownNote {
  updatedAt: string;
  createdAt: number;
  importance: number;
  words: ReadonlyMap<string, number>;
  length: number;
}

/** How many people's notes stay in memory: whoever works with an agent asks again in a moment. */
const OWNERS_KEPT = 4;
const MOST_WORDS = 200;

/**
 * Notes are few, and their words are kept in this thread alone: what is forgotten stands in no index. Each question
 * reads anew only what has changed.
 */
const jobs: ReaderJobs = ({ database }) => {
  const db = new DatabaseSync(database, { readOnly: true, timeout: 5000 });
  const listed = db.prepare(
    "SELECT id, updated_at, importance FROM memories WHERE agent_id = ? AND user_id = ? AND memory_type <> 'diary'",
  );
  const read = db.prepare("SELECT content, tags, created_at FROM memories WHERE id = ?");
  const known = new Map<string, Map<number, KnownNote>>();

  return {
    closest({ userId, agentId, text, most, now }: ClosenessQuestion) {
      const notes = notesOf(`${userId} ${agentId}`, listed.all(agentId, userId) as unknown as ListedNote[]);
      return new TextEncoder().encode(JSON.stringify(rank(notes, text, now).slice(0, most)));
    },
  };

  function notesOf(owner: string, rows: readonly ListedNote[]) {
    const before = known.get(owner);
    const notes = new Map<number, KnownNote>();
    for (const { id, updated_at, importance } of rows) {
      const standing = before?.get(id);
      const note = standing?.updatedAt === updated_at ? standing : readNote(id, updated_at);
      notes.set(id, { ...note, importance });
    }
    known.delete(owner);
    known.set(owner, notes);
    if (known.size > OWNERS_KEPT) known.delete(known.keys().next().value!);
    return notes;
  }

  function readNote(id: number, updatedAt: string): KnownNote {
    const { content = "", tags = "", created_at = "" } = (read.get(id) ?? {}) as Record<string, string>;
    const all = wordsOf(`${content} ${tags}`);
    const words = new Map<string, number>();
    for (const word of all) words.set(word, (words.get(word) ?? 0) + 1);
    return { updatedAt, createdAt: Date.parse(created_at), importance: 0, words, length: all.length };
  }
};
export default jobs;

interface ListedNote {
  id: number;
  updated_at: string;
  importance: number;
}

/** How words are weighed, as search engines do it (BM25): a rare one says more, and again and again little more. */
const SATURATION = 1.2;
const LENGTH_WEIGHT = 0.5;
/** How long it takes until a note counts half: old ones count less, and never nothing. */
const HALF_LIFE = 14 * DAY;

export function rank(notes: ReadonlyMap<number, KnownNote>, text: string, now: number): number[] {
  const words = [...new Set(wordsOf(text))].slice(0, MOST_WORDS);
  const total = notes.size;
  let length = 0;
  const holding = new Map<string, number>();
  for (const note of notes.values()) {
    length += note.length;
    for (const word of words) if (note.words.has(word)) holding.set(word, (holding.get(word) ?? 0) + 1);
  }
  // what most notes have says nothing of any
  const telling = words
    .map((word) => [word, holding.get(word) ?? 0] as const)
    .filter(([, count]) => count > 0 && (total < 10 || count < total / 2))
    .map(([word, count]) => [word, Math.log(1 + (total - count + 0.5) / (count + 0.5))] as const);
  const scores: [number, number][] = [];
  for (const [id, note] of notes) {
    let score = 0;
    const longer = 1 - LENGTH_WEIGHT + (LENGTH_WEIGHT * note.length * total) / (length || 1);
    for (const [word, weight] of telling) {
      const count = note.words.get(word);
      if (count) score += (weight * count * (SATURATION + 1)) / (count + SATURATION * longer);
    }
    if (score === 0) continue;
    const age = Math.max(0, now - note.createdAt);
    scores.push([id, score * (0.6 + 0.4 * 2 ** (-age / HALF_LIFE)) * (1 + note.importance / 10)]);
  }
  return scores.sort(([oneId, one], [otherId, other]) => other - one || otherId - oneId).map(([id]) => id);
}
