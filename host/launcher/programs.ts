import { request } from "node:http";
import { createServer } from "node:net";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { SYSTEM } from "#protocol/api/system.ts";
import { errorCode } from "../core/failure.ts";
import { createLogFile, ERRORS_FILE } from "../core/log.ts";
import { newSecret } from "../server/guard.ts";
import { readPagesHost } from "../server/pagesHost.ts";
import { supervise } from "./supervisor.ts";

export interface ProgramsOptions {
  dataDir: string;
  port: number;
  /** The backend's port; nothing when the pages use one that runs already. */
  backendPort: number | null;
  /** Further settings for both programs. */
  environment: NodeJS.ProcessEnv;
  /** Whether the host may ask for windows. */
  hasWindows: boolean;
  /** Opens the pages before and after a new start; nothing when the host can't ask for one. */
  keptSecret: string | undefined;
  onRequest: (request: HostRequest) => void;
}

/** What the host asks of whoever started it. */
export type HostRequest =
  | { type: "show-window" }
  | { type: "open-window"; path: string }
  /** Somebody started Norvane a second time. */
  | { type: "started-again" }
  /** All windows have agreed to a new start. */
  | { type: "restart" }
  /** What the windows say to the launcher's own question. */
  | { type: "may-end"; mayEnd: boolean };

/** What the host is asked once it runs. */
export interface LauncherQuestion {
  type: "may-end";
}

/** What the host hears first. */
export interface HostGreeting {
  secret: string;
  /** Whoever started it all starts it anew, too. Then this tells since when it runs. */
  startedAt?: number | undefined;
}

const ROOT = join(import.meta.dirname, "../..");
const START_TIME_LIMIT_MS = 30_000;

/** The backend's threads share what they have freed, else it holds a tenth more after a large import. glibc reads it. */
export const ONE_ARENA = { MALLOC_ARENA_MAX: "1" };

/** Says in words which port can't be used. */
export async function requirePorts({ port, backendPort }: Pick<ProgramsOptions, "port" | "backendPort">) {
  await requirePort(port, "NORVANE_PORT");
  if (backendPort !== null) await requirePort(backendPort, "NORVANE_BACKEND_PORT");
}

/** Starts backend and host side by side and resolves once both answer. */
export async function startPrograms(options: ProgramsOptions) {
  const { dataDir, port, backendPort, environment, hasWindows, keptSecret, onRequest } = options;
  // made here, because both programs read it
  const pagesHost = readPagesHost(environment.NORVANE_BACKEND_OF || dataDir);
  const secret = keptSecret ?? newSecret();
  const settings = { ...environment, NORVANE_DATA_DIR: dataDir, NORVANE_PORT: String(port) };
  const errors = createLogFile(join(dataDir, "host", ERRORS_FILE));
  const onError = (text: string) => {
    console.error(text.trimEnd());
    errors.append(`${new Date().toISOString()} ${text}`);
  };
  const hostReady = Promise.withResolvers<void>();
  const startedAt = keptSecret ? Date.now() : undefined;
  const host = supervise({
    name: "desktop host",
    file: join(ROOT, "host/main.ts"),
    environment: {
      ...settings,
      // each question to a network drive that doesn't answer keeps one of them
      UV_THREADPOOL_SIZE: "32",
      NORVANE_BACKEND_PORT: String(backendPort ?? ""),
      NORVANE_HAS_WINDOWS: hasWindows ? "yes" : "",
    },
    greeting: { secret, startedAt } satisfies HostGreeting,
    onError,
    onMessage(message) {
      if (message === "ready") hostReady.resolve();
      else onRequest(message as HostRequest);
    },
  });
  const programs = [host];
  if (backendPort !== null) {
    programs.push(
      supervise({
        name: "backend",
        file: join(ROOT, "backend/main.ts"),
        environment: { ...settings, ...ONE_ARENA, NORVANE_BACKEND_PORT: String(backendPort) },
        onError,
      }),
    );
  }
  const stop = async () => {
    // the host first: what the pages were saving still finds the backend
    for (const program of programs) await program.stop();
  };
  const failed = Promise.race(programs.map((program) => program.failed));

  const answering = Promise.all([hostReady.promise, backendPort !== null && backendAnswers(backendPort)]);
  try {
    await Promise.race([answering, failed]);
  } catch (error) {
    await stop();
    throw error;
  }
  return {
    pagesHost,
    port,
    backendPort,
    secret,
    failed,
    stop,
    /** The answer comes as a request of the host. */
    ask: (question: LauncherQuestion) => host.send(question),
  };
}

export type Programs = Awaited<ReturnType<typeof startPrograms>>;

async function requirePort(port: number, setting: string) {
  if (!Number.isInteger(port) || port < 1 || port > 65_535)
    throw new Error(`${setting} must be a number from 1 to 65535.`);
  for (const address of ["127.0.0.1", "::1"]) {
    const trouble = await tryPort(port, address);
    if (trouble === "EADDRINUSE")
      throw new Error(
        `Port ${port} is in use by another program. End that program, or choose another port with ${setting}.`,
      );
    if (trouble === "EACCES")
      throw new Error(`Port ${port} needs special rights. Choose another one with ${setting}.`);
  }
}

/** Tries a port, and answers the system's word for what is in the way. */
function tryPort(port: number, host: string): Promise<string | undefined> {
  return new Promise((resolve) => {
    const probe = createServer();
    probe.once("error", (error) => resolve(errorCode(error)));
    probe.listen({ port, host, exclusive: true }, () => probe.close(() => resolve(undefined)));
  });
}

async function backendAnswers(port: number) {
  const deadline = Date.now() + START_TIME_LIMIT_MS;
  while (!(await isAnswering(port))) {
    if (Date.now() > deadline) throw new Error("The backend did not answer in time.");
    await sleep(40);
  }
}

/** Whether a backend does. */
export function isAnswering(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    request({ host: "127.0.0.1", port, path: `/api${SYSTEM.HEALTH}`, agent: false })
      .on("response", (response) => resolve(response.resume().statusCode === 200))
      .on("error", () => resolve(false))
      .end();
  });
}
