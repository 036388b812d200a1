/*
 * Measures how fast a backend answers once it holds a million messages. The default export starts
 * a test backend, creates the large group by requests and lets `fill` write the rest straight into
 * the database file, before any figure is taken. Lists, pages and one write are timed first, then
 * the load of 500 windows, then search, which waits until the oldest message can be found. The
 * parts run one after another because they share one backend and would disturb each other's times.
 */
import { fork } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { IM, type MessageSearchPage } from "#protocol/api/im.ts";
import { withQuery } from "#protocol/api/path.ts";
import { newId } from "#protocol/ids.ts";
import { createTalk } from "../backend/conversations/testing.ts";
import { keyOf } from "../backend/conversations/schema.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../backend/testing.ts";
import type { WindowsResult, WindowsTask } from "./programs/windows.ts";
import { timeOf, watchPauses } from "./search.ts";

const CONVERSATIONS = 5_000;
const MESSAGES = 1_000_000;
/** How many of the messages are in the one large group. */
const IN_GROUP = 200_000;
const PEOPLE = 500;
const RUNS = 40;
const WORDS =
  "季度 报告 预算 增长 用户 反馈 市场 调研 产品 发布 invoice rounding discount customer order total budget report release checklist".split(
    " ",
  );
/**
 * `textOf` writes neither `zebra` nor `客户`, so these find nothing among the filled messages. It
 * also puts a space between words, so `季度报告` never occurs there in one piece.
 */
const QUERIES = ["季度", "报告", "bud", "budget report", "预算 invoice", "季度报告", "zebra", "客户"];

/** Somebody who has written for years, in a group of 500 and with everybody else. */
export default async function measureMessages(): Promise<Record<string, string>> {
  const backend = await startTestBackend();
  try {
    const team = await backend.createTeam();
    const talk = createTalk(backend, team.id);
    const people: TestPerson[] = [];
    while (people.length < PEOPLE - 1) people.push(await team.add("editor"));
    const { owner } = team;
    const group = await talk.group(owner, ...people);
    fill(join(backend.dataDir, "backend/norvane.db"), { organizationId: team.id, owner, people, group });
    // connections that were open before have ended meanwhile, and `fetch` must notice it
    await new Promise((resolve) => setTimeout(resolve, 100));

    const half = (times: number[]) => times.toSorted((one, other) => one - other)[times.length >> 1]!;
    const measure = async (work: (run: number) => unknown) => {
      const times: number[] = [];
      for (let run = 0; run < RUNS; run++) times.push(await timeOf(() => work(run)));
      return `${half(times).toFixed(1)} ms`;
    };
    // Properties are evaluated from top to bottom, so the reads are done before `say` adds to the
    // group. The pages are spread by a fixed step: run 0 asks around 1, run 1 around 7,920, and
    // run 26 wraps to 5,895, the same places each time.
    const figures: Record<string, string> = {
      "messages: 200 of 5,000 conversations": await measure(() => talk.list(owner)),
      "messages: the newest page of 200,000": await measure(() => talk.read(owner, group)),
      "messages: a page anywhere": await measure((run) =>
        talk.read(owner, group, { around: 1 + ((run * 7_919) % IN_GROUP) }),
      ),
      "messages: one more in a group of 500": await measure(() => talk.say(owner, group, "One more")),
      ...(await measureWindows(backend, [owner, ...people], group)),
    };
    return { ...figures, ...(await measureSearch()) };

    async function measureSearch() {
      const search = (q: string) =>
        talk.need<MessageSearchPage>(owner, "GET", withQuery(IM.SEARCH, { organization_id: team.id, q }));
      const pauses = watchPauses();
      const written = await timeOf(async () => {
        // the oldest come last
        while ((await search("firstofall")).conversations.length === 0)
          await new Promise((resolve) => setTimeout(resolve, 500));
      });
      const longest = pauses();
      const times: number[] = [];
      for (let run = 0; run < RUNS; run++) for (const q of QUERIES) times.push(await timeOf(() => search(q)));
      times.sort((one, other) => one - other);
      return {
        "messages: search, half of all answers": `${half(times).toFixed(1)} ms`,
        "messages: search, 95 of 100": `${times[Math.floor(times.length * 0.95)]!.toFixed(1)} ms`,
        "messages: index of 1,000,000 written": `${(written / 1_000).toFixed(0)} s`,
        "messages: longest pause of the backend meanwhile": `${longest.toFixed(0)} ms`,
      };
    }
  } finally {
    await backend.close();
  }
}

