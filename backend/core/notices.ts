import type { Hono } from "hono";
import { HOST_HEADER, LOCAL_NOTICES, type LocalNotice } from "#protocol/api/notice.ts";
import { answerWithEvents } from "./eventStream.ts";
import { equalInConstantTime } from "./secrets.ts";
import { MINUTE } from "./time.ts";

/** How long a notice waits for its host, which may just be starting or reconnecting. */
const WAIT = MINUTE;
const MAX_WAITING = 50;

interface Subscriber {
  hostId: string;
  deliver: (notice: LocalNotice) => void;
}

/** Hands notices to the host that asked for them, see the protocol. */
export function createNotices(hostKey: string, now: () => number) {
  const subscribers = new Set<Subscriber>();
  let waiting: { hostId: string | undefined; notice: LocalNotice; until: number }[] = [];

  return {
    /**
     * Sends a notice to a host. Without a host id, for a request that names none, every host of this installation is
     * told.
     */
    send(hostId: string | undefined, notice: LocalNotice) {
      const listening = [...subscribers].filter((subscriber) => isFor(hostId, subscriber));
      for (const subscriber of listening) subscriber.deliver(notice);
      if (listening.length === 0)
        waiting = [...waiting, { hostId, notice, until: now() + WAIT }].slice(-MAX_WAITING);
    },

    serve(app: Hono) {
      app.get(LOCAL_NOTICES, (c) => {
        const hostId = c.req.header(HOST_HEADER);
        if (!equalInConstantTime(`Bearer ${hostKey}`, c.req.header("Authorization") ?? ""))
          return c.body(null, 401);
        if (!hostId) return c.body(null, 400);

        return answerWithEvents<LocalNotice>(c, ({ send: deliver }) => {
          const subscriber = { hostId, deliver };
          subscribers.add(subscriber);

          const due = waiting.filter((entry) => isFor(entry.hostId, subscriber));
          waiting = waiting.filter((entry) => !due.includes(entry));
          for (const entry of due) if (entry.until > now()) deliver(entry.notice);
          return () => void subscribers.delete(subscriber);
        });
      });
    },
  };
}

export type Notices = ReturnType<typeof createNotices>;

function isFor(hostId: string | undefined, subscriber: Subscriber): boolean {
  return hostId === undefined || hostId === subscriber.hostId;
}
