/*
 * Measures openings, first tabs, imports, typing and terminal output as ratios to a cheaper task
 * of the same kind, so that 2 means twice the cost. Most go through `compare`, which runs the
 * cheap task and the real one in turn and keeps the median ratio; first tabs divide the first
 * opening by the second in the same window. Browser figures come from `openPage`, whose `worked`
 * reads the main thread's running total, so a cost is the difference of two readings. Imports run
 * without a browser and use the clock instead. The groups run one after another, so they don't
 * compete for the machine.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { setTimeout as pause } from "node:timers/promises";
import { spawn as openPty } from "@lydell/node-pty";
import type { Browser, CDPSession, Page } from "@playwright/test";
import { WebSocketServer } from "ws";
import { IMPORT_EXPORT, TABLE } from "#protocol/api/table.ts";
import type { TableInfo } from "#protocol/tables/model.ts";
import { startTestBackend, type TestBackend } from "../backend/testing.ts";
import type { Bench } from "../scripts/bench.ts";
import { startDemo } from "../tests/startDemo.ts";
import { serveDocument, servePage } from "./pages/serve.ts";

const ROUNDS = 9;

/**
 * What people wait for, beside the least that it could cost: such figures hold on every machine. Both are measured in
 * turn, and in the browser by the main thread's own time, which neighbours on a busy machine hardly touch.
 */
export default async function measureBeside(bench: Bench): Promise<Record<string, number>> {
  return {
    ...(await measureOpening(bench)),
    ...(await measureFirstTabs(bench)),
    ...(await measureImports()),
    ...(await measureLetters(bench)),
    ...(await measureFlood(bench)),
  };
}

/** How many times the least the others take, half of the rounds less and half more. */
async function compare<Name extends string>(
  rounds: number,
  least: () => Promise<number>,
  others: Record<Name, () => Promise<number>>,
): Promise<Record<Name, number>> {
  const names = Object.keys(others) as Name[];
  const ratios = Object.fromEntries(names.map((name) => [name, [] as number[]])) as Record<Name, number[]>;
  // the first round warms up
  for (let round = 0; round <= rounds; round++) {
    // The least is measured anew in every round, so a machine that slows down for a while slows
    // both sides of the ratio. With 40 ms here and 100 ms for the other, the round gives 2.5.
    const floor = await least();
    for (const name of names) {
      const ratio = (await others[name]()) / floor;
      if (round > 0) ratios[name].push(ratio);
    }
  }
  return Object.fromEntries(names.map((name) => [name, middleOf(ratios[name])])) as Record<Name, number>;
}

/**
 * The round counts are odd, so this is a value that was really measured: of nine, the one at index
 * 4.
 */
const middleOf = (values: number[]) => values.toSorted((one, other) => one - other)[values.length >> 1]!;

interface Watched {
  page: Page;
  /** What its main thread has worked so far, in milliseconds. */
  worked(): Promise<number>;
  close(): Promise<void>;
}

async function openPage(browser: Browser): Promise<Watched> {
  const context = await browser.newContext({ locale: "en-US", viewport: { width: 1440, height: 900 } });
  const page = await context.newPage();
  const devtools: CDPSession = await context.newCDPSession(page);
  // Thread ticks count the time the thread really runs, not the time that passes, so waiting for
  // the network or for another program adds nothing.
  await devtools.send("Performance.enable", { timeDomain: "threadTicks" });
  return {
    page,
    async worked() {
      const { metrics } = await devtools.send("Performance.getMetrics");
      // The browser gives this total in seconds.
      return metrics.find(({ name }) => name === "TaskDuration")!.value * 1_000;
    },
    // The page goes with its context, and so do its cache and storage.
    close: () => context.close(),
  };
}

