import type { HttpCallNotice } from "./http.ts";

/** What page and host send each other over the bridge's websocket, as JSON. */
export type PageMessage =
  | { type: "call"; id: number; channel: string; args: unknown[] }
  /** One way: nothing comes back. */
  | { type: "send"; channel: string; args: unknown[] }
  | { type: "listen"; channel: string }
  | { type: "unlisten"; channel: string };

export type HostMessage =
  | { type: "reply"; id: number; reply: unknown }
  /** The call failed before a handler could answer. */
  | { type: "reject"; id: number; message: string }
  | { type: "event"; channel: string; payload: unknown };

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
