import type { HostBack } from "#protocol/host/desktop.ts";
import { fromFrame, toFrame } from "#protocol/host/frames.ts";
import { type HostMessage, PAGE_KEY, type PageMessage } from "#protocol/host/messages.ts";
import { fetchLargeReply } from "./largeReply.ts";
import { createListeners } from "./listeners.ts";

type Listener = (payload: unknown) => void;
type Call = Extract<PageMessage, { type: "call" }>;

interface Waiting {
  resolve: (reply: unknown) => void;
  reject: (error: Error) => void;
}

interface ConnectionOptions {
  /** The page's key, shown to the host with all that this page asks for. */
  pageKey?: () => string;
  createSocket?: (url: string) => WebSocket;
  /** Called when nobody has answered for a while, again and again. */
  onSilence?: () => void;
}

const FIRST_RETRY_MS = 100;
const LAST_RETRY_MS = 3_000;
/** A host that restarts is back within this time; whoever waits longer should hear why. */
const PATIENCE_MS = 15_000;

/**
 * The page's one websocket to the host. It comes back by itself after the host restarted: subscriptions are
 * renewed, whoever told the host something tells it again, calls that were not sent yet go out, and calls whose
 * answer got lost fail.
 */
export function connectToHost(
  address: string,
  { pageKey = () => "", createSocket = (url) => new WebSocket(url), onSilence }: ConnectionOptions = {},
) {
  let socket: WebSocket | undefined;
  /** The host that has greeted this page last. */
  let host: string | undefined;
  let filesKey = "";
  let isGreeted = false;
  let retryDelay = FIRST_RETRY_MS;
  let lastId = 0;
  const unsent: PageMessage[] = [];
  let patience: ReturnType<typeof setTimeout> | undefined;
  const waiting = new Map<number, Waiting>();
  const listeners = new Map<string, Map<number, Listener>>();
  const hostBack = createListeners<HostBack>("bridge");

  open();

  return {
    pageKey,

    /** Opens files at the second address; empty before the host has greeted this page. */
    filesKey: () => filesKey,

    call(channel: string, args: unknown[]): Promise<unknown> {
      return new Promise((resolve, reject) => {
        const id = ++lastId;
        waiting.set(id, { resolve, reject });
        send({ type: "call", id, channel, args: withoutLeftOut(args) });
      });
    },

    /** Sends a call to which nothing comes back: nobody learns what became of it. */
    post: (channel: string, args: unknown[]) => send({ type: "send", channel, args: withoutLeftOut(args) }),

    /** Told when the host is back after a break, before anything that waited for it is sent. */
    onHostBack: hostBack.add,

    isHostHere: () => isGreeted,

    /** Answers the function that ends this one subscription, however often the same listener is given. */
    listen(channel: string, listener: Listener): () => void {
      const id = ++lastId;
      const ofChannel = listeners.get(channel) ?? new Map<number, Listener>();
      if (!listeners.has(channel)) {
        listeners.set(channel, ofChannel);
        if (isGreeted) write({ type: "listen", channel });
      }
      ofChannel.set(id, listener);
      return () => {
        if (!ofChannel.delete(id) || ofChannel.size > 0) return;
        listeners.delete(channel);
        if (isGreeted) write({ type: "unlisten", channel });
      };
    },
  };

  function open() {
    const current = createSocket(`${address}?${PAGE_KEY.PARAMETER}=${pageKey()}`);
    socket = current;
    current.binaryType = "arraybuffer";
    current.addEventListener("message", ({ data }) => receive(fromFrame(data) as HostMessage));
    current.addEventListener("close", () => {
      isGreeted = false;
      failCallsUnderWay();
      patience ??= setTimeout(giveUpWaiting, PATIENCE_MS);
      setTimeout(open, retryDelay);
      retryDelay = Math.min(retryDelay * 2, LAST_RETRY_MS);
    });
  }

  function beginAfresh(greeting: string) {
    const before = host;
    host = greeting;
    isGreeted = true;
    retryDelay = FIRST_RETRY_MS;
    clearTimeout(patience);
    patience = undefined;
    for (const channel of listeners.keys()) write({ type: "listen", channel });
    const waited = unsent.splice(0);
    // what agents may do, for instance, has to be known before a call sets one to work
    if (before !== undefined) hostBack.tell({ isNew: host !== before });
    for (const message of waited) write(message);
  }

  function write(message: PageMessage) {
    socket?.send(toFrame(message));
  }

  function send(message: PageMessage) {
    if (isGreeted) write(message);
    else unsent.push(message);
  }

  function receive(message: HostMessage) {
    switch (message.type) {
      case "hello":
        filesKey = message.filesKey;
        return beginAfresh(message.host);
      case "event": {
        // a copy, because listeners end and begin subscriptions while they run
        const listening = Array.from(listeners.get(message.channel)?.values() ?? []);
        for (const listener of listening) deliver(listener, message.payload);
        return;
      }
      case "reply":
        return settle(message.id, ({ resolve }) => resolve(message.reply));
      case "large-reply":
        return settle(message.id, ({ resolve }) => resolve(fetchLargeReply(message.key, pageKey())));
      case "reject":
        return fail(message.id, message.message);
    }
  }

  function failCallsUnderWay() {
    const held = new Set(unsent.filter(isCall).map(({ id }) => id));
    for (const id of waiting.keys())
      if (!held.has(id)) fail(id, "The desktop host went away before it answered.");
  }

  function giveUpWaiting() {
    patience = undefined;
    for (const { id } of unsent.splice(0).filter(isCall)) fail(id, "The desktop host can't be reached.");
    onSilence?.();
  }

  function fail(id: number, reason: string) {
    settle(id, ({ reject }) => reject(new Error(reason)));
  }

  function settle(id: number, end: (call: Waiting) => void) {
    const call = waiting.get(id);
    waiting.delete(id);
    if (call) end(call);
  }
}

export type HostConnection = ReturnType<typeof connectToHost>;

/** Arguments at the end that a caller leaves out: as null they would keep the host from using its defaults. */
function withoutLeftOut(args: unknown[]): unknown[] {
  return args.slice(0, args.findLastIndex((argument) => argument !== undefined) + 1);
}

const isCall = (message: PageMessage): message is Call => message.type === "call";

/** Tells one listener, whose failure must not keep the event from the others. */
function deliver(listener: Listener, payload: unknown) {
  try {
    listener(payload);
  } catch (error) {
    console.error("[bridge] a listener failed:", error);
  }
}