async function measureOpening({ norvane, browser }: Bench) {
  const [demo, empty] = await Promise.all([startDemo(), servePage("empty.html")]);
  // Returns a measurement that can be repeated: each call opens a fresh context, so no round
  // profits from what an earlier one has cached.
  const open = (address: () => string, isThere: () => boolean) => async () => {
    const { page, worked, close } = await openPage(browser);
    // Goes on as soon as the navigation is committed; the condition below, not the load event,
    // decides when the page is there.
    await page.goto(address(), { waitUntil: "commit" });
    await page.waitForFunction(isThere);
    // The thread's total since the page was made, so no earlier reading has to be taken off.
    const time = await worked();
    await close();
    return time;
  };
  try {
    return await compare(
      ROUNDS,
      open(
        () => `${empty.url}bench/pages/empty.html`,
        () => Boolean(document.querySelector("button")),
      ),
      {
        "the first screen beside an empty page": open(norvane.address, () => {
          // Something must be drawn and the boot screen gone; the boot screen alone doesn't count
          // as the first screen.
          const root = document.getElementById("root");
          return Boolean(root?.firstElementChild && !root.querySelector(".boot-screen"));
        }),
        "the signed-in window beside an empty page": open(demo.norvane.address, () =>
          Boolean(
            document.querySelector("[data-list-row]") && document.querySelector("[data-chat-input-textarea]"),
          ),
        ),
      },
    );
  } finally {
    await empty.close();
    await demo.close();
  }
}

const KINDS = { Document: ".kivdoc-text", Table: "canvas", Presentation: "[data-canvas-page]" };
const TAB_ROUNDS = 7;

/** Measures first tabs, each in a window that has just come. */
async function measureFirstTabs({ browser }: Bench) {
  const demo = await startDemo();
  const ratios: Record<string, number[]> = {};
  try {
    for (let round = 0; round < TAB_ROUNDS; round++) {
      const { page, worked, close } = await openPage(browser);
      await page.goto(demo.norvane.address());
      await page.locator("[data-chat-input-textarea]").waitFor();
      // by then the editors have loaded ahead
      await pause(3_000);
      await page.getByRole("radio", { name: "Chat and files" }).click();
      const open = async (kind: keyof typeof KINDS) => {
        const start = page.getByRole("region", { name: "Start with" });
        // The start page may already be showing, as in a window without tabs; otherwise a new tab
        // brings it.
        if (!(await start.isVisible())) await page.getByRole("button", { name: "New tab" }).click();
        await start.waitFor();
        // Read only once the start page shows, so that opening the tab itself isn't counted.
        const before = await worked();
        await start.getByRole("button", { name: kind, exact: true }).click();
        // Looks only in the tab in front. When the second of a kind opens, the first is still
        // there behind it and would end the wait at once.
        await page
          .locator(`[role=tabpanel]:not([data-behind]) ${KINDS[kind]} >> visible=true`)
          .first()
          .waitFor();
        const time = (await worked()) - before;
        // Lets work that trails behind finish, so that it isn't charged to the next opening.
        await pause(500);
        return time;
      };
      for (const kind of Object.keys(KINDS) as (keyof typeof KINDS)[]) {
        const first = await open(kind);
        // The first opening has to come before the second, which finds loaded what the first had
        // to load. 90 ms and then 60 ms give 1.5.
        (ratios[`the first ${kind.toLowerCase()} beside the second`] ??= []).push(first / (await open(kind)));
      }
      await close();
    }
    return Object.fromEntries(Object.entries(ratios).map(([name, values]) => [name, middleOf(values)]));
  } finally {
    await demo.close();
  }
}

const ROWS = 100_000;
const COLUMNS = Array.from({ length: 40 }, (_, column) => `Column ${column}`);
const IMPORT_ROUNDS = 3;

