import type { Place } from "./frames.ts";
import type { HttpCallNotice } from "./http.ts";

/** What page and host send each other over the bridge's websocket, in the frames of `frames.ts`. */
export type PageMessage =
  | { type: "call"; id: number; channel: string; args: unknown[] }
  /** One way: nothing comes back. */
  | { type: "send"; channel: string; args: unknown[] }
  | { type: "listen"; channel: string }
  | { type: "unlisten"; channel: string }
  /** A slice has been read; the next one may come. */
  | { type: "more"; id: number };

export type HostMessage =
  /** The first message. Each start of the host has another name. */
  | { type: "hello"; host: string }
  /** `slicedAt` names the places of the slices that came before it, as `of` counts them. */
  | { type: "reply"; id: number; reply: unknown; slicedAt?: Place[] }
  /** A part of a large reply. It comes when the page is ready for it, so that nothing else has to wait. */
  | { type: "slice"; id: number; of: number; slice: Slice }
  /** The call failed before a handler could answer. */
  | { type: "reject"; id: number; message: string }
  | { type: "event"; channel: string; payload: unknown };

export type Slice = string | unknown[] | Uint8Array;

/** Events that only the bridge's own script listens to. */
export interface BridgeEvents {
  "oss:progress": { uploadId: string; loaded: number; total: number };
  "http:call": HttpCallNotice;
  /** The pages were built again. */
  "pages:changed": undefined;
}

/** Paths that the host serves beside the pages. */
export const HOST_PATHS = {
  /** Opens the first page of a browser: `?code=` is exchanged for the cookie. */
  LAUNCH: "/launch",
  BRIDGE: "/bridge",
  BRIDGE_SCRIPT: "/bridge.js",
  /**
   * POST: bytes for object storage, which are too many for the websocket. `X-Upload-To` says to which presigned
   * address, `X-Upload-Id` under which name to cancel; both encoded as parts of a URL.
   */
  UPLOAD: "/bridge/upload",
  /** POST: brings the window to the front. */
  SHOW_WINDOW: "/window/show",
} as const;
