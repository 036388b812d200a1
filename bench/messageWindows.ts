/*
 * Opens two people's windows on one group of a shared backend and measures them in a fixed order.
 * First come the way of a message and the opening of the conversation, then a flood of messages,
 * then jumps to old ones, and last a minute of broken connections. The order matters: the flood
 * pushes the landmark messages, written at the very start, out of sight, and the jumps need them
 * there. The last part checks the backend's record and both windows for messages that are lost,
 * doubled or out of order.
 */
import { setTimeout as pause } from "node:timers/promises";
import type { Page } from "@playwright/test";
import type { MessageRecord } from "#protocol/api/im.ts";
import { createTalk } from "../backend/conversations/testing.ts";
import { startTestBackend, type TestPerson } from "../backend/testing.ts";
import type { Bench } from "../scripts/bench.ts";
import { enterTeam, hasStarted, inFront, openAs } from "../tests/browser/norvane.ts";
import { startNorvane } from "../tests/startNorvane.ts";
import { countFrames } from "./chat.ts";

const PER_SECOND = 100;
const SECONDS = 15;
/**
 * 1,000 cuts at 60 ms take about a minute. At one message every 200 ms, each window writes at most
 * some 300 in that time.
 */
const CUTS = 1_000;
const CUT_EVERY_MS = 60;
const WORD_EVERY_MS = 200;

/** A group as two people see it at their own computers: while it is busy, and while their connections break. */
export default async function measureMessageWindows({ browser }: Pick<Bench, "browser">) {
  const backend = await startTestBackend();
  const team = await backend.createTeam();
  const talk = createTalk(backend, team.id);
  const [ann, ben, ...others] = [team.owner, await team.add("editor"), await team.add("editor")];
  const group = await talk.group(ann, ben!, ...others);
  // Written before the windows open, one landmark for each round of `measureJump`.
  for (let number = 0; number < ROUNDS; number++)
    await talk.say(others[0]!, group, `landmark${number} ${LINE}`);
  const windows: Window[] = [];
  try {
    for (const person of [ann, ben!]) {
      const norvane = await startNorvane(backend);
      const page = await browser.newPage({ locale: "en-US" });
      // Noted before anything is done in the page, so that `finally` also closes a window that
      // failed while opening.
      windows.push({ person, norvane, page });
      await openAs(person, norvane, page);
      await hasStarted(page);
      await enterTeam(await inFront(page));
      await page.getByRole("button", { name: /^Messages/ }).click();
      await page.getByRole("button", { name: /^Launch/ }).click();
      await field(page).focus();
    }
    const quick = { ...(await measureWay(windows)), ...(await measureOpening(windows[1]!)) };
    // A third person writes, so in the measured window the messages come from somebody else.
    const busy = await measureBusy(await inFront(windows[1]!.page), () => talk.say(others[0]!, group, LINE));
    const jump = await measureJump(windows[1]!);
    const cuts = await measureCuts(windows, (query) => talk.read(ann, group, query));
    return { ...quick, ...busy, ...jump, ...cuts };
  } finally {
    for (const { norvane, page } of windows) {
      await page.close();
      await norvane.close();
    }
    await backend.close();
  }
}

/**
 * Hides the browser's global type of the same name within this module.
 */
interface Window {
  person: TestPerson;
  norvane: Awaited<ReturnType<typeof startNorvane>>;
  page: Page;
}

const LINE = "What somebody has to say about **it**, in a line or two, as people do all day long";

const field = (page: Page) => page.getByRole("textbox", { name: /message/i }).last();

const ROUNDS = 20;

/**
 * For 20 rounds this is the 11th smallest time, in whole milliseconds.
 */
const middleOf = (times: number[]) => Math.round(times.toSorted((a, b) => a - b)[times.length >> 1]!);

/** How long a message takes from the person's Enter until the other window has it. */
async function measureWay([from, to]: readonly Window[]): Promise<Record<string, string>> {
  const times: number[] = [];
  // The receiving page waits by animation frames, which a hidden page doesn't get, so it has to be
  // the one in front.
  await inFront(to!.page);
  for (let round = 0; round < ROUNDS; round++) {
    // The brackets keep the rounds apart: "(1)" isn't contained in "(11)", while a bare 1 would
    // be.
    const word = `(${round})`;
    // The watcher is started before the message is sent and awaited only afterwards. It uses
    // `Date.now()` because `performance.now()` counts from a different start in the page than in
    // this program.
    const shown = to!.page.evaluate(async (word) => {
      const log = document.querySelector("[role=log]")!;
      while (!log.textContent!.includes(word)) await new Promise(requestAnimationFrame);
      return Date.now();
    }, word);
    await from!.page.keyboard.insertText(word);
    // Taken after the text is in the field, so only the key press and what follows count.
    const sentAt = Date.now();
    await from!.page.keyboard.press("Enter");
    times.push((await shown) - sentAt);
    await pause(100);
  }
  return { "messages: from Enter to another window": `${middleOf(times)} ms` };
}