async function measureImports() {
  const backend = await startTestBackend();
  const folder = mkdtempSync(join(tmpdir(), "norvane-bench-"));
  const timed = async (work: () => unknown) => {
    const begun = performance.now();
    await work();
    return performance.now() - begun;
  };
  try {
    const { id: organization_id, owner } = await backend.createTeam();
    const bringIn = (rows: number) => {
      // The file's text is made once, outside the timing; each round times only the requests.
      const importRows = prepareImport(backend, owner.token, organization_id, rows);
      return () => timed(importRows);
    };
    // Made before the rounds, so that SQLite's time doesn't include making the cells.
    const large = cellsOf(ROWS);
    const insertAll = () =>
      timed(() => {
        const file = join(folder, "rows.db");
        // The file of the round before must go, or `CREATE TABLE` would fail; `force` covers the
        // first round, which finds none.
        rmSync(file, { force: true });
        const db = new DatabaseSync(file);
        // All the rows go into one transaction. Committing each of the 100,000 by itself would
        // make the least far too slow to compare with.
        db.exec(`CREATE TABLE rows (${COLUMNS.map((name) => `"${name}"`).join()}); BEGIN`);
        const insert = db.prepare(`INSERT INTO rows VALUES (${COLUMNS.map(() => "?").join()})`);
        for (const cells of large) insert.run(...cells);
        db.exec("COMMIT");
        db.close();
      });
    // The start and exit of Node with an empty script: a small fixed cost to hold a tiny import
    // against.
    const startProgram = () =>
      timed(() => once(spawn(process.execPath, ["--eval", ""], { stdio: "ignore" }), "exit"));
    return {
      ...(await compare(IMPORT_ROUNDS, insertAll, {
        "an import of 100,000 × 40 cells beside SQLite alone": bringIn(ROWS),
      })),
      ...(await compare(ROUNDS, startProgram, {
        "an import of 10 rows beside the start of an empty program": bringIn(10),
      })),
    };
  } finally {
    rmSync(folder, { recursive: true });
    await backend.close();
  }
}

/** Prepares an import, each time into a new table. */
export function prepareImport(
  backend: TestBackend,
  token: string,
  organization_id: string,
  rows: number,
): () => Promise<void> {
  // The column names come first, then a line for each row. Plain joining is enough because no cell
  // holds a comma, a quote or a line break.
  const body = [COLUMNS, ...cellsOf(rows)].map((cells) => cells.join()).join("\n");
  return async () => {
    const table = { organization_id, name: "Orders" };
    // Creating the table is part of each timed run, along with the import itself.
    const { data } = await backend.request<TableInfo>("POST", String(TABLE.CREATE), { token, body: table });
    const address = `${backend.url}/api${IMPORT_EXPORT.IMPORT_FILE(data!.id)}`;
    const answer = await fetch(address, { method: "POST", headers: backend.headersOf(token), body });
    if (!answer.ok) throw new Error(await answer.text());
    await answer.text();
  };
}

/**
 * Even columns hold text and odd ones numbers: row 3 has "Order 3 2" in column 2 and 9 in column
 * 3.
 */
const cellsOf = (rows: number): (string | number)[][] =>
  Array.from({ length: rows }, (_, row) =>
    COLUMNS.map((_name, column) => (column % 2 === 0 ? `Order ${row} ${column}` : row * column)),
  );

const LETTERS = 40;

async function measureLetters({ browser }: Bench) {
  const pages = await serveDocument();
  const open = async (query: string, words: string) => {
    const watched = await openPage(browser);
    await watched.page.goto(`${pages.url}bench/pages/document.html?${query}`);
    // The click puts the caret into the text, where the letters will go; the pause lets the page
    // settle first.
    await watched.page.locator(".kivdoc-text").getByText(words).first().click();
    await pause(1_000);
    return { ...watched, work: () => type(watched) };
  };
  const type = async ({ page, worked }: Watched) => {
    // Both pages stay open and take turns, and a page in the background may be slowed down by the
    // browser.
    await page.bringToFront();
    const before = await worked();
    for (let letter = 0; letter < LETTERS; letter++) {
      await page.keyboard.press("a");
      // The pauses give every letter its own time to be drawn. They don't enter the result, as an
      // idle thread adds nothing to its total.
      await pause(30);
    }
    return (await worked()) - before;
  };
  try {
    const letter = await open("text=letter", "The beds");
    const book = await open("text=book", "Day 1: Whoever");
    const ratios = await compare(ROUNDS, letter.work, {
      "a letter in a document of 500,000 characters beside one in a page": book.work,
    });
    await Promise.all([letter.close(), book.close()]);
    return ratios;
  } finally {
    await pages.close();
  }
}

