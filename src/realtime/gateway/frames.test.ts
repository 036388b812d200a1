import { expect, it } from "vitest";
import {
  GATEWAY_CAPABILITY,
  GATEWAY_LIMIT,
  type FragmentPayload,
  type GatewayEnvelope,
} from "#protocol/gateway.ts";
import { encodeOutboundFrames } from "./frames.ts";

const FRAGMENTS = new Set<string>([GATEWAY_CAPABILITY.FRAGMENTS]);

function envelopeWith(text: string, type = "do"): GatewayEnvelope {
  const ids = { device_id: "d", role: "electron", thread_id: "thread" };
  return { v: 1, type, request_id: "req_1", ts: 1, ...ids, payload: { text } };
}

function encode(envelope: GatewayEnvelope, limit: number, capabilities = FRAGMENTS) {
  return encodeOutboundFrames(envelope, JSON.stringify(envelope), limit, capabilities);
}

const bytesOf = (text: string) => new TextEncoder().encode(text);
const fromBase64 = (data: string) => Array.from(atob(data), (character) => character.charCodeAt(0));

it("cuts only what is above the limit, in pieces below it that make the same message", async () => {
  const envelope = envelopeWith("长🙂".repeat(2_000));
  const text = JSON.stringify(envelope);
  const bytes = bytesOf(text);
  const digest = new Uint8Array(await crypto.subtle.digest("SHA-256", bytes));
  for (const limit of [0, bytes.length]) expect(encode(envelope, limit).texts).toEqual([text]);

  for (const limit of [600, 5_000, bytes.length - 1]) {
    const { texts, requestIds } = encode(envelope, limit);
    const pieces = texts.map((piece) => JSON.parse(piece) as GatewayEnvelope & { payload: FragmentPayload });
    expect(Math.max(...texts.map((piece) => bytesOf(piece).length))).toBeLessThan(limit);
    expect(pieces.map(({ request_id }) => request_id)).toEqual(requestIds);
    expect(pieces.map(({ payload }) => payload.index)).toEqual([...texts.keys()]);
    expect(pieces.flatMap(({ payload }) => fromBase64(payload.data))).toEqual([...bytes]);
    for (const { thread_id, payload } of pieces)
      expect({ thread_id, ...payload }).toMatchObject({
        thread_id: "thread",
        frame_id: pieces[0]!.payload.frame_id,
        original_request_id: "req_1",
        count: texts.length,
        total_bytes: bytes.length,
        sha256: Array.from(digest, (byte) => byte.toString(16).padStart(2, "0")).join(""),
      });
  }
});

it.each([
  ["a server that can't", envelopeWith("x".repeat(2_000)), 1_000, new Set<string>(), "WS_MESSAGE_TOO_LARGE"],
  [
    "a piece of another message",
    envelopeWith("x".repeat(2_000), "frame_fragment"),
    1_000,
    FRAGMENTS,
    "WS_FRAME_FRAGMENT_FAILED",
  ],
  [
    "no room beside the description",
    envelopeWith("x".repeat(2_000)),
    300,
    FRAGMENTS,
    "WS_FRAME_FRAGMENT_FAILED",
  ],
  ["too many pieces", envelopeWith("x".repeat(60_000)), 600, FRAGMENTS, "WS_MESSAGE_TOO_LARGE"],
  [
    "more than any message may hold",
    envelopeWith("x".repeat(GATEWAY_LIMIT.LOGICAL_FRAME_BYTES)),
    200_000,
    FRAGMENTS,
    "WS_MESSAGE_TOO_LARGE",
  ],
])("refuses %s", (_name, envelope, limit, capabilities, code) => {
  expect(() => encode(envelope, limit, capabilities)).toThrow(expect.objectContaining({ code }));
});