async function measureOpening({ page }: Window): Promise<Record<string, string>> {
  const times = await page.evaluate(async (rounds) => {
    const press = (name: string) =>
      [...document.querySelectorAll<HTMLElement>("nav button")]
        .find(({ textContent }) => textContent!.includes(name))!
        .click();
    const frame = () => new Promise(requestAnimationFrame);
    const log = document.querySelector("[role=log]")!;
    // behind other pages it goes on living
    const isShown = () => {
      // Asks what lies at the middle of the conversation. If another page covers it, the element
      // found there isn't inside the log.
      const { x, y, width, height } = log.getBoundingClientRect();
      return log.contains(document.elementFromPoint(x + width / 2, y + height / 2));
    };
    const taken: number[] = [];
    while (taken.length < rounds) {
      press("Tasks");
      while (isShown()) await frame();
      // Lets the change to the other page settle, so that its work doesn't fall into the next
      // measurement.
      await new Promise((rested) => setTimeout(rested, 200));
      const startedAt = performance.now();
      press("Messages");
      while (!isShown()) await frame();
      // One frame more, so that the one in which the conversation was found has been drawn.
      await frame();
      taken.push(performance.now() - startedAt);
    }
    return taken;
  }, ROUNDS);
  return { "messages: from the rail to the conversation": `${middleOf(times)} ms` };
}

async function measureBusy(page: Page, say: () => Promise<unknown>): Promise<Record<string, string>> {
  const devtools = await page.context().newCDPSession(page);
  // With thread time, waiting doesn't count, only what the page's thread really works.
  await devtools.send("Performance.enable", { timeDomain: "threadTicks" });
  const read = async () => {
    // Garbage is collected before each reading, so the difference in memory shows what is kept.
    await devtools.send("HeapProfiler.collectGarbage");
    const { metrics } = await devtools.send("Performance.getMetrics");
    return Object.fromEntries(metrics.map(({ name, value }) => [name, value]));
  };
  const before = await read();
  const frames = countFrames(page);
  const sent: Promise<unknown>[] = [];
  // Sends what is due by the clock without waiting for answers: after 50 ms five messages should
  // be out. A late turn catches up, which can carry the count slightly past 1,500, so the label
  // uses the real one.
  for (const start = Date.now(); sent.length < PER_SECOND * SECONDS; await pause(2))
    while (sent.length < ((Date.now() - start) / 1_000) * PER_SECOND) sent.push(say());
  await Promise.all(sent);
  const shown = await frames();
  const after = await read();
  await devtools.detach();
  // Seconds of work per second of sending: 3 s of work in 15 s would be 20 %.
  const work = (after["TaskDuration"]! - before["TaskDuration"]!) / SECONDS;
  const grown = (after["JSHeapUsedSize"]! - before["JSHeapUsedSize"]!) / 2 ** 20;
  return {
    [`messages: ${PER_SECOND} a second on screen, frames`]: shown,
    "messages: of a processor for that window": `${Math.round(work * 100)} %`,
    [`messages: memory after ${sent.length.toLocaleString("en")} more`]: `${grown.toFixed(1)} MB`,
  };
}

/**
 * How long it takes from the press on what the search has found until that message, which the window doesn't hold, is
 * in sight.
 */
