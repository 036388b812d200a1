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

/** Ends a subscription. Calling it twice does nothing more. */
export type Unsubscribe = () => void;