/** 500 windows show the group while its people write 100 messages a second. */
async function measureWindows({ url, headersOf }: TestBackend, people: readonly TestPerson[], group: string) {
  const windows = fork(join(import.meta.dirname, "programs/windows.ts"));
  const task: WindowsTask = {
    url,
    headers: headersOf(),
    tokens: people.map(({ token }) => token),
    conversationId: group,
    perSecond: 100,
    seconds: 20,
  };
  windows.send(task);
  // The child's first message starts the clocks, the second carries the result. Nothing else may
  // be awaited between the two, or the second could arrive before `once` listens for it.
  await once(windows, "message");
  const [pauses, works] = [watchPauses(), watchPauses(workOfThread, 0)];
  const [start, before] = [performance.now(), process.cpuUsage()];
  const [{ heard, expected, delays }] = (await once(windows, "message")) as [WindowsResult];
  const { user, system } = process.cpuUsage(before);
  // Microseconds of work against milliseconds of time: 5,000,000 µs within 20,000 ms are 0.25 of a
  // processor. Only this process is counted, so the work of the forked windows stays out.
  const share = (user + system) / 1_000 / (performance.now() - start);
  // The delays are read by position and not sorted here, so the child must deliver them in
  // ascending order.
  return {
    "messages: 100 a second, 500 windows: of a processor": `${(share * 100).toFixed(0)} %`,
    "messages: longest pause of the backend then": `${pauses().toFixed(0)} ms`,
    "messages: its longest work without a break": `${works().toFixed(0)} ms`,
    "messages: on their way to a window": `${delays[delays.length >> 1]} ms, 95 of 100 ${delays[Math.floor(delays.length * 0.95)]} ms`,
    "messages: lost on the way": `${expected - heard} of ${expected.toLocaleString("en")}`,
  };
}

/** Other programs may hold it up as well, and that is no fault of the backend. */
function workOfThread(): number {
  const { user, system } = process.threadCpuUsage();
  return (user + system) / 1_000;
}

interface Place {
  organizationId: string;
  owner: TestPerson;
  people: readonly TestPerson[];
  group: string;
}

/** Fills the database itself: by requests it would take half an hour. */
function fill(path: string, { organizationId, owner, people, group }: Place) {
  const db = new DatabaseSync(path, { timeout: 5_000 });
  const time = (number: number) => new Date(Date.now() - (MESSAGES - number) * 10_000).toISOString();
  // Takes the write lock at once, waiting up to five seconds for another writer. With one
  // transaction, other connections see the whole history or none of it.
  db.exec("BEGIN IMMEDIATE");
  const { no: first } = db.prepare("SELECT no FROM conversations WHERE id = ?").get(group) as { no: number };
  const addConversation =
    db.prepare(`INSERT INTO conversations (no, id, organization_id, type, name, created_by,
      people, last_message_at, created_at) VALUES (?, ?, ?, 2, ?, ?, 2, '', '')`);
  const addMember =
    db.prepare(`INSERT INTO conversation_members (no, member_id, organization_id, joined_at, from_seq,
      read_seq, read_counted) VALUES (?, ?, ?, '', 0, 0, 0)`);
  // Continues after the group's own number, so the group has to be the newest conversation.
  // Together with it there are 5,000.
  for (let no = first + 1; no < first + CONVERSATIONS; no++) {
    addConversation.run(no, newId(), organizationId, `Group ${no}`, owner.id);
    for (const { id } of [owner, people[no % people.length]!]) addMember.run(no, id, organizationId);
  }

  const addMessage = db.prepare(`INSERT INTO im_messages (key, revision, counted, ref, sender_id, sender_type,
      sender_name, type, content, created_at) VALUES (?, ?, ?, ?, ?, 'user', 'Somebody', 1, ?, ?)`);
  // The group starts at 1, so its first filled message gets 2; the others start at 1.
  const counts = new Map<number, number>([[first, 1]]);
  const others = MESSAGES / (MESSAGES - IN_GROUP);
  for (let number = 0; number < MESSAGES; number++) {
    // Every fifth of 1,000,000 makes the 200,000 of `IN_GROUP`; change the two together.
    const isInGroup = number % 5 === 0;
    // `others` is 1.25 and closes the gaps which the group's messages leave: 4, 6 and 7 become 3,
    // 4 and 5. So the other 4,999 conversations get their messages strictly in turn.
    const no = isInGroup ? first : first + 1 + (Math.floor(number / others) % (CONVERSATIONS - 1));
    const seq = (counts.get(no) ?? 0) + 1;
    counts.set(no, seq);
    const sender = people[number % people.length]!.id;
    const content = number === 0 ? "firstofall" : textOf(number);
    addMessage.run(keyOf(no, seq), seq, seq, newId(), sender, content, time(number));
  }
  const settle =
    db.prepare(`UPDATE conversations SET last_seq = ?1, revision = ?1, counted = ?1, shown_seq = ?1,
      last_message_at = ?2 WHERE no = ?3`);
  // Replaces the placeholders of the insert and brings the counters level with the last message.
  // The times lie up to 999 steps of ten seconds back, nearly three hours.
  for (const [no, seq] of counts) settle.run(seq, time(MESSAGES - (no % 1_000)), no);
  db.exec("COMMIT");
  db.close();
}

/** Ten words, of which three are said all the time: each of those stands in every seventh message. */
function textOf(seed: number): string {
  // The start is never 0, which the sequence could not leave, and each product stays below 2^53
  // and so exact. The same seed gives the same text: seed 1 leads to 96,542, shifted 377, and 377
  // % 20 picks `report`.
  let state = seed + 1;
  const words = Array.from({ length: 10 }, (_, index) => {
    state = (state * 48_271) % 2_147_483_647;
    return index < 3 ? WORDS[(state >> 8) % WORDS.length] : `w${(state >> 8) % 30_000}`;
  });
  return words.join(" ");
}
