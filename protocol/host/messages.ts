import type { Place } from "./frames.ts";
import type { HttpCallNotice } from "./http.ts";

/** What page and host send each other over the bridge's websocket, in the frames of `frames.ts`. */
export type PageMessage =
  | { type: "call"; id: number; channel: string; args: unknown[] }
  /** A message to which nothing comes back. */
  | { type: "send"; channel: string; args: unknown[] }
  | { type: "listen"; channel: string }
  | { type: "unlisten"; channel: string };

export type HostMessage =
  /** The first message. Each start of the host has another name. The key opens local files at the second address. */
  | { type: "hello"; host: string; filesKey: string }
  | { type: "reply"; id: number; reply: unknown }
  /** The reply is large and waits under this key at `HOST_PATHS.REPLY`, so that it holds up nobody here. */
  | { type: "large-reply"; id: number; key: string }
  /** The call failed before a handler could answer. */
  | { type: "reject"; id: number; message: string }
  | { type: "event"; channel: string; payload: unknown };

/**
 * A large reply is a row of binary frames, each after its length in four bytes, which a page reads one by one and
 * misses no frame of its own. What makes the reply large comes ahead in slices; `slicedAt` names their places, as
 * `of` counts them.
 */
export type LargeReplyPart =
  | { of: number; slice: Slice; /** The length of the whole. */ length: number }
  | { reply: object; slicedAt: Place[] };

export type Slice = string | unknown[] | Uint8Array;

/** Events that only the bridge's own script listens to. */
export interface BridgeEvents {
  "oss:progress": { uploadId: string; loaded: number; total: number };
  "http:call": HttpCallNotice;
  /** The pages were built again. */
  "pages:changed": undefined;
}

/** Where pages have the key that they show with all that they ask the host for, beside the cookie. */
export const PAGE_KEY = {
  /** What stands in front of the key behind "#", in the address that opens a browser's first page. */
  IN_ADDRESS: "key=",
  /** The key's name in the pages' local storage, which each port has for itself; cookies go to all ports. */
  STORED: "norvane-page-key",
  HEADER: "x-norvane-key",
  /** The key's name in the bridge's address. */
  PARAMETER: "key",
} as const;

/** Paths that the host serves beside the pages. */
export const HOST_PATHS = {
  /** Opens the first page of a browser: `?code=` is exchanged for the cookie. */
  LAUNCH: "/launch",
  BRIDGE: "/bridge",
  BRIDGE_SCRIPT: "/bridge.js",
  /** POST: a large reply to a call. `X-Reply-Key` says which; each is handed out once. */
  REPLY: "/bridge/reply",
  /**
   * POST: bytes for object storage, which are too many for the websocket. `X-Upload-To` says to which presigned
   * address, `X-Upload-Id` under which name to cancel; both encoded as parts of a URL.
   */
  UPLOAD: "/bridge/upload",
  /** Tells a person why this browser can't open the pages, and what to do. */
  REFUSED: "/refused",
  /** Brings the window to the front, by POST. */
  SHOW_WINDOW: "/window/show",
} as const;
