import { randomUUID } from "node:crypto";
import type { WebSocket } from "ws";
import { fromFrame, toFrame } from "#protocol/host/frames.ts";
import type { BridgeEvents, HostMessage, PageMessage } from "#protocol/host/messages.ts";
import type { Channel } from "#protocol/host/operations.ts";
import { messageOf } from "../core/failure.ts";
import { asLargeReply, type LargeReply } from "./largeReply.ts";

type EventChannel = Extract<Channel, `${string}:on${string}`> | keyof BridgeEvents;

/** One page that is connected to the host. */
export interface Page {
  /** Aborts when the page is gone, so that nobody works on for it. */
  readonly signal: AbortSignal;
  /** How much waits in the host's memory because the page doesn't read as fast as it is told. */
  readonly unsentBytes: number;
}

/** Answers a page's call with whatever the bridge's script expects for that channel. */
export type Answer = (channel: string, args: unknown[]) => Promise<unknown>;

export class NoHandlerError extends Error {
  constructor(channel: string) {
    super(`The host has no handler for "${channel}".`);
  }
}

interface ConnectedPage extends Page {
  socket: WebSocket;
  channels: Set<string>;
  /** Large answers that the page has not fetched yet, by their keys. */
  largeReplies: Map<string, LargeReply>;
}

/** The pages that are connected, and the events they listen to. The key is for them alone. */
export function createConnectedPages(filesKey: string) {
  const host = randomUUID();
  const pages = new Set<ConnectedPage>();

  return {
    /** Serves a page until its socket closes. */
    connect(socket: WebSocket, answerFor: (page: Page) => Answer) {
      const gone = new AbortController();
      const page: ConnectedPage = {
        socket,
        channels: new Set(),
        largeReplies: new Map(),
        signal: gone.signal,
        get unsentBytes() {
          return socket.bufferedAmount;
        },
      };
      const answer = answerFor(page);
      pages.add(page);
      send(page, { type: "hello", host, filesKey });

      socket.on("message", (data: Buffer, isBinary) => {
        try {
          receive(page, answer, fromFrame(isBinary ? data : String(data)) as PageMessage);
        } catch {
          // the reason would quote the message, which may hold a token
          console.warn("[bridge] a page sent something unreadable and is cut off");
          socket.close(1007);
        }
      });
      socket.on("error", (error) => console.warn(`[bridge] ${error.message}`));
      socket.on("close", () => {
        pages.delete(page);
        gone.abort(new Error("The page was closed."));
      });
    },

    /** Tells every page that listens, except the one that caused it. */
    emit(channel: EventChannel, payload?: unknown, cause?: Page) {
      const listening = [...pages].filter((page) => page !== cause && page.channels.has(channel));
      if (listening.length === 0) return;
      const frame = toFrame({ type: "event", channel, payload } satisfies HostMessage);
      for (const page of listening) page.socket.send(frame);
    },

    /** The pages that listen now, in the order in which they came. */
    listeningTo: (channel: EventChannel): Page[] => [...pages].filter((page) => page.channels.has(channel)),

    /** The bytes of a large reply, for the page that was told its key. */
    takeLargeReply(key: string): LargeReply | undefined {
      const page = [...pages].find(({ largeReplies }) => largeReplies.has(key));
      const reply = page?.largeReplies.get(key);
      page?.largeReplies.delete(key);
      return reply;
    },

    /** Tells one page, if it listens. Whoever has much to tell keeps an eye on its `unsentBytes`. */
    emitTo(page: Page, channel: EventChannel, payload?: unknown) {
      const connected = [...pages].find((candidate) => candidate === page);
      if (connected?.channels.has(channel)) send(connected, { type: "event", channel, payload });
    },
  };
}

export type ConnectedPages = ReturnType<typeof createConnectedPages>;

function receive(page: ConnectedPage, answer: Answer, message: PageMessage) {
  switch (message.type) {
    case "listen":
      page.channels.add(message.channel);
      return;
    case "unlisten":
      page.channels.delete(message.channel);
      return;
    case "send":
      answer(message.channel, message.args).catch((error) => {
        // a message is for whoever listens, and that may be nobody; a call wants an answer
        if (!(error instanceof NoHandlerError)) console.warn(`[bridge] ${message.channel}`, error);
      });
      return;
    case "call": {
      const { id } = message;
      answer(message.channel, message.args)
        .then((reply) => sendReply(page, id, reply))
        .catch((error) => send(page, { type: "reject", id, message: messageOf(error) }));
    }
  }
}

function sendReply(page: ConnectedPage, id: number, reply: unknown) {
  const parts = asLargeReply(reply);
  if (!parts) return send(page, { type: "reply", id, reply });
  const key = randomUUID();
  page.largeReplies.set(key, parts);
  send(page, { type: "large-reply", id, key });
}

function send({ socket }: ConnectedPage, message: HostMessage) {
  socket.send(toFrame(message));
}
