/*
 * Wraps a type and payload in an envelope, writes it to whichever socket is current and returns a
 * promise for the answer. A request passes from `send` through `buildEnvelope` to `sendEnvelope`,
 * which checks the socket, encodes the envelope into frames and registers the request in `pending`
 * before it writes. Errors in serializing or splitting come back as failed results instead of
 * rejections. `capabilities` is shared state: its value at the moment of sending is handed to the
 * frame encoder.
 */
import { GATEWAY_VERSION, type GatewayEnvelope, type GatewayPayload } from "#protocol/gateway.ts";
import { messageOf } from "#src/bridge/values.ts";
import { encodeOutboundFrames, GatewayFrameError, type OutboundFrames } from "./frames.ts";
import { createId, WINDOW_ID } from "./ids.ts";
import { PendingRequests } from "./pendingRequests.ts";
import { failure } from "./results.ts";
import type { SignIn } from "./signIn.ts";
import { isOpenSocket } from "./socket.ts";
import type {
  GatewayClientOptions,
  GatewayError,
  GatewayRequestOptions,
  GatewayResult,
  WebSocketLike,
} from "./types.ts";

/**
 * `options` and `socket` are functions because they are asked anew at each use: a replaced socket
 * or changed option counts from the next message on.
 */
interface ChannelNeeds {
  options(): GatewayClientOptions;
  socket(): WebSocketLike | undefined;
  signIn: SignIn;
  onSent(): void;
}

/** Sends messages over the current socket and matches the answers. */
export class RequestChannel {
  readonly pending = new PendingRequests();
  /** What the server can do, as it said at the sign-in. */
  capabilities: ReadonlySet<string> = new Set();
  private readonly needs: ChannelNeeds;

  constructor(needs: ChannelNeeds) {
    this.needs = needs;
  }

  send(type: string, payload: GatewayPayload, options: GatewayRequestOptions = {}): Promise<GatewayResult> {
    return this.sendEnvelope(this.buildEnvelope(type, createId("req"), payload, options), options.timeoutMs);
  }

  /** A ping is no request: the health monitor waits for its answer. */
  sendPing(requestId: string): void {
    // The ping goes out as one text without an organisation, and `pending` never hears of it.
    const { organization_id: _, ...envelope } = this.buildEnvelope("ping", requestId, {});
    this.needs.socket()?.send(JSON.stringify(envelope));
  }

  buildEnvelope(
    type: string,
    requestId: string,
    payload: GatewayPayload,
    options: GatewayRequestOptions = {},
  ): GatewayEnvelope {
    const { deviceId, role } = this.needs.options();
    // An organisation given with the request wins over the signed-in one; `||` lets an empty one
    // fall back too.
    const organizationId = options.organizationId || this.needs.signIn.context?.organizationId;
    // Optional fields without a value are left out of the object altogether. `ts` is in whole
    // seconds, so 5,900 ms becomes 5.
    return {
      v: GATEWAY_VERSION,
      type,
      request_id: requestId,
      ts: Math.floor(Date.now() / 1_000),
      device_id: (typeof deviceId === "function" ? deviceId() : deviceId) ?? `${role}-${WINDOW_ID}`,
      role,
      payload,
      ...(options.threadId && { thread_id: options.threadId }),
      ...(options.traceId && { trace_id: options.traceId }),
      ...(organizationId && { organization_id: organizationId }),
      ...(options.sessionId && { session_id: options.sessionId }),
      ...(options.tableId && { table_id: options.tableId }),
      ...(options.instanceId && { instance_id: options.instanceId }),
    };
  }

  async sendEnvelope(envelope: GatewayEnvelope, timeoutMs?: number): Promise<GatewayResult> {
    const requestId = envelope.request_id;
    const socket = this.needs.socket();
    if (!socket || !isOpenSocket(socket))
      return failure(requestId, { code: "WS_NOT_CONNECTED", message: "socket is not open" });
    const frames = this.encode(envelope);
    if ("code" in frames) return failure(requestId, frames);

    const limit = timeoutMs ?? this.needs.options().requestTimeoutMs;
    // Registered before the first write, so that even an answer arriving during the write finds
    // its entry.
    const answer = this.pending.add(requestId, frames.requestIds, limit);
    try {
      for (const text of frames.texts) socket.send(text);
      this.needs.onSent();
    } catch (error) {
      // A throw can come after some frames have gone out; the whole request fails then.
      this.pending.fail(requestId, "WS_SEND_FAILED", messageOf(error));
    }
    return answer;
  }

  /**
   * `code` is what tells a failure from frames, so every error returned here must carry one.
   */
  private encode(envelope: GatewayEnvelope): OutboundFrames | (GatewayError & { code: string }) {
    let text: string;
    try {
      text = JSON.stringify(envelope);
    } catch (error) {
      return { code: "WS_SERIALIZE_FAILED", message: messageOf(error) };
    }
    try {
      const limit = this.needs.options().maxOutboundMessageBytes;
      return encodeOutboundFrames(envelope, text, limit, this.capabilities);
    } catch (error) {
      const code = error instanceof GatewayFrameError ? error.code : "WS_FRAME_FRAGMENT_FAILED";
      return { code, message: messageOf(error) || "outbound frame fragmentation failed" };
    }
  }
}
