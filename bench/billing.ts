/*
 * Times the billing requests of an organization with a million usage events, and the counter that
 * answers of models pass through. `fill` writes the events straight into the backend's database,
 * since sending them as requests would take far too long, and sums them up by day. Each path is
 * then requested 15 times in a row, and the median is reported. The counter is timed by itself,
 * without the backend.
 */
import { DatabaseSync } from "node:sqlite";
import { join } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { BILLING_ORGANIZATION, USAGE_SCENES, type UsageEventQuery } from "#protocol/api/billing.ts";
import { withQuery } from "#protocol/api/path.ts";
import { createCounter } from "../backend/llm/counter.ts";
import { startTestBackend } from "../backend/testing.ts";

const EVENTS = 1_000_000;
const PEOPLE = 200;
const RUNS = 15;
const YEAR_MS = 365 * 86_400_000;

/** An organisation whose members have worked with agents for a year. */
export default async function measureBilling(): Promise<Record<string, string>> {
  const backend = await startTestBackend();
  try {
    const team = await backend.createTeam();
    fill(join(backend.dataDir, "backend/norvane.db"), team.id);
    // the connections of before have ended meanwhile, which `fetch` notices in the next turns
    for (let turn = 0; turn < 3; turn++) await nextTurn();
    const { token } = team.owner;
    const time = async (path: string) => {
      const times = new Array<number>();
      for (let run = 0; run < RUNS; run++) {
        const start = performance.now();
        const { status } = await backend.request("GET", path, { token });
        // A refused request may be quick, so it ends the benchmark instead of entering the times.
        if (status !== 200) throw new Error(`${path}: ${status}`);
        times.push(performance.now() - start);
      }
      // The eighth of the 15 sorted times.
      return `${times.sort((a, b) => a - b)[RUNS >> 1]!.toFixed(0)} ms`;
    };
    const events = (query: UsageEventQuery) => withQuery(BILLING_ORGANIZATION.USAGE_EVENTS(team.id), query);
    // A twelfth of 365 days, so a little over 30 days back.
    const month = new Date(Date.now() - YEAR_MS / 12).toISOString();
    return {
      "billing: usage of 30 days": await time(BILLING_ORGANIZATION.USAGE_DASHBOARD(team.id)),
      "billing: usage of a year": await time(
        withQuery(BILLING_ORGANIZATION.USAGE_DASHBOARD(team.id), { days: 366 }),
      ),
      "billing: 200 members by use": await time(BILLING_ORGANIZATION.MEMBER_USAGE(team.id)),
      "billing: single requests of a month": await time(events({ occurred_after: month })),
      "billing: single requests of a year": await time(events({})),
      "billing: what counting adds to 100,000 pieces of answers": `${(await countPieces()).toFixed(0)} ms`,
    };
  } finally {
    await backend.close();
  }
}

async function countPieces(): Promise<number> {
  // All the pieces are built before the clock starts, each as one event of a streamed answer.
  const pieces = Array.from({ length: 100_000 }, (_, index) => {
    const choices = [{ index: 0, delta: { content: ` word${index}` }, finish_reason: null }];
    const event = { id: "answer-1", object: "chat.completion.chunk", model: "m", choices, usage: null };
    return Buffer.from(`data: ${JSON.stringify(event)}\n\n`);
  });
  const { stream } = createCounter("text/event-stream");
  // The stream ends only if somebody reads it; `resume` reads and discards what comes out.
  const ended = new Promise((resolve) => stream.resume().on("end", resolve));
  const start = performance.now();
  for (const piece of pieces) stream.write(piece);
  stream.end();
  await ended;
  return performance.now() - start;
}

function fill(file: string, organizationId: string): void {
  const db = new DatabaseSync(file);
  // One transaction holds all the inserts and the daily sums; the `COMMIT` stands at the end of
  // the last statement.
  db.exec("BEGIN");
  const insert =
    db.prepare(`INSERT INTO usage_events (organization_id, user_id, at, meter_key, scene_key, model_name,
      model_display_name, read_tokens, cached_tokens, written_tokens, is_estimated, credits, charge_status, is_private,
      session_id)
    VALUES (?, ?, ?, 'llm.tokens', ?, ?, ?, 9000, 8000, 300, 0, 3300000, 'own_key', 0, ?)`);
  const begin = Date.now() - YEAR_MS;
  for (let number = 0; number < EVENTS; number++) {
    // 7,919 and 200 share no factor, so any 200 events in a row meet every person once: event 1
    // goes to person 119, event 2 to person 38. Each person gets 5,000 events, and since 200
    // divides 5,000, a session belongs to one person only.
    const person = (number * 7_919) % PEOPLE;
    const model = `model-${person % 7}`;
    insert.run(
      organizationId,
      `person-${person}`,
      begin + Math.floor((number / EVENTS) * YEAR_MS),
      USAGE_SCENES[number % 3]!,
      model,
      model,
      `session-${number % 5_000}`,
    );
  }
  // Groups by person, day, scene and model, by their places in the list. The other plain columns
  // are the same throughout a group, so they need no grouping. `at` is in milliseconds, which is
  // why it is divided by 1,000 for `date`.
  db.exec(`INSERT INTO usage_days SELECT organization_id, user_id, date(at / 1000, 'unixepoch'), meter_key, scene_key,
      model_name, model_display_name, charge_status, is_private, count(*), sum(read_tokens + written_tokens), sum(credits)
    FROM usage_events GROUP BY 2, 3, 5, 6; COMMIT`);
  db.close();
}
