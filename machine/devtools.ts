import type { Readable, Writable } from "node:stream";

interface Reply {
  id?: number;
  method?: string;
  params?: Record<string, unknown>;
  sessionId?: string;
  result?: Record<string, unknown>;
  error?: { message: string };
}

type Listener = (params: Record<string, unknown>, sessionId?: string) => void;

/**
 * Talks to the browser over the pipe that it was started with, which no other program can reach. Messages are
 * JSON, each ended by a zero byte.
 */
export function createDevtools(to: Writable, from: Readable) {
  const waiting = new Map<number, (reply: Reply) => void>();
  const listeners = new Map<string, Listener>();
  let lastId = 0;
  /** Pieces of a message that hasn't come whole: a picture comes in many. */
  let unread: string[] = [];
  let hasEnded = false;

  from.setEncoding("utf8");
  from.on("data", (text: string) => {
    const [first = "", ...others] = text.split("\0");
    unread.push(first);
    for (const next of others) {
      const message = unread.join("");
      unread = [next];
      receive(JSON.parse(message) as Reply);
    }
  });
  for (const stream of [to, from]) stream.on("error", failAll);
  from.on("close", failAll);

  return {
    /** Asks the browser, or with a session the page that it is attached to. */
    ask(method: string, params: object = {}, sessionId?: string): Promise<Record<string, unknown>> {
      const id = ++lastId;
      return new Promise((resolve, reject) => {
        waiting.set(id, ({ result, error }) =>
          error || !result ? reject(new Error(`${method}: ${error?.message}`)) : resolve(result),
        );
        if (hasEnded) failAll();
        else
          to.write(`${JSON.stringify({ id, method, params, sessionId })}\0`, (error) => error && failAll());
      });
    },
    hasEnded: () => hasEnded,
    /** Sets the one listener for an event. It hears from which page it comes, where that is attached. */
    on(event: string, listener: Listener) {
      listeners.set(event, listener);
    },
  };

  function receive(message: Reply) {
    if (message.id === undefined)
      return listeners.get(message.method ?? "")?.(message.params ?? {}, message.sessionId);
    waiting.get(message.id)?.(message);
    waiting.delete(message.id);
  }

  function failAll() {
    hasEnded = true;
    for (const answer of waiting.values()) answer({ error: { message: "the browser has ended" } });
    waiting.clear();
  }
}

export type Devtools = ReturnType<typeof createDevtools>;
