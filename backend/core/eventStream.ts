import type { Context } from "hono";
import { streamSSE } from "hono/streaming";
import { SECOND } from "./time.ts";

/** Keeps readers from taking a quiet stream for a dead one. */
const PING_EVERY = 30 * SECOND;

interface EventStream<Event> {
  send: (event: Event) => void;
  end: () => void;
}

/** Answers with events as they come, until the reader goes or somebody ends it. `open` answers what to do then. */
export function answerWithEvents<Event>(c: Context, open: (stream: EventStream<Event>) => () => void) {
  return streamSSE(c, async (stream) => {
    const ended = Promise.withResolvers<void>();
    stream.onAbort(ended.resolve);
    const ping = () => void stream.write(": ping\n\n");
    const pings = setInterval(ping, PING_EVERY);
    // the reader knows by it that the stream stands
    ping();
    const close = open({
      send: (event) => void stream.writeSSE({ data: JSON.stringify(event) }),
      end: ended.resolve,
    });
    await ended.promise;
    clearInterval(pings);
    close();
  });
}
