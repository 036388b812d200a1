import { createLogger } from "#src/services/log.ts";
import type { WebSocketLike } from "./types.ts";

const log = createLogger("WsGatewayClient");

const CONNECTING = 0;
const OPEN = 1;

export function isOpenSocket(socket: WebSocketLike | undefined): boolean {
  return socket?.readyState === OPEN;
}

/** Resolves true when the socket opens, false when it fails to or takes too long. */
export function waitForOpen(socket: WebSocketLike, timeoutMs: number): Promise<boolean> {
  if (isOpenSocket(socket)) return Promise.resolve(true);
  return new Promise((resolve) => {
    const settle = (failure?: string) => {
      clearTimeout(timer);
      for (const [type, watcher] of watchers) socket.removeEventListener(type, watcher);
      if (failure) log.warn("waitForOpen → %s (readyState=%s)", failure, socket.readyState);
      resolve(failure === undefined);
    };
    const timer = setTimeout(() => settle("timeout"), timeoutMs);
    const watchers: [string, (event: SocketEvent) => void][] = [
      ["open", () => settle()],
      ["error", ({ message, type }) => settle(`error: ${message || type || "unknown"}`)],
      ["close", ({ code, reason }) => settle(`closed(code=${code}, reason=${reason})`)],
    ];
    for (const [type, watcher] of watchers) socket.addEventListener(type, watcher);
  });
}

interface SocketEvent {
  type?: string;
  message?: string;
  code?: number;
  reason?: string;
}

/** The text of a frame, whether it came as text or as its bytes. */
export function readFrame(frame: unknown): string | undefined {
  if (typeof frame === "string") return frame;
  if (frame instanceof ArrayBuffer || ArrayBuffer.isView(frame)) return new TextDecoder().decode(frame);
  return undefined;
}

export function closeQuietly(socket: WebSocketLike, code?: number, reason?: string): void {
  if (socket.readyState !== CONNECTING && socket.readyState !== OPEN) return;
  try {
    socket.close(code, reason);
  } catch {
    // a socket that can't even close is no use to anybody: forgetting it is all that is left
  }
}
