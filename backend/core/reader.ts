import { join } from "node:path";
import { startThread, type Thread } from "./thread.ts";

export type ReaderName = "search" | "tables" | "memory" | "messages";

/** What a reader's module exports as its default: made once in the thread, which does one job after another. */
export type ReaderJobs = (place: {
  /** The path of the database, only to be read: the main thread alone writes it. */
  database: string;
  /** The folder for files of the thread's own, which can be made anew at any time. */
  folder: string;
}) => Record<string, (input: never) => Uint8Array | Promise<Uint8Array> | void>;

export interface Reader {
  /** Says where its jobs stand, by `import.meta.resolve("./jobs.ts")`. */
  serve(module: string): void;
  /** Starts the thread if need be. Nothing ends a query, so a job must be short by itself. */
  ask(job: string, input?: unknown): Promise<Uint8Array>;
}

interface Question {
  job: string;
  input: unknown;
  isSecondTry: boolean;
  resolve: (answer: Uint8Array) => void;
  reject: (error: Error) => void;
}

/** Threads that read the database, so that the main one is free for people meanwhile. */
export function createReaders(folder: string) {
  const readers = new Map<ReaderName, ReturnType<typeof createReader>>();
  const reader = (name: ReaderName): Reader => {
    const known = readers.get(name) ?? createReader(name, folder);
    readers.set(name, known);
    return known;
  };
  return Object.assign(reader, {
    async close() {
      await Promise.all([...readers.values()].map((known) => known.close()));
    },
  });
}

export type Readers = ReturnType<typeof createReaders>;

function createReader(name: ReaderName, folder: string) {
  const waiting = new Map<number, Question>();
  let module: string | undefined;
  let thread: Thread | undefined;
  let lastId = 0;
  let isClosed = false;

  return {
    serve(where: string) {
      module = where;
    },
    ask(job: string, input?: unknown) {
      return new Promise<Uint8Array>((resolve, reject) =>
        send({ job, input, isSecondTry: false, resolve, reject }),
      );
    },
    async close() {
      isClosed = true;
      thread?.post(null);
      await thread?.ended;
    },
  };

  function send(question: Question) {
    if (isClosed || !module) return question.reject(new Error(`The reader "${name}" doesn't run.`));
    thread ??= start(module);
    const id = ++lastId;
    waiting.set(id, question);
    thread.post({ id, job: question.job, input: question.input });
  }

  function start(module: string): Thread {
    const place = { database: join(folder, "norvane.db"), folder };
    const started = startThread(import.meta.resolve("./readerThread.ts"), { module, place });
    started.onMessage((message) => {
      const { id, answer, error } = message as { id: number; answer?: Uint8Array; error?: Error };
      const question = waiting.get(id);
      waiting.delete(id);
      if (error) question?.reject(error);
      else question?.resolve(answer ?? new Uint8Array());
    });
    void started.ended.then((reason) => {
      thread = undefined;
      if (reason) console.error(`[backend] the reader "${name}" has ended:`, reason);
      askAgain(reason);
    });
    return started;
  }

  /** Whatever ended the thread may have been the fault of one of these: each gets one more chance. */
  function askAgain(reason: Error | undefined) {
    const questions = [...waiting.values()];
    waiting.clear();
    for (const question of questions)
      if (question.isSecondTry) question.reject(reason ?? new Error(`The reader "${name}" has ended.`));
      else send({ ...question, isSecondTry: true });
  }
}
