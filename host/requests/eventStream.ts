import { setTimeout as sleep } from "node:timers/promises";
import { messageOf } from "../core/failure.ts";
import type { HttpAnswer } from "./client.ts";

interface Following<Event> {
  open: (signal: AbortSignal) => Promise<HttpAnswer>;
  onEvent: (event: Event) => void;
  /** Called once for each time that the stream can't be had for long. */
  onTrouble: (problem: string) => void;
}

const RETRY_MS = 1_000;
/** How often a stream is opened again before this is told: as long as whoever sends it may take to start. */
const QUIET_ATTEMPTS = 10;

/** Hears a stream of events, and opens it again whenever it ends. Answers the function that stops it. */
export function followEvents<Event>({ open, onEvent, onTrouble }: Following<Event>): () => void {
  const end = new AbortController();
  let failures = 0;
  void follow();
  return () => end.abort();

  async function follow() {
    while (!end.signal.aborted) {
      const trouble = await readStream().then(() => "", messageOf);
      // once, not with every attempt
      if (trouble && !end.signal.aborted && ++failures === QUIET_ATTEMPTS) onTrouble(trouble);
      await sleep(RETRY_MS, undefined, { signal: end.signal }).catch(() => undefined);
    }
  }

  async function readStream() {
    const { status, body } = await open(end.signal);
    if (status !== 200) {
      await body.dump();
      throw new Error(`The stream is refused (HTTP ${status}).`);
    }
    failures = 0;
    let unread = "";
    for await (const bytes of body.setEncoding("utf8")) {
      const events = (unread + bytes).split("\n\n");
      unread = events.pop() ?? "";
      for (const event of events) deliver(event);
    }
  }

  function deliver(event: string) {
    const lines = event.split("\n").filter((line) => line.startsWith("data:"));
    if (lines.length > 0) onEvent(JSON.parse(lines.map((line) => line.slice(5)).join("\n")) as Event);
  }
}
