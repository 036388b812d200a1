import type { Context } from "hono";
import { bodyLimit } from "hono/body-limit";
import { routePath } from "hono/route";
import type { ContentfulStatusCode } from "hono/utils/http-status";
import type { z } from "zod";
import { isDiskFull } from "#machine/fullDisk.ts";
import type { ApiEnvelope } from "#protocol/api/envelope.ts";
import type { Endpoint } from "#protocol/api/path.ts";
import { type Language, languageFrom } from "#protocol/language.ts";
import { ApiFailure, failure } from "./failure.ts";

type Ids = string[];
/** What an endpoint answers, whether it has a path of its own or one built from ids. */
type AnswerOf<Target> =
  Target extends Endpoint<string, infer Answer, unknown>
    ? Answer
    : Target extends (...ids: Ids) => Endpoint<string, infer Answer, unknown>
      ? Answer
      : unknown;

/**
 * Answers with the envelope that every client unwraps: `answer<typeof NOTE.LIST>(c, { notes })` is held to what the
 * pages expect.
 */
export function answer<Target = unknown>(
  c: Context,
  ...[data = null as never, status = 200]: null extends AnswerOf<Target>
    ? [data?: AnswerOf<Target>, status?: ContentfulStatusCode]
    : [data: AnswerOf<Target>, status?: ContentfulStatusCode]
) {
  return c.json({ success: true, data } satisfies ApiEnvelope, status);
}

const MAX_JSON_BYTES = 2 * 1024 * 1024;

/** The JSON body, checked; an absent one reads as an empty object. A route that takes much says how much. */
export async function readBody<Schema extends z.ZodType>(
  c: Context,
  schema: Schema,
  maxBytes = MAX_JSON_BYTES,
): Promise<z.infer<Schema>> {
  await limitBody(c, maxBytes);
  const text = await c.req.text();
  let value: unknown = {};
  try {
    if (text) value = JSON.parse(text);
  } catch {
    throw failure("VALIDATION_ERROR", { data: { problem: "body is not JSON" } });
  }
  return check(schema, value);
}

/** Comes before a body is read in any other way, such as a form with files. */
export async function limitBody(c: Context, maxBytes: number): Promise<void> {
  const onError = () => Promise.reject(failure("PAYLOAD_TOO_LARGE"));
  await bodyLimit({ maxSize: maxBytes, onError })(c, async () => undefined);
}

export function readQuery<Schema extends z.ZodType>(c: Context, schema: Schema): z.infer<Schema> {
  return check(schema, c.req.query());
}

/**
 * The route pattern of an endpoint that is built from ids, which become its parameters:
 * `route(ORGANIZATION.LEAVE, "organizationId")` is "/organizations/:organizationId/leave".
 */
export function route<Names extends string[]>(build: (...ids: Names) => string, ...names: Names): string {
  return decodeURIComponent(build(...(names.map((name) => `:${name}`) as Names)));
}

/** A part of the path, as named in its `route`. */
export function pathId(c: Context, name: string): string {
  const value = c.req.param(name);
  if (!value) throw new Error(`The route has no parameter "${name}".`);
  return value;
}

export const languageOf = (c: Context) => c.req.header("Accept-Language") ?? "en-US";

/** The one of the texts that the sender reads. */
export const localized = <Text>(c: Context, texts: Record<Language, Text>): Text =>
  texts[languageFrom(c.req.header("Accept-Language"))];

/** Turns whatever a route threw into an answer. What was not meant for the sender stays in the log. */
export function answerFailure(error: unknown, c: Context) {
  const refusal =
    error instanceof ApiFailure ? error : failure(isDiskFull(error) ? "DISK_FULL" : "INTERNAL_ERROR");
  // a window that closes takes its last requests along
  const isBrokenOff = c.req.raw.signal.aborted && codeOf(error) === "ECONNRESET";
  if (refusal !== error && !isBrokenOff)
    console.error(`[backend] ${c.req.method} ${routePath(c, -1)}`, error);

  const { retryAfterSeconds, data, values } = refusal.details;
  if (retryAfterSeconds) c.header("Retry-After", String(retryAfterSeconds));
  const envelope: ApiEnvelope = {
    success: false,
    ...(data === undefined ? {} : { data }),
    message: refusal.messageIn(languageOf(c)),
    code: refusal.code,
    error_code: refusal.code,
    ...(values && { values }),
    ...(retryAfterSeconds ? { retry_after_seconds: retryAfterSeconds } : {}),
  };
  return c.json(envelope, refusal.text.status);
}

const codeOf = (error: unknown) => ((error ?? {}) as { code?: string }).code;

/** What came in some other way than as the body alone. */
export function check<Schema extends z.ZodType>(schema: Schema, value: unknown): z.infer<Schema> {
  const result = schema.safeParse(value);
  if (result.success) return result.data;
  const problems = result.error.issues.map(({ path, message }) => ({ field: path.join("."), message }));
  throw failure("VALIDATION_ERROR", { data: { problems } });
}
