import { norvane } from "#src/bridge/host.ts";
import { delay } from "#src/services/flow.ts";
import { createLogger } from "#src/services/log.ts";
import { openWindow } from "#src/shell/openWindow.ts";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { goTo, type Place } from "./places.ts";

/** Where somebody wants to go who has pressed something in a window of conversations alone. */
export interface Errand {
  place: Place;
  /** The tab that the person has opened there. All windows know it. */
  tab?: { scopeKey: string; tabKey: string } | undefined;
}

type Words =
  | { kind: "who" }
  | { kind: "here"; id: string; usedAt: number }
  | ({ kind: "go"; id: string } & Errand);

const log = createLogger("Windows");
const CHANNEL = "norvane:workbench";
/** A busy window answers late; then a new one starts. */
const PATIENCE_MS = { answer: 1_000, start: 20_000 } as const;
const ASK_EACH_MS = 100;

/** Takes people where they want to go from there. Called once, by every ordinary window. */
export function receiveErrands(): void {
  const channel = new BroadcastChannel(CHANNEL);
  const id = crypto.randomUUID();
  let usedAt = Date.now();
  window.addEventListener("focus", () => (usedAt = Date.now()));
  const say = (words: Words) => channel.postMessage(words);
  channel.addEventListener("message", ({ data }: MessageEvent<Words>) => {
    if (data.kind === "who") say({ kind: "here", id, usedAt });
    if (data.kind !== "go" || data.id !== id) return;
    const { place, tab } = data;
    goTo(place);
    if (tab) useSpaceContextTabsStore.getState().setActiveKey(tab.scopeKey, tab.tabKey);
  });
}

/** Sends an errand to the ordinary window that was used last; without one, to a new one. */
export async function sendErrand(errand: Errand): Promise<void> {
  const channel = new BroadcastChannel(CHANNEL);
  const say = (words: Words) => channel.postMessage(words);
  const windows = new Map<string, number>();
  channel.addEventListener("message", ({ data }: MessageEvent<Words>) => {
    if (data.kind === "here") windows.set(data.id, data.usedAt);
  });
  const find = async (withinMs: number) => {
    for (let waited = 0; waited < withinMs && windows.size === 0; waited += ASK_EACH_MS) {
      say({ kind: "who" });
      await delay(ASK_EACH_MS);
    }
  };
  await find(PATIENCE_MS.answer);
  if (windows.size === 0) {
    await openWindow("main");
    await find(PATIENCE_MS.start);
  } else void norvane()?.desktop?.showWindow?.();
  const [last] = [...windows].toSorted(([, one], [, other]) => other - one);
  if (last) say({ kind: "go", id: last[0], ...errand });
  else log.warn("no window opened for", errand.place);
  channel.close();
}
