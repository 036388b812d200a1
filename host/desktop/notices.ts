import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { HOST_HEADER, HOST_KEY_FILE, LOCAL_NOTICES, type LocalNotice } from "#protocol/api/notice.ts";
import type { Log } from "../core/log.ts";
import type { SendRequest } from "../requests/client.ts";
import { followEvents } from "../requests/eventStream.ts";
import type { LocalBackend } from "../services.ts";

export interface NoticeOptions {
  send: SendRequest;
  backend: LocalBackend;
  hostId: string;
  onNotice: (notice: LocalNotice) => void;
  log: Log;
}

/** Follows what the local backend would send by SMS or mail. It starts after us, and may start again. */
export function followNotices({ send, backend, hostId, onNotice, log }: NoticeOptions): () => void {
  return followEvents({
    async open(signal) {
      // the backend makes it with its first start
      const key = await readFile(join(backend.dataDir, HOST_KEY_FILE), "utf8");
      return send({
        url: backend.origin + LOCAL_NOTICES,
        method: "GET",
        headers: { authorization: `Bearer ${key}`, [HOST_HEADER]: hostId, accept: "text/event-stream" },
        signal,
      });
    },
    onEvent: onNotice,
    onTrouble: (problem) => log.write("warn", "notices", problem),
  });
}
