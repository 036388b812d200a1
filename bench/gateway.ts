import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "@playwright/test";
import { servePage } from "./pages/serve.ts";
import { PAGES_HOST_FILE } from "#protocol/settings.ts";
import { startTestBackend, type TestBackend } from "../backend/testing.ts";
import type { Bench } from "../scripts/bench.ts";
import { openCuttableLink } from "../tests/cuttableLink.ts";
import type { ProbeOptions } from "./pages/gateway.ts";

type Link = Awaited<ReturnType<typeof openCuttableLink>>;

/** Somewhat above the figure to hold, which counts from the first event to the last. */
const PER_SECOND = 12_000;

/** One page, a real backend of its own, and a link between them that is cut on purpose. */
export default async function measureGateway({ browser }: Pick<Bench, "browser">) {
  const backend = await startTestBackend();
  const link = await openCuttableLink(backend.url);
  const pages = await servePages();
  // the backend answers no other pages
  writeFileSync(join(backend.dataDir, PAGES_HOST_FILE), new URL(pages.url).hostname);
  const context = await browser.newContext();
  try {
    const { token } = await backend.signUp();
    backend.gateway.judgeTopics("bench", () => true);
    const open = async (topics: string[], options: Partial<ProbeOptions> = {}) => {
      const page = await openProbe(await context.newPage(), pages.url);
      const isConnected = await page.evaluate((given) => window.gatewayProbe.connect(given), {
        ...options,
        wsBaseUrl: link.url,
        token,
        topics,
      });
      if (!isConnected) throw new Error("The page did not get to the gateway.");
      return { page, publish: publisher(backend, topics) };
    };
    return {
      ...(await measureIntake(await open(topicNames("intake", 50)))),
      ...(await measureReturn(await open(topicNames("return", 1_000)), link)),
      // short delays, so that the cuts also hit connections that are just catching up
      ...(await measureCuts(await open(topicNames("cuts", 100), { reconnectMaxDelayMs: 500 }), link)),
    };
  } finally {
    await context.close();
    await pages.close();
    await link.close();
    await backend.close();
  }
}

interface Setup {
  page: Page;
  publish(count: number): void;
}

async function measureIntake({ page, publish }: Setup): Promise<Record<string, string>> {
  const total = 10 * PER_SECOND;
  await pause(3_000);
  // what the machine does to the frames of a page that has nothing to do
  const { longestFrameMs: atRest } = await page.evaluate(() => window.gatewayProbe.read());
  await page.evaluate(() => window.gatewayProbe.reset());
  const startedAt = Date.now();
  await publishSteadily(total, publish);
  const { received, longestFrameMs, lastAt } = await readWhenComplete(page, total);
  const perSecond = Math.round((received / (lastAt - startedAt)) * 1_000);
  return {
    "gateway: envelopes taken by one page": `${perSecond.toLocaleString("en")} a second`,
    "gateway: longest frame meanwhile": `${Math.round(longestFrameMs)} ms (at rest ${Math.round(atRest)} ms)`,
  };
}

/** After a connection this long the client tries again soon when it breaks. */
const STABLE_AFTER_MS = 4_000;

/** The link is back at once, but the client has to notice: the time includes its wait before it tries again. */
async function measureReturn({ page, publish }: Setup, link: Link): Promise<Record<string, string>> {
  const missed = 10_000;
  const times = new Array<number>();
  for (let round = 0; round < 5; round++) {
    await pause(STABLE_AFTER_MS);
    await page.evaluate(() => window.gatewayProbe.reset());
    const cutAt = Date.now();
    link.cut();
    publish(missed);
    times.push((await readWhenComplete(page, missed)).lastAt - cutAt);
  }
  return {
    "gateway: 1,000 topics subscribed and caught up after a cut": `${Math.max(...times)} ms at most (${missed.toLocaleString("en")} events missed)`,
  };
}

async function measureCuts({ page, publish }: Setup, link: Link): Promise<Record<string, string>> {
  const total = 100_000;
  await page.evaluate(() => window.gatewayProbe.reset());
  let cuts = 0;
  let timer = setTimeout(function cut() {
    link.cut();
    cuts++;
    timer = setTimeout(cut, 200 + Math.random() * 1_500);
  }, 200);
  await publishSteadily(total, publish);
  clearTimeout(timer);
  const { received, repeated, outOfOrder } = await readWhenComplete(page, total);
  return {
    [`gateway: ${total.toLocaleString("en")} events over ${cuts} cuts`]: `${total - received + repeated} lost, ${repeated} twice, ${outOfOrder} out of order`,
  };
}

const servePages = () => servePage("gateway.html");

async function openProbe(page: Page, pagesUrl: string): Promise<Page> {
  await page.goto(`${pagesUrl}bench/pages/gateway.html`);
  await page.waitForFunction(() => "gatewayProbe" in window);
  return page;
}

const topicNames = (kind: string, count: number) =>
  Array.from({ length: count }, (_, index) => `bench.${kind}-${index}`);

/** Spreads events over the topics, numbered within each. */
function publisher({ events }: TestBackend, topics: string[]) {
  let sent = 0;
  return (count: number) => {
    for (const end = sent + count; sent < end; sent++)
      events.publish({
        type: "bench.event",
        payload: { number: Math.floor(sent / topics.length), text: "What an event may carry. ".repeat(8) },
        audience: { topic: topics[sent % topics.length]! },
      });
  };
}

async function publishSteadily(total: number, publish: (count: number) => void): Promise<void> {
  const startedAt = Date.now();
  for (let sent = 0; sent < total;) {
    const due = Math.min(total, Math.floor(((Date.now() - startedAt) / 1_000) * PER_SECOND));
    publish(due - sent);
    sent = due;
    await pause(5);
  }
}

/** Gives up when nothing comes any more: then something was lost. */
async function readWhenComplete(page: Page, total: number) {
  for (let last = -1; ; await pause(50)) {
    const readout = await page.evaluate(() => window.gatewayProbe.read());
    if (readout.received >= total) return readout;
    const isStuck = readout.received === last && Date.now() - readout.lastAt > 10_000;
    if (isStuck) return readout;
    last = readout.received;
  }
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
