/*
 * Checks the form of what clients send and puts failures into words for them. A message is read in
 * two stages: readEnvelope checks the outer fields and leaves the payload open, then the schema
 * for its type checks the payload. Both stages throw, and describeFailure makes the answer from
 * what was thrown.
 */
import { GATEWAY_ERROR, GATEWAY_VERSION, type GatewayEnvelope } from "#protocol/gateway.ts";
import { z } from "zod";
import { ApiFailure } from "../core/failure.ts";
import { Refusal } from "./refusal.ts";

/** What clients send, as it must look before anything acts on it. */

const record = z.record(z.string(), z.unknown());
const topic = z.string().min(1).max(200);

/**
 * Unknown fields are let through and kept.
 */
const envelope = z.looseObject({
  v: z.literal(GATEWAY_VERSION),
  type: z.string().min(1).max(100),
  request_id: z.string().min(1).max(200),
  ts: z.number(),
  payload: record,
});

export const payloads = {
  auth: z.object({
    access_token: z.string(),
    organization_id: z.string().optional(),
    loading_ms: z.number().int().min(0).default(0),
  }),
  subscribe: z.object({ topics: z.array(topic).min(1), contexts: z.record(topic, record).optional() }),
  unsubscribe: z.object({ topics: z.array(topic) }),
  resume: z.union([z.object({ cursors: z.record(topic, z.string()) }), z.object({ cursor: z.string() })]),
};

/**
 * Throws a Refusal for text that is not JSON, and a ZodError for JSON of the wrong form.
 */
export function readEnvelope(text: string): GatewayEnvelope {
  let content: unknown;
  try {
    content = JSON.parse(text);
  } catch {
    throw new Refusal(GATEWAY_ERROR.SCHEMA_INVALID, "the message is not JSON");
  }
  return envelope.parse(content) as unknown as GatewayEnvelope;
}

/** Found without parsing the message, which may be too large or broken for that. */
export function findRequestId(data: Buffer): string | undefined {
  // Looks at the first 2,000 bytes only, and finds nothing if there is a space after the colon or
  // an escape in the id.
  return /"request_id":"([^"\\]{1,200})"/.exec(data.toString("utf8", 0, 2_000))?.[1];
}

/** The payload of the "error" that answers a message. */
export function describeFailure(error: unknown) {
  if (error instanceof Refusal) {
    const { code, message, details } = error;
    return { code, message, ...(details && { details }) };
  }
  if (error instanceof ApiFailure) return { code: error.code, message: error.messageIn("en") };
  if (error instanceof z.ZodError) {
    // A bad first topic gives "topics.0".
    const field = error.issues[0]?.path.join(".") ?? "";
    return { code: GATEWAY_ERROR.SCHEMA_INVALID, message: "the message is malformed", details: { field } };
  }
  // Unforeseen errors are logged here, while the client learns no details.
  console.error("[backend] gateway request failed:", error);
  return { code: GATEWAY_ERROR.INTERNAL, message: "something went wrong" };
}
