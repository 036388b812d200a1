import { monitorEventLoopDelay } from "node:perf_hooks";
import type { Page } from "@playwright/test";
import { DOCUMENT, type DocumentAnswer } from "#protocol/api/document.ts";
import { normalizeForEditor } from "#protocol/docs/normalize.ts";
import { startTestBackend } from "../backend/testing.ts";
import type { Bench } from "../scripts/bench.ts";
import { countFrames } from "./chat.ts";
import { writeBook } from "./pages/book.ts";
import { serveDocument } from "./pages/serve.ts";

const LETTERS = 150;
const RUNS = 5;

export default async function measureDocuments({ browser }: Pick<Bench, "browser">) {
  return { ...(await measureWindow(browser)), ...(await measureBackend()) };
}

/** A document as long as a book, with 200 comments, in which somebody else types 20 letters a second. */
async function measureWindow(browser: Bench["browser"]): Promise<Record<string, string>> {
  const pages = await serveDocument();
  const page = await browser.newPage({ viewport: { width: 1100, height: 900 } });
  const open = async (query: string) => {
    await page.goto(`${pages.url}bench/pages/document.html?${query}`);
    await page.locator(".kivdoc-text").waitFor();
  };
  try {
    const figures: Record<string, string> = {};
    for (const [name, text] of [
      ["a page", "letter"],
      ["a book", "book"],
    ] as const) {
      const times = [];
      for (let run = 0; run < RUNS; run++) {
        await open(`text=${text}`);
        times.push(await page.evaluate(() => window.documentOpened));
      }
      figures[`documents: ${name} opens in`] =
        `${Math.round(times.toSorted((a, b) => a - b)[RUNS >> 1]!)} ms`;
    }
    await open("text=book&threads=200&others=20");
    await page.getByText("Day 1: Whoever").first().click();
    const frames = countFrames(page);
    const keys = await typeLetters(page);
    return {
      ...figures,
      "documents: frames while two people write in the book": await frames(),
      "documents: from a key to the screen there": `${keys.middle} ms, the longest ${keys.longest} ms`,
    };
  } finally {
    await page.close();
    await pages.close();
  }
}

/** From the key's own time, as the browser had it, until the frame with its letter is drawn. */
async function typeLetters(page: Page): Promise<{ middle: number; longest: number }> {
  await page.evaluate(() => {
    const times: number[] = ((window as unknown as { keyTimes: number[] }).keyTimes = []);
    document.addEventListener(
      "keydown",
      ({ timeStamp }) =>
        requestAnimationFrame(() => setTimeout(() => times.push(performance.now() - timeStamp))),
      true,
    );
  });
  for (let letter = 0; letter < LETTERS; letter++) {
    await page.keyboard.press("a");
    await page.waitForTimeout(30);
  }
  const times = await page.evaluate(() => (window as unknown as { keyTimes: number[] }).keyTimes);
  const sorted = times.toSorted((a, b) => a - b);
  return { middle: Math.round(sorted[sorted.length >> 1]!), longest: Math.round(sorted.at(-1)!) };
}

/** What an agent waits for that works in the book, and everybody else meanwhile. */
async function measureBackend(): Promise<Record<string, string>> {
  const backend = await startTestBackend();
  try {
    const { id: organization_id, owner } = await backend.createTeam();
    const ask = async <Data>(method: string, path: string, body?: object): Promise<Data> => {
      const { success, message, data } = await backend.request<Data>(method, path, {
        token: owner.token,
        body,
      });
      if (!success) throw new Error(message);
      return data!;
    };
    const body = { organization_id, title: "Book", pm_json: normalizeForEditor(writeBook()) };
    const { document } = await ask<DocumentAnswer>("POST", DOCUMENT.CREATE, body);
    const pauses = monitorEventLoopDelay({ resolution: 1 });
    pauses.enable();
    const times = [];
    for (let run = 0; run < RUNS; run++) {
      const edits = [
        { old_text: `Day ${2_000 + run}: Whoever`, new_text: `Day ${2_000 + run}: Everybody who` },
      ];
      const begun = performance.now();
      await ask("POST", DOCUMENT.EDIT(document.id), { edits });
      times.push(performance.now() - begun);
    }
    pauses.disable();
    const middle = times.toSorted((a, b) => a - b)[RUNS >> 1]!;
    return {
      "documents: an agent's edit in the book": `${Math.round(middle)} ms`,
      "documents: longest pause of the backend meanwhile": `${Math.round(pauses.max / 1e6)} ms`,
    };
  } finally {
    await backend.close();
  }
}
