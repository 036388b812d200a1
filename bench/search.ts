/*
 * Fills a test backend with pages and messages, waits until the search has taken them in, then
 * times searches one after another. Pages are added through the resources, while messages are
 * written straight into the database and reported to the search afterwards. The main thread is
 * watched only while the index settles, so the longest pause says nothing about the searches. The
 * two helpers for timing at the end are exported.
 */
import { DatabaseSync } from "node:sqlite";
import { join } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { CHAT, type ChatSession } from "#protocol/api/chat.ts";
import { withQuery } from "#protocol/api/path.ts";
import { FTS, type UnifiedSearchResponse } from "#protocol/api/search.ts";
import { createPages } from "../backend/resources/testing.ts";
import { startTestBackend } from "../backend/testing.ts";

const DOCUMENTS = 50_000;
const MESSAGES = 200_000;
const SESSIONS = 400;
const WORDS =
  "季度 报告 预算 增长 用户 反馈 市场 调研 产品 发布 invoice rounding discount customer order total budget report release checklist".split(
    " ",
  );
/** Words to search for, from one that stands nearly everywhere to one that stands nowhere. */
const QUERIES = [
  "季度",
  "报告",
  "bud",
  "budget report",
  "预算 invoice",
  "客户",
  "季度报告",
  "r",
  "zebra",
  "季",
];

/** One person's search in everything that they have made and said in years. */
export default async function measureSearch(): Promise<Record<string, string>> {
  const backend = await startTestBackend();
  try {
    const person = await backend.signUp();
    const { token } = person;
    const { id: organization_id } = await backend.createTeam(person);
    const { id: workspace_id } = await backend.createWorkspace(person, organization_id);
    // Filled while the pages are added and read through the `words` callback below. Pages without
    // an entry have only their title.
    const texts = new Map<string, string>();
    const pages = createPages(backend.resources, "kivdoc", {
      words: (id) => ({ text: texts.get(id) ?? "" }),
    });
    for (let number = 0; number < DOCUMENTS; number++) {
      const id = pages.add({ organization_id, owner_id: person.id, title: textOf(number, 3) });
      // The id exists only after `add`, so the text follows it, without an await in between. One
      // page in five gets 1,000 words, 10,000 pages in all.
      if (number % 5 === 0) texts.set(id, textOf(number, 1_000));
      // Lets timers and input have their turn, which a loop without a real wait would deny them.
      if (number % 100 === 0) await nextTurn();
    }
    const body = { organization_id, workspace_id };
    const sessions: string[] = [];
    for (let number = 0; number < SESSIONS; number++) {
      const { data } = await backend.request<ChatSession>("POST", CHAT.CREATE, { token, body });
      sessions.push(data!.id);
    }
    const messages = addMessages(join(backend.dataDir, "backend/norvane.db"), sessions);
    // The rows were inserted past the backend, so the search has to be told of each one.
    for (const [index, id] of messages.entries()) {
      backend.search.changed("message", id);
      if (index % 100 === 0) await nextTurn();
    }

    const pauses = watchPauses();
    const filledIn = await timeOf(() => backend.search.settled());
    // Stops the watch as well, so it has to be called before the searches begin.
    const longestPause = pauses();
    const times: number[] = [];
    // 20 rounds of ten queries give 200 times. Sorted, the half is at index 100 and the 95 of 100
    // at index 190.
    for (let run = 0; run < 20; run++)
      for (const q of QUERIES)
        times.push(
          await timeOf(() =>
            backend.request<UnifiedSearchResponse>(
              "GET",
              withQuery(FTS.SEARCH, { q, organization_id, limit: 6 }),
              {
                token,
              },
            ),
          ),
        );
    times.sort((one, other) => one - other);
    return {
      "search: 250,000 things, half of all answers": `${times[times.length >> 1]!.toFixed(1)} ms`,
      "search: 95 of 100 answers": `${times[Math.floor(times.length * 0.95)]!.toFixed(1)} ms`,
      "search: index written": `${(filledIn / 1000).toFixed(0)} s`,
      "search: longest pause of the backend meanwhile": `${longestPause.toFixed(0)} ms`,
    };
  } finally {
    await backend.close();
  }
}

/** A text for a test: the same words for the same seed, in no order that an index could like. */
function textOf(seed: number, length: number): string {
  // Zero would stay zero in every multiplication, hence the 1. Seed 0 goes from 1 to 48,271;
  // shifted by 8 bits that is 188, and 188 % 20 picks the word at index 8. The products stay below
  // 2^53, so they are exact.
  let state = seed + 1;
  const words = Array.from({ length }, () => {
    state = (state * 48_271) % 2_147_483_647;
    return WORDS[(state >> 8) % WORDS.length];
  });
  return words.join(" ");
}

/**
 * Stores messages in the database itself, as by the requests of hosts it would take an hour. Answers what the search
 * calls them.
 */
function addMessages(path: string, sessions: readonly string[]): string[] {
  // Collects "session/message" names in the order of insertion.
  const added: string[] = [];
  const db = new DatabaseSync(path, { timeout: 5_000 });
  const add = db.prepare(`INSERT INTO chat_messages (session_id, id, position, created_at, message)
    VALUES (?, ?, ?, ?, ?)`);
  // Takes the write lock at once, waiting up to the five seconds set above, and puts all rows into
  // one transaction instead of a commit for each.
  db.exec("BEGIN IMMEDIATE");
  for (let number = 0; number < MESSAGES; number++) {
    // Messages lie one second apart and end a second before now, so times and positions rise
    // together.
    const created_at = new Date(Date.now() - (MESSAGES - number) * 1_000).toISOString();
    const id = `m${number}`;
    const message = { id, role: number % 2 ? "assistant" : "user", created_at, content: textOf(number, 60) };
    // Dealt out in turn: the first session gets 0, 400, 800 and so on, 500 messages in all.
    const session = sessions[number % SESSIONS]!;
    add.run(session, id, number, created_at, JSON.stringify(message));
    added.push(`${session}/${id}`);
  }
  db.exec("COMMIT");
  db.close();
  return added;
}

/** How long the main thread answers nobody, at worst. */
export function watchPauses(clock = () => performance.now(), restMs = 2) {
  // Works by lateness: a timer can't fire while the thread is busy. With the usual rest of 2 ms,
  // ticks 50 ms apart count as a pause of 48 ms.
  let [last, longest] = [clock(), 0];
  const timer = setInterval(() => {
    const now = clock();
    longest = Math.max(longest, now - last - restMs);
    last = now;
  }, 2);
  // Ends the timer, which otherwise runs on and keeps the process alive.
  return () => {
    clearInterval(timer);
    return longest;
  };
}

/**
 * Takes work that returns no promise, too. If the work throws, the error passes through and there
 * is no time.
 */
export async function timeOf(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}
