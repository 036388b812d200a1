import { type ChildProcess, spawn } from "node:child_process";

export interface Program {
  /** The program's name as the user knows it, such as "backend". */
  name: string;
  file: string;
  environment: NodeJS.ProcessEnv;
  /** Told first, over a channel of their own: an environment can be read by every program of this user. */
  greeting?: object;
  onMessage?: (message: unknown) => void;
  /** Hears what the program prints as errors, and how it ended. */
  onError: (text: string) => void;
}

const END_WITH_PARENT = import.meta.resolve("./endWithParent.ts");
/** A program that fails sooner than this is broken, not unlucky. */
const HEALTHY_AFTER_MS = 3_000;
const STOP_PATIENCE_MS = 5_000;
/** A system without a free process or file has one again soon. */
const NEXT_TRY_MS = 1_000;

/** Runs a program and starts it again when it crashes. */
export function supervise({ name, file, environment, greeting, onMessage, onError }: Program) {
  const { promise: failed, reject: giveUp } = Promise.withResolvers<never>();
  let isStopping = false;
  let hasRun = false;
  let child = start();

  return {
    /** Rejects once starting it again would be of no use. */
    failed,
    /** Sends the program a message. One that has just ended hears nothing. */
    send: (message: object) => child.send(message, () => undefined),
    async stop() {
      isStopping = true;
      await end(child);
    },
  };

  function start(): ChildProcess {
    const startedAt = performance.now();
    const started = spawn(process.execPath, ["--import", END_WITH_PARENT, file], {
      env: environment,
      stdio: ["ignore", "inherit", "pipe", "ipc"],
      // out of reach of the terminal's Ctrl+C: the windows close first, and still find everybody there
      detached: process.platform !== "win32",
    });
    started.stderr?.setEncoding("utf8").on("data", onError);
    // one that can't start says so by its end
    if (greeting) started.send(greeting, () => undefined);
    if (onMessage) started.on("message", onMessage);
    started.on("spawn", () => void (hasRun = true));
    started.on("error", (error) => {
      if (started.pid !== undefined || isStopping) return;
      const reason = `The ${name} can't be started (${error.message}).`;
      if (!hasRun) return giveUp(new Error(reason));
      onError(`${reason} Norvane tries again.\n`);
      setTimeout(() => void (isStopping || (child = start())), NEXT_TRY_MS);
    });
    started.on("exit", (code, signal) => {
      if (isStopping) return;
      const reason = `The ${name} ended unexpectedly (${signal ?? code}).`;
      if (performance.now() - startedAt < HEALTHY_AFTER_MS) return giveUp(new Error(reason));
      onError(`${reason} It is started again.\n`);
      child = start();
    });
    return started;
  }
}

async function end(child: ChildProcess) {
  if (child.pid === undefined || child.exitCode !== null || child.signalCode !== null) return;
  const exited = new Promise((resolve) => child.once("exit", resolve));
  child.kill("SIGTERM");
  const impatience = setTimeout(() => child.kill("SIGKILL"), STOP_PATIENCE_MS);
  await exited;
  clearTimeout(impatience);
}
