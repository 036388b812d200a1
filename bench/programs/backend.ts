// A backend in a program of its own, so that its pauses and its memory are nobody else's: started by bench/largeTable.ts.
import { monitorEventLoopDelay } from "node:perf_hooks";
import { startTestBackend } from "../../backend/testing.ts";

export interface BackendStarted {
  url: string;
  headers: Record<string, string>;
  organizationId: string;
}

export interface BackendLoad {
  /** The backend's longest pause, in milliseconds. */
  pause: number;
  /** The memory in use, in megabytes. */
  memory: number;
}

const backend = await startTestBackend();
const { id, owner } = await backend.createTeam();
const started: BackendStarted = {
  url: backend.url,
  headers: backend.headersOf(owner.token),
  organizationId: id,
};
process.send!(started);

const pauses = monitorEventLoopDelay({ resolution: 1 });
pauses.enable();
let memory = 0;
setInterval(() => {
  memory = Math.max(memory, process.memoryUsage().rss);
}, 50);

process.on("message", async (order: "begin" | "end" | "close") => {
  if (order === "close") {
    await backend.close();
    process.exit();
  }
  if (order === "end") process.send!({ pause: pauses.max / 1e6, memory: memory / 1e6 } satisfies BackendLoad);
  pauses.reset();
  memory = 0;
});
