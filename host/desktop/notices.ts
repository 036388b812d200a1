import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { HOST_HEADER, HOST_KEY_FILE, LOCAL_NOTICES, type LocalNotice } from "#protocol/api/notice.ts";
import { messageOf } from "../core/failure.ts";
import type { Log } from "../core/log.ts";
import type { SendRequest } from "../requests/client.ts";
import type { LocalBackend } from "../services.ts";

export interface NoticeOptions {
  send: SendRequest;
  backend: LocalBackend;
  hostId: string;
  onNotice: (notice: LocalNotice) => void;
  log: Log;
}

const RETRY_MS = 1_000;
/** As long as a backend may take to start. */
const QUIET_ATTEMPTS = 10;

/** Follows what the local backend would send by SMS or mail. It starts after us, and may start again. */
export function followNotices({ send, backend, hostId, onNotice, log }: NoticeOptions): () => void {
  const end = new AbortController();
  let failures = 0;
  void follow();
  return () => end.abort();

  async function follow() {
    while (!end.signal.aborted) {
      const trouble = await readStream().then(() => "", messageOf);
      // once, not with every attempt
      if (trouble && ++failures === QUIET_ATTEMPTS) log.write("warn", "notices", trouble);
      await sleep(RETRY_MS, undefined, { signal: end.signal }).catch(() => undefined);
    }
  }

  async function readStream() {
    // the backend makes it with its first start
    const key = await readFile(join(backend.dataDir, HOST_KEY_FILE), "utf8");
    const { status, body } = await send({
      url: backend.origin + LOCAL_NOTICES,
      method: "GET",
      headers: { authorization: `Bearer ${key}`, [HOST_HEADER]: hostId, accept: "text/event-stream" },
      signal: end.signal,
    });
    if (status !== 200) {
      await body.dump();
      throw new Error(`The backend refuses its notices (HTTP ${status}).`);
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
    if (lines.length > 0) onNotice(JSON.parse(lines.map((line) => line.slice(5)).join("\n")) as LocalNotice);
  }
}
