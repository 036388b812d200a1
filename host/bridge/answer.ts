/*
 * Turns a channel such as "appCenter:install" into a call of the operation at those two names and
 * shapes the outcome by the operation's class. Class and function are looked up separately, and
 * both must be there, or the call ends in a NoHandlerError. Results and errors of a raw operation
 * pass through untouched; errors of the other classes are logged and returned as a failed
 * envelope, so the caller's promise still resolves.
 */
import { randomBytes } from "node:crypto";
import type { IpcEnvelope } from "#protocol/host/envelope.ts";
import {
  type HostOperations,
  OPERATIONS,
  type OperationClass,
  SCRIPT_OPERATIONS,
} from "#protocol/host/operations.ts";
import { errorCode, HostFailure, messageOf } from "../core/failure.ts";
import type { Log } from "../core/log.ts";
import { type Answer, NoHandlerError } from "./connectedPages.ts";

const CLASSES = { ...OPERATIONS, ...SCRIPT_OPERATIONS };

type Operation = (...args: unknown[]) => unknown;

/** Finds the operation of a channel, runs it and packs its result the way the operation's class wants. */
export function createAnswer(operations: HostOperations, log: Log): Answer {
  return async (channel, args) => {
    const found = findOperation(operations, channel);
    if (!found) throw new NoHandlerError(channel);
    if (found.kind === "raw") return found.run(...args);

    const trace_id = randomBytes(6).toString("hex");
    const startedAt = performance.now();
    try {
      const data = await found.run(...args);
      // A legacy operation hands back its bare result, yet its failure comes as an envelope like
      // the others'.
      return found.kind === "legacy" ? data : ({ ok: true, data, trace_id } satisfies IpcEnvelope);
    } catch (error) {
      const failure = describe(error);
      const took_ms = Math.round(performance.now() - startedAt);
      // The message of a secret operation stays out of the log, which gets the code alone; the
      // caller still receives the message in the envelope.
      const reason = found.kind === "secret" ? failure.code : failure.message;
      log.write("warn", "bridge", `${channel} failed: ${reason}`, { trace_id, took_ms });
      return { ok: false, error: failure, trace_id } satisfies IpcEnvelope;
    }
  };
}

function findOperation(operations: HostOperations, channel: string) {
  const [owner = "", name] = channel.split(":");
  const kind = pick(CLASSES, owner, name) as OperationClass | undefined;
  const run = pick(operations, owner, name);
  return typeof run === "function" && kind ? { kind, run: run as Operation } : null;
}

/** Own members only: a channel must not reach what every object inherits. */
function pick(from: unknown, ...path: (string | undefined)[]): unknown {
  return path.reduce<unknown>((value, name) => {
    // A channel without a colon leaves `name` undefined, and the walk then stays at the owner:
    // "ping" finds `operations.ping` itself.
    if (name === undefined) return value;
    return value instanceof Object && Object.hasOwn(value, name) ? Reflect.get(value, name) : undefined;
  }, from);
}

function describe(error: unknown) {
  // a full disk is no fault of Norvane's
  if (!(error instanceof HostFailure))
    return { code: errorCode(error) ?? "INTERNAL_ERROR", message: messageOf(error) };
  const { code, message, detail } = error;
  return detail === undefined ? { code, message } : { code, message, detail };
}
