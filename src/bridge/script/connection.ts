import type { HostMessage, PageMessage } from "#protocol/host/messages.ts";

type Listener = (payload: unknown) => void;
type Call = Extract<PageMessage, { type: "call" }>;

interface Waiting {
  resolve: (reply: unknown) => void;
  reject: (error: Error) => void;
}

const FIRST_RETRY_MS = 100;
const LAST_RETRY_MS = 3_000;
/** A host that restarts is back within this time; whoever waits longer should hear why. */
const PATIENCE_MS = 15_000;

/**
 * The page's one websocket to the host. It comes back by itself after the host restarted: subscriptions are
 * renewed, calls that were not sent yet go out, and calls whose answer got lost fail.
 */
export function connectToHost(address: string, createSocket = (url: string) => new WebSocket(url)) {
  let socket: WebSocket | undefined;
  let retryDelay = FIRST_RETRY_MS;
  let lastId = 0;
  const unsent: PageMessage[] = [];
  let patience: ReturnType<typeof setTimeout> | undefined;
  const waiting = new Map<number, Waiting>();
  const listeners = new Map<string, Map<number, Listener>>();

  open();

  return {
    call(channel: string, args: unknown[]): Promise<unknown> {
      return new Promise((resolve, reject) => {
        const id = ++lastId;
        waiting.set(id, { resolve, reject });
        send({ type: "call", id, channel, args });
      });
    },

    /** One way: nobody learns what became of it. */
    post: (channel: string, args: unknown[]) => send({ type: "send", channel, args }),

    /** Answers the function that ends this one subscription, however often the same listener is given. */
    listen(channel: string, listener: Listener): () => void {
      const id = ++lastId;
      const ofChannel = listeners.get(channel) ?? new Map<number, Listener>();
      if (!listeners.has(channel)) {
        listeners.set(channel, ofChannel);
        if (isOpen()) write({ type: "listen", channel });
      }
      ofChannel.set(id, listener);
      return () => {
        if (!ofChannel.delete(id) || ofChannel.size > 0) return;
        listeners.delete(channel);
        if (isOpen()) write({ type: "unlisten", channel });
      };
    },
  };

  function open() {
    const current = createSocket(address);
    socket = current;
    current.addEventListener("open", () => {
      retryDelay = FIRST_RETRY_MS;
      clearTimeout(patience);
      patience = undefined;
      for (const channel of listeners.keys()) write({ type: "listen", channel });
      for (const message of unsent.splice(0)) write(message);
    });
    current.addEventListener("message", ({ data }) => receive(JSON.parse(data) as HostMessage));
    current.addEventListener("close", () => {
      failCallsUnderWay();
      patience ??= setTimeout(giveUpWaiting, PATIENCE_MS);
      setTimeout(open, retryDelay);
      retryDelay = Math.min(retryDelay * 2, LAST_RETRY_MS);
    });
  }

  function isOpen(): boolean {
    return socket?.readyState === 1;
  }

  function write(message: PageMessage) {
    socket?.send(JSON.stringify(message));
  }

  function send(message: PageMessage) {
    if (isOpen()) write(message);
    else unsent.push(message);
  }

  function receive(message: HostMessage) {
    if (message.type === "event") {
      // a copy, because listeners end and begin subscriptions while they run
      const listening = Array.from(listeners.get(message.channel)?.values() ?? []);
      for (const listener of listening) deliver(listener, message.payload);
      return;
    }
    const call = waiting.get(message.id);
    waiting.delete(message.id);
    if (message.type === "reply") call?.resolve(message.reply);
    else call?.reject(new Error(message.message));
  }

  function failCallsUnderWay() {
    const held = new Set(unsent.filter(isCall).map(({ id }) => id));
    for (const id of waiting.keys())
      if (!held.has(id)) fail(id, "The desktop host went away before it answered.");
  }

  function giveUpWaiting() {
    patience = undefined;
    for (const { id } of unsent.splice(0).filter(isCall)) fail(id, "The desktop host can't be reached.");
  }

  function fail(id: number, reason: string) {
    waiting.get(id)?.reject(new Error(reason));
    waiting.delete(id);
  }
}

export type HostConnection = ReturnType<typeof connectToHost>;

const isCall = (message: PageMessage): message is Call => message.type === "call";

/** One listener's failure must not keep the event from the others. */
function deliver(listener: Listener, payload: unknown) {
  try {
    listener(payload);
  } catch (error) {
    console.error("[bridge] a listener failed:", error);
  }
}
