import { setTimeout as sleep } from "node:timers/promises";
import { type StreamBatch, WATCH_LASTS_MS } from "#protocol/agent/elsewhere.ts";
import type { EngineStreamMessage } from "#protocol/agent/events.ts";
import type { ConnectedPages, Page } from "../bridge/connectedPages.ts";

/** A window on another of the person's devices, which hears a conversation by way of the backend. */
export interface FarWindow extends Page {
  tell(message: EngineStreamMessage): void;
  /** Notes that the window is still there. */
  renew(): void;
  close(): void;
}

/** A person sees no delay yet, and a busy answer makes ten requests a second. */
const TOGETHER_MS = 100;
const MAX_BATCH_BYTES = 256 * 1024;
const RETRY_MS = 1_000;

/** Tells windows what happens, wherever they are. */
export const tellingAll = (pages: Pick<ConnectedPages, "emitTo">): Pick<ConnectedPages, "emitTo"> => ({
  emitTo(page, channel, payload) {
    if ("tell" in page) (page as FarWindow).tell(payload as EngineStreamMessage);
    else pages.emitTo(page, channel, payload);
  },
});

/**
 * What can't be sent now waits, and counts as unread: a window that gets too far behind is told anew, as any other. One
 * that doesn't ask again in time is gone.
 */
export function openFarWindow(
  send: (batch: Omit<StreamBatch, "watcher">, signal: AbortSignal) => Promise<unknown>,
): FarWindow {
  const gone = new AbortController();
  const { signal } = gone;
  const close = () => gone.abort(new Error("The window was closed."));
  const lease = setTimeout(close, WATCH_LASTS_MS).unref();
  let waiting: { message: EngineStreamMessage; bytes: number }[] = [];
  let unsentBytes = 0;
  let number = 0;
  let isSending = false;

  return {
    signal,
    get unsentBytes() {
      return unsentBytes;
    },
    tell(message) {
      // only here can they be ended, and they outlast what is told there
      if ("event" in message && message.event.type === "agent.stream.background_commands") return;
      const bytes = Buffer.byteLength(JSON.stringify(message));
      // such a piece comes with its stored message
      if (signal.aborted || bytes > MAX_BATCH_BYTES) return;
      waiting.push({ message, bytes });
      unsentBytes += bytes;
      if (!isSending) void sendAll();
    },
    renew: () => void lease.refresh(),
    close() {
      clearTimeout(lease);
      close();
    },
  };

  async function sendAll() {
    isSending = true;
    while (waiting.length > 0 && !signal.aborted) {
      await sleep(TOGETHER_MS, undefined, { signal }).catch(() => undefined);
      const batch = takeBatch();
      const messages = batch.map(({ message }) => message);
      number++;
      while (!signal.aborted && !(await arrives({ number, messages })))
        await sleep(RETRY_MS, undefined, { signal }).catch(() => undefined);
      unsentBytes -= bytesOf(batch);
    }
    isSending = false;
  }

  function takeBatch() {
    let bytes = 0;
    const tooMuch = waiting.findIndex((one) => (bytes += one.bytes) > MAX_BATCH_BYTES);
    const batch = waiting.slice(0, tooMuch < 0 ? waiting.length : tooMuch);
    waiting = waiting.slice(batch.length);
    return batch;
  }

  function arrives(batch: Omit<StreamBatch, "watcher">): Promise<boolean> {
    return send(batch, signal).then(
      () => true,
      () => false,
    );
  }
}

const bytesOf = (batch: readonly { bytes: number }[]) => batch.reduce((sum, { bytes }) => sum + bytes, 0);
