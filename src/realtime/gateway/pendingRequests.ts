import { GATEWAY_MESSAGE, type GatewayMessage, type GatewayPayload } from "#protocol/gateway.ts";
import { isRecord, text } from "#src/bridge/values.ts";
import { failure } from "./results.ts";
import type { GatewayError, GatewayResult } from "./types.ts";

interface Pending {
  resolve(result: GatewayResult): void;
  timer: ReturnType<typeof setTimeout>;
  fragmentIds: string[];
}

/** Requests that wait for their answer. */
export class PendingRequests {
  private readonly waiting = new Map<string, Pending>();
  /** The request of which each fragment is a piece, by the fragment's request id. */
  private readonly fragments = new Map<string, string>();

  get size(): number {
    return this.waiting.size;
  }

  /** Adds a request. One timer covers all of it, however many fragments it has. */
  add(requestId: string, fragmentIds: string[], timeoutMs: number): Promise<GatewayResult> {
    return new Promise((resolve) => {
      const timer = setTimeout(
        () => this.fail(requestId, "WS_REQUEST_TIMEOUT", "request timeout"),
        timeoutMs,
      );
      this.waiting.set(requestId, { resolve, timer, fragmentIds });
      for (const id of fragmentIds) this.fragments.set(id, requestId);
    });
  }

  /** Ends a request; true when the message was the answer to one. */
  settle({ request_id: requestId, type, payload = {} }: GatewayMessage): boolean {
    if (requestId === undefined) return false;
    const split = this.fragments.get(requestId);
    if (split !== undefined && type === GATEWAY_MESSAGE.ERROR) {
      this.resolve(split, refusal(split, type, payload));
      return true;
    }
    if (!this.waiting.has(requestId)) return false;
    const refused = type === GATEWAY_MESSAGE.ERROR || type.endsWith(".nak");
    this.resolve(
      requestId,
      refused ? refusal(requestId, type, payload) : { ok: true, type, requestId, payload },
    );
    return true;
  }

  fail(requestId: string, code: string, message: string): void {
    this.resolve(requestId, failure(requestId, { code, message }));
  }

  failAll(code: string, message: string): void {
    for (const requestId of this.waiting.keys()) this.fail(requestId, code, message);
  }

  private resolve(requestId: string, result: GatewayResult): void {
    const pending = this.waiting.get(requestId);
    if (!pending) return;
    clearTimeout(pending.timer);
    this.waiting.delete(requestId);
    for (const id of pending.fragmentIds) this.fragments.delete(id);
    pending.resolve(result);
  }
}

function refusal(requestId: string, type: string, payload: GatewayPayload): GatewayResult {
  if (type === GATEWAY_MESSAGE.ERROR) return failure(requestId, readError(payload));
  const code = text(payload["error_code"]);
  const message = text(payload["error_message"]) ?? text(payload["message"]) ?? rejectionText(type, payload);
  return {
    ok: false,
    type,
    requestId,
    error: { code: code ?? "NAK", message, details: payload },
    payload,
  };
}

/** The error that an "error" message carries. */
export function readError(payload: unknown): GatewayError & { code: string } {
  const { code, message, details } = isRecord(payload) ? payload : {};
  return {
    code: text(code) ?? "WS_ERROR",
    message: text(message) ?? "WS error",
    ...(details !== undefined && { details }),
  };
}

function rejectionText(type: string, { error_code: code, retryable }: GatewayPayload): string {
  if (!text(code)) return `request rejected: ${type}`;
  const hint = retryable === undefined ? "" : `, retryable=${String(retryable)}`;
  return `request rejected: ${type} (error_code=${String(code)}${hint})`;
}
