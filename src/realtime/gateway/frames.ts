import { sha256 } from "@noble/hashes/sha2.js";
import { bytesToHex } from "@noble/hashes/utils.js";
import {
  FRAGMENT_ENCODING,
  GATEWAY_CAPABILITY,
  GATEWAY_LIMIT,
  GATEWAY_MESSAGE,
  type FragmentPayload,
  type GatewayEnvelope,
} from "#protocol/gateway.ts";
import { toBase64 } from "#src/services/base64.ts";
import { createId } from "./ids.ts";

export interface OutboundFrames {
  texts: string[];
  /** The ids of the fragments; none when the message goes whole. */
  requestIds: string[];
}

export class GatewayFrameError extends Error {
  readonly code: "WS_MESSAGE_TOO_LARGE" | "WS_FRAME_FRAGMENT_FAILED";

  constructor(code: GatewayFrameError["code"], message: string) {
    super(message);
    this.code = code;
  }
}

/**
 * The texts to send for one message: itself, or fragments that each stay below the limit. All of it happens at
 * once, the digest too: a message sent right after must not overtake this one.
 */
export function encodeOutboundFrames(
  envelope: GatewayEnvelope,
  text: string,
  limit: number,
  capabilities: ReadonlySet<string>,
): OutboundFrames {
  const whole = { texts: [text], requestIds: [] };
  // no character takes more than three bytes, so most messages need no encoding to be measured
  if (limit <= 0 || text.length * 3 <= limit) return whole;
  const bytes = new TextEncoder().encode(text);
  if (bytes.length <= limit) return whole;

  checkFragmentable(envelope, bytes, limit, capabilities);
  const frame = {
    frame_id: createId("frame"),
    original_request_id: envelope.request_id,
    original_type: envelope.type,
    total_bytes: bytes.length,
    encoding: FRAGMENT_ENCODING,
  } as const;
  const sliceBytes = roomForData(envelope, frame, limit);
  const count = Math.ceil(bytes.length / sliceBytes);
  if (count > GATEWAY_LIMIT.FRAME_FRAGMENTS)
    throw new GatewayFrameError(
      "WS_MESSAGE_TOO_LARGE",
      `outbound logical frame requires ${count} fragments; limit is ${GATEWAY_LIMIT.FRAME_FRAGMENTS}`,
    );

  const digest = bytesToHex(sha256(bytes));
  const fragments = Array.from({ length: count }, (_, index) =>
    toFragment(envelope, {
      ...frame,
      index,
      count,
      sha256: digest,
      data: toBase64(bytes.subarray(index * sliceBytes, (index + 1) * sliceBytes)),
    }),
  );
  const texts = fragments.map((fragment) => JSON.stringify(fragment));
  if (texts.some((fragment) => byteLength(fragment) >= limit))
    throw new GatewayFrameError("WS_FRAME_FRAGMENT_FAILED", "fragment wire size calculation mismatch");
  return { texts, requestIds: fragments.map((fragment) => fragment.request_id) };
}

function checkFragmentable(
  envelope: GatewayEnvelope,
  bytes: Uint8Array,
  limit: number,
  capabilities: ReadonlySet<string>,
): void {
  if (!capabilities.has(GATEWAY_CAPABILITY.FRAGMENTS))
    throw new GatewayFrameError(
      "WS_MESSAGE_TOO_LARGE",
      `outbound message exceeds limit ${limit}; server does not support ${GATEWAY_CAPABILITY.FRAGMENTS}`,
    );
  if (envelope.type === GATEWAY_MESSAGE.FRAGMENT)
    throw new GatewayFrameError("WS_FRAME_FRAGMENT_FAILED", "nested frame_fragment is not supported");
  if (bytes.length > GATEWAY_LIMIT.LOGICAL_FRAME_BYTES)
    throw new GatewayFrameError(
      "WS_MESSAGE_TOO_LARGE",
      `outbound logical frame exceeds ${GATEWAY_LIMIT.LOGICAL_FRAME_BYTES} bytes`,
    );
}

/** Bytes of the message that fit into one fragment, judged by the longest numbers that any fragment can carry. */
function roomForData(
  envelope: GatewayEnvelope,
  frame: Omit<FragmentPayload, "index" | "count" | "sha256" | "data">,
  limit: number,
): number {
  const count = GATEWAY_LIMIT.FRAME_FRAGMENTS;
  const largest = toFragment(envelope, {
    ...frame,
    index: count - 1,
    count,
    sha256: "0".repeat(64),
    data: "",
  });
  const room = limit - byteLength(JSON.stringify(largest)) - 1;
  // base64 turns three bytes into four characters
  const sliceBytes = Math.floor(room / 4) * 3;
  if (sliceBytes <= 0)
    throw new GatewayFrameError(
      "WS_FRAME_FRAGMENT_FAILED",
      `maxOutboundMessageBytes=${limit} cannot fit frame_fragment metadata`,
    );
  return sliceBytes;
}

function toFragment(envelope: GatewayEnvelope, payload: FragmentPayload): GatewayEnvelope {
  return {
    ...envelope,
    type: GATEWAY_MESSAGE.FRAGMENT,
    request_id: `${payload.frame_id}_${payload.index}`,
    payload: { ...payload },
  };
}

function byteLength(text: string): number {
  return new TextEncoder().encode(text).length;
}
