/** What the host answers to every operation, and the fields of the error that the page raises from it. */

export interface IpcFailure {
  code: string;
  message: string;
  detail?: unknown;
}

export type IpcEnvelope<Data = unknown> =
  | { ok: true; data: Data; trace_id?: string }
  | { ok: false; error: IpcFailure; trace_id?: string };

export interface PlatformIpcErrorFields {
  code: string;
  message: string;
  ipc_channel: string;
  trace_id?: string;
  detail?: unknown;
}

/** What operations answer that say themselves whether they succeeded. */
export type Outcome<Data extends object = object> = ({ success: true } & Data) | FailedOutcome;

export interface FailedOutcome {
  success: false;
  /** What went wrong, in the words of the system, or of git. */
  error: string;
  /** What a program may act on, such as "ENOENT". */
  code?: string;
}

/** Ends a subscription. Calling it twice does nothing more. */
export type Unsubscribe = () => void;