async function measureJump({ page }: Window): Promise<Record<string, string>> {
  const search = page.getByRole("searchbox", { name: "Search messages" });
  const times: number[] = [];
  for (let number = 0; number < ROUNDS; number++) {
    const word = `landmark${number}`;
    // As a phrase, "landmark1 what" fits one message only, while "landmark1" alone is also the
    // beginning of landmark10 to landmark19.
    await search.fill(`${word} what`);
    await page.getByRole("region", { name: "Launch" }).getByRole("button", { name: word }).waitFor();
    const time = await page.evaluate(async (word) => {
      const log = document.querySelector("[role=log]")!;
      const isInSight = () => {
        const row = [...log.querySelectorAll("article")].find(({ textContent }) =>
          textContent!.includes(word),
        );
        // Without a row the defaults apply, and a top of -1 lies above a log that begins at 0 or
        // lower on the page, so the message counts as not in sight. A row has to be wholly inside
        // the log.
        const { top = -1, bottom = 0 } = row?.getBoundingClientRect() ?? {};
        const box = log.getBoundingClientRect();
        return top >= box.top && bottom <= box.bottom;
      };
      // With the message already in sight the loop below would end at once and report a time for
      // nothing.
      if (isInSight()) throw new Error("There is nothing to jump to.");
      const hit = [...document.querySelectorAll<HTMLElement>("section button")].find(({ textContent }) =>
        textContent!.includes(word),
      )!;
      const startedAt = performance.now();
      hit.click();
      while (!isInSight()) await new Promise(requestAnimationFrame);
      await new Promise(requestAnimationFrame);
      return performance.now() - startedAt;
    }, word);
    times.push(time);
    // Goes back to the end, so that the next landmark is out of sight again. The button
    // disappearing shows that the list has arrived there.
    await page.getByRole("button", { name: "To the latest message" }).click();
    await page.getByRole("button", { name: "To the latest message" }).waitFor({ state: "hidden" });
  }
  await search.fill("");
  return { "messages: jump to an old message": `${middleOf(times)} ms` };
}

/** Both write one number after the other. */
async function measureCuts(
  windows: readonly Window[],
  read: (query: object) => Promise<{ messages: MessageRecord[] }>,
): Promise<Record<string, string>> {
  for (const { page } of windows) await field(await inFront(page)).focus();
  const end = new AbortController();
  // Both loops start here and run side by side with the cuts. Each returns how many messages it
  // wrote, numbered from 1.
  const written = windows.map(async ({ page }) => {
    let count = 0;
    for (; !end.signal.aborted; await pause(WORD_EVERY_MS)) {
      // a window behind another one is typed into as well
      await page.keyboard.insertText(`n${++count}`);
      await page.keyboard.press("Enter");
    }
    return count;
  });
  for (let cut = 0; cut < CUTS; cut++) {
    // The windows take turns, so each connection is cut about every 120 ms.
    windows[cut % windows.length]!.norvane.link.cut();
    await pause(CUT_EVERY_MS);
  }
  // The loops look at the signal after their pause, so a message being typed is still finished and
  // counted.
  end.abort();
  const counts = await Promise.all(written);

  const total = counts.reduce((sum, count) => sum + count);
  // Reads backwards from the newest page, each time asking for what is before the oldest one
  // found, and puts it in front. A page that also holds other messages reaches back to before the
  // cuts, so reading stops there, as it does at an empty page.
  const numbers = async () => {
    const found: MessageRecord[] = [];
    while (found.length < total) {
      const { messages } = await read(found[0] ? { before: found[0].id } : {});
      const own = messages.filter(({ content }) => /^n\d+$/.test(content));
      found.unshift(...own);
      if (own.length < messages.length || messages.length === 0) break;
    }
    return found;
  };
  // what is on its way goes again by itself
  let found = await numbers();
  // Waits up to a minute for late messages before they count as lost.
  for (let tries = 0; found.length < total && tries < 60; tries++) {
    await pause(1_000);
    found = await numbers();
  }
  // Counted per person, since both number from 1. For 1, 2, 2, 4, 3 that gives one doubled, as
  // five entries hold four different numbers, and one out of order, as 3 follows 4.
  let [doubled, disordered] = [0, 0];
  for (const { person } of windows) {
    const said = found.flatMap(({ sender_id, content }) =>
      sender_id === person.id ? Number(content.slice(1)) : [],
    );
    doubled += said.length - new Set(said).size;
    disordered += said.filter((number, place) => place > 0 && number < said[place - 1]!).length;
  }
  const newest = found.slice(-5).map(({ content }) => content);
  const level: boolean[] = [];
  for (const { page } of windows) {
    await inFront(page);
    // both lines may just have been cut
    await pause(5_000);
    // Only whole lines such as "n12" count. A window is level when its last ones equal the newest
    // five on the backend, in the same order.
    const lines = (await page.getByRole("log").innerText()).match(/^n\d+$/gm) ?? [];
    level.push(lines.slice(-newest.length).join() === newest.join());
  }
  // Doubles are in `found` too and would hide losses, so they are added back: of five written, 1,
  // 2, 2, 4 were found, which makes 5 − 4 + 1 = 2 lost.
  return {
    [`messages: ${total.toLocaleString("en")} written over ${CUTS.toLocaleString("en")} cuts`]: `${total - found.length + doubled} lost, ${doubled} twice, ${disordered} out of order`,
    "messages: windows that show the newest ones then": `${level.filter(Boolean).length} of ${windows.length}`,
  };
}
