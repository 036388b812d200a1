import type { WebSocket } from "ws";
import type { BridgeEvents, HostMessage, PageMessage } from "#protocol/host/messages.ts";
import type { Channel } from "#protocol/host/operations.ts";
import { messageOf } from "../core/failure.ts";

type EventChannel = Extract<Channel, `${string}:on${string}`> | keyof BridgeEvents;

/** One page that is connected to the host. */
export interface Page {
  /** Aborts when the page is gone, so that nobody works on for it. */
  readonly signal: AbortSignal;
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
}

/** The pages that are connected, and the events they listen to. */
export function createConnectedPages() {
  const pages = new Set<ConnectedPage>();

  return {
    /** Serves a page until its socket closes. */
    connect(socket: WebSocket, answerFor: (page: Page) => Answer) {
      const gone = new AbortController();
      const page: ConnectedPage = { socket, channels: new Set(), signal: gone.signal };
      const answer = answerFor(page);
      pages.add(page);

      socket.on("message", (data) => {
        try {
          receive(page, answer, JSON.parse(String(data)) as PageMessage);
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
      const message = JSON.stringify({ type: "event", channel, payload } satisfies HostMessage);
      for (const page of pages) if (page !== cause && page.channels.has(channel)) page.socket.send(message);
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
      const send = (reply: HostMessage) => page.socket.send(JSON.stringify(reply));
      answer(message.channel, message.args)
        .then((reply) => send({ type: "reply", id, reply }))
        .catch((error) => send({ type: "reject", id, message: messageOf(error) }));
    }
  }
}