async function measureFlood({ browser }: Bench) {
  const [demo, bare] = await Promise.all([startDemo(), servePage("terminal.html")]);
  const shells = serveShells();
  const flood = ({ page, worked }: Watched) => {
    let count = 0;
    return async () => {
      await page.bringToFront();
      const end = `end-${++count}`;
      // The quotes keep the typed command from matching the end mark: the line shows `end'-1'`,
      // and only the output of `echo` reads `end-1`. The flood itself is 4,500,000 zero bytes,
      // which become 6,000,000 characters of base64 besides line breaks.
      await page.keyboard.type(`clear; head -c 4500000 /dev/zero | base64; echo end'-${count}'`);
      // Read after the command has been typed, so only running it is counted.
      const before = await worked();
      await page.keyboard.press("Enter");
      await page.locator(".xterm-rows", { hasText: end }).waitFor();
      return (await worked()) - before;
    };
  };
  try {
    const [least, real] = await Promise.all([openPage(browser), openPage(browser)]);
    const address = `ws://127.0.0.1:${shells.port}`;
    await least.page.goto(`${bare.url}bench/pages/terminal.html?socket=${address}`);
    await real.page.goto(demo.norvane.address());
    await real.page.locator("[data-chat-input-textarea]").waitFor();
    await pause(3_000);
    await real.page.keyboard.press("Control+`");
    // A prompt must have appeared in both terminals, or the first command would be typed before a
    // shell is ready.
    for (const { page } of [least, real]) await page.locator(".xterm-rows", { hasText: /[$#%]/ }).waitFor();
    const ratios = await compare(ROUNDS, flood(least), {
      "a terminal's flood beside a bare one": flood(real),
    });
    await Promise.all([least.close(), real.close()]);
    return ratios;
  } finally {
    shells.close();
    await bare.close();
    await demo.close();
  }
}

/** For the bare terminal, which says what it has drawn, so that no program runs far ahead of it. */
function serveShells() {
  // Port 0 lets the system choose a free port.
  const server = new WebSocketServer({ host: "127.0.0.1", port: 0 });
  server.on("connection", (socket) => {
    const shell = openPty("bash", ["--norc"], { cols: 120, rows: 40 });
    // Bytes sent to the page that it has not yet reported as drawn. Above 131,072 the shell is
    // paused: two pieces of 100,000 bytes stop it, and a report of 100,000 drawn lets it go on.
    let ahead = 0;
    shell.onData((data) => {
      // Counted in bytes, not characters, so the page has to report `drawn` in bytes as well.
      const bytes = Buffer.from(data);
      ahead += bytes.length;
      if (ahead > 128 * 1024) shell.pause();
      socket.send(bytes);
    });
    socket.on("message", (message) => {
      // A message may carry typed text, a report of what was drawn, or both; without a report the
      // count stays as it is.
      const { typed, drawn = 0 } = JSON.parse(String(message)) as { typed?: string; drawn?: number };
      if (typed) shell.write(typed);
      ahead -= drawn;
      if (ahead <= 128 * 1024) shell.resume();
    });
    socket.on("close", () => shell.kill());
  });
  return {
    // Read only when asked for, since the server has no address until it listens.
    get port() {
      return (server.address() as { port: number }).port;
    },
    close: () => server.close(),
  };
}
