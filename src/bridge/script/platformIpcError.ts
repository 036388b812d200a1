/*
 * Turns the error fields of a failed host operation into an Error whose fields are fixed at
 * construction. The constructor defines them one by one as own properties, and toJSON later picks
 * those that exist, in a set order.
 */
import type { PlatformIpcErrorFields } from "#protocol/host/envelope.ts";

type Field = keyof PlatformIpcErrorFields;

/** A failed host operation. Its fields are own and enumerable, so that they survive logging and cloning. */
export class PlatformIpcError extends Error {
  /**
   * These are only declared, so no field initialiser creates them: an absent trace_id or detail is
   * no own property, and toJSON leaves it out.
   */
  declare readonly code: string;
  declare readonly ipc_channel: string;
  declare readonly trace_id?: string;
  declare readonly detail?: unknown;

  constructor(fields: PlatformIpcErrorFields) {
    super(fields.message);
    fix(this, "name", "PlatformIpcError");
    // The message that super sets is not enumerable, so it is defined again.
    fix(this, "message", fields.message);
    fix(this, "code", fields.code);
    fix(this, "ipc_channel", fields.ipc_channel);
    if (fields.trace_id !== undefined) fix(this, "trace_id", fields.trace_id);
    if (fields.detail !== undefined) fix(this, "detail", fields.detail);
  }

  toJSON() {
    const order: (Field | "name")[] = ["name", "code", "message", "ipc_channel", "trace_id", "detail"];
    return Object.fromEntries(
      order.filter((name) => Object.hasOwn(this, name)).map((name) => [name, this[name]]),
    );
  }
}

function fix(error: PlatformIpcError, name: Field | "name", value: unknown) {
  Object.defineProperty(error, name, { value, enumerable: true, writable: false, configurable: true });
}
