/*
 * Wraps the raw call to the host, so that callers get plain data or a `PlatformIpcError`. An
 * answer is tested in a fixed order: failure envelope, legacy channel, success envelope, and last
 * anything else, which is an error. Each of these ends passes through `note`, which writes to the
 * call log and, where there is one, to the inspector.
 */
import type { InspectedIpcCall } from "#protocol/host/bridge.ts";
import type { IpcEnvelope, IpcFailure } from "#protocol/host/envelope.ts";
import { type CallLog, summarize } from "./callLog.ts";
import { PlatformIpcError } from "./platformIpcError.ts";
import { redactUrlsForLog, summarizeReplaceInFiles } from "./redaction.ts";

export interface InvokeOptions {
  call: (channel: string, args: unknown[]) => Promise<unknown>;
  /** Operations that answer their bare result. */
  legacyHandlers: ReadonlySet<string>;
  /** Operations of which neither arguments nor results may be kept anywhere. */
  secretChannels: ReadonlySet<string>;
  callLog: CallLog;
  /** Looks at calls; missing where nobody may: an inspected call is copied whole. */
  inspect?: (call: InspectedIpcCall) => void;
  now?: () => number;
}

const REDACTED = "<redacted>";
const OPERATION_TABLE = "protocol/host/operations.ts";

/** The way of every enveloped call: unpacks the answer, raises failures, and notes what happened. */
export function createInvoke({
  call,
  legacyHandlers,
  secretChannels,
  callLog,
  inspect,
  now = Date.now,
}: InvokeOptions) {
  return async function invokeWithEnvelope(channel: string, ...args: unknown[]): Promise<unknown> {
    const startedAt = now();
    const isSecret = secretChannels.has(channel);
    // Only for the records: the host still gets the untouched `args`.
    const rawArgs = isSecret ? [REDACTED] : loggedArguments(channel, args);
    const forLog = (result: unknown) => (isSecret ? REDACTED : result);

    let reply: unknown;
    try {
      reply = await call(channel, args);
    } catch (error) {
      throw failure({ code: "IPC_REJECT", message: error instanceof Error ? error.message : String(error) });
    }

    const trace_id = traceIdOf(reply);
    // Comes before the legacy check, so a legacy channel that answers `ok: false` with an error
    // object raises as well instead of returning that object.
    if (isFailure(reply)) throw failure(readFailure(channel, reply.error), { trace_id });
    if (legacyHandlers.has(channel)) {
      note({ status: "legacy", trace_id, rawResult: forLog(reply) });
      return reply;
    }
    if (isSuccess(reply)) {
      note({ status: "ok", trace_id, rawResult: forLog(reply.data) });
      return reply.data;
    }

    const message = nonEnvelopeMessage(channel);
    console.warn(message);
    // Reached by a bare value such as 42, and also by `ok: false` without an error object, since
    // `isFailure` asks for both.
    throw failure({ code: "LEGACY_SHAPE", message }, { trace_id, rawResult: forLog(reply) });

    /** Every call leaves one record in the log and with the inspector. */
    function note(outcome: Outcome) {
      const { status, trace_id, rawError } = outcome;
      const duration_ms = now() - startedAt;
      // `"rawResult" in outcome` tells a result that is undefined from no result: `{ ok: true }`
      // gets a `result_summary`, a rejected call gets none.
      callLog.add({
        channel,
        status,
        duration_ms,
        timestamp: startedAt,
        args_summary: summarize(rawArgs),
        ...(trace_id === undefined ? {} : { trace_id }),
        ...(rawError ? { error_code: rawError.code, error_message: rawError.message } : {}),
        ...("rawResult" in outcome ? { result_summary: summarize(outcome.rawResult) } : {}),
      });
      // The redacted `rawResult` has to follow `...outcome`, or the unredacted one would overwrite
      // it.
      inspect?.({
        channel,
        ...outcome,
        rawArgs: redactUrlsForLog(rawArgs) as unknown[],
        ...("rawResult" in outcome && { rawResult: redactUrlsForLog(outcome.rawResult) }),
        duration_ms,
        startedAt,
      });
    }

    // Notes the error and returns it rather than throwing, so that `throw` stands at the call and
    // TypeScript sees that the path ends there. Calling it without `throw` would record a failure
    // and go on.
    function failure(rawError: IpcFailure, more: Omit<Outcome, "status"> = {}): PlatformIpcError {
      note({ status: "error", rawError, ...more });
      return new PlatformIpcError({ ...rawError, ipc_channel: channel, trace_id: more.trace_id });
    }
  };
}

export type InvokeWithEnvelope = ReturnType<typeof createInvoke>;

type Outcome = Pick<InspectedIpcCall, "status" | "trace_id" | "rawResult" | "rawError">;

/**
 * The arguments of a replacement hold file contents; the record gets the folder name, counts and
 * text length in their place.
 */
function loggedArguments(channel: string, args: unknown[]): unknown[] {
  return channel === "fileSystem:replaceInFiles" ? summarizeReplaceInFiles(args) : args;
}

const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null;

const isSuccess = (reply: unknown): reply is Extract<IpcEnvelope, { ok: true }> =>
  isObject(reply) && reply.ok === true;

const isFailure = (reply: unknown): reply is { ok: false; error: Record<string, unknown> } =>
  isObject(reply) && reply.ok === false && isObject(reply.error);

function traceIdOf(reply: unknown): string | undefined {
  return isObject(reply) && typeof reply.trace_id === "string" ? reply.trace_id : undefined;
}

/**
 * An empty code or message counts as missing and gets a substitute. `detail` is left out only when
 * undefined, so null or 0 is passed on.
 */
function readFailure(channel: string, { code, message, detail }: Record<string, unknown>): IpcFailure {
  return {
    code: typeof code === "string" && code ? code : "UNKNOWN_ERROR",
    message:
      typeof message === "string" && message ? message : `IPC ${channel} returned ok:false without a message`,
    ...(detail === undefined ? {} : { detail }),
  };
}

function nonEnvelopeMessage(channel: string): string {
  return (
    `[ipc-shim] Channel "${channel}" returned non-envelope shape and is not in LEGACY_HANDLERS. ` +
    `Either migrate the main-end handler to envelope (preferred) or add the channel to LEGACY_HANDLERS in ` +
    `${OPERATION_TABLE}.`
  );
}
