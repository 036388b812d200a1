import type { Outcome, Unsubscribe } from "./envelope.ts";

/**
 * Web pages of the person, which a browser without a window of its own draws for the tabs of ours. The host owns a page:
 * whoever shows it gets its pictures, and sends it what the person types and presses.
 */
export interface BrowserViewOperations {
  /** The page that has this id, wherever it stands by now; a new one where there is none. */
  open(request: WebPageRequest): Promise<Outcome<{ state: WebPageState }>>;
  /** Notes that nobody looks at a page any more. After a while it is let go, and opens anew at its address. */
  leave(viewId: string): Promise<void>;
  act(viewId: string, action: WebPageAction): Promise<Outcome<WebPageAnswer>>;
  input(viewId: string, input: WebPageInput): Promise<void>;
  close(viewId: string): Promise<void>;
  onFrame(listener: (frame: WebPageFrame) => void): Unsubscribe;
  onState(listener: (change: { viewId: string; state: WebPageState }) => void): Unsubscribe;
  /** Nobody has looked at it for long: its page has ended, and loads anew when somebody does. */
  onAsleep(listener: (page: { viewId: string }) => void): Unsubscribe;
  onNotice(listener: (notice: WebPageNotice) => void): Unsubscribe;
}

export interface WebPageRequest extends WebPageSize {
  viewId: string;
  /** Where a new page begins. */
  url: string;
  /** The workspace whose sign-ins the page has; nothing for those that all workspaces share. */
  spaceId?: string;
  /** A browser session that an agent has begun, by its name. */
  session?: string;
  isDark?: boolean;
}

export interface WebPageSize {
  width: number;
  height: number;
  /** How many pixels the screen has for each point. */
  scale: number;
}

export interface WebPageState {
  url: string;
  title: string;
  /** The page's icon as a data address. */
  icon?: string;
  isLoading: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
  zoom: number;
  /** The shape of the mouse, as CSS names it. */
  cursor: string;
  error?: WebPageError;
  /** The page waits for an answer, and does nothing else. */
  question?: WebPageQuestion;
}

export interface WebPageError {
  /**
   * "ended": the browser that drew it, or its part for this page. "moved": its workspace has other sign-ins now, with
   * which the page opens anew.
   */
  kind: "unreachable" | "certificate" | "ended" | "moved";
  /** The browser's name for it, such as "ERR_CONNECTION_REFUSED" or "HTTP ERROR 404". */
  detail?: string;
}

export type WebPageQuestion =
  /** `url` is of the page that asks: by now, the address may be that of the next one. */
  | { kind: "alert" | "confirm" | "leave"; text: string; url: string }
  | { kind: "prompt"; text: string; url: string; value: string }
  /** The page shows the list of a select field, which would open outside the picture. */
  | { kind: "choice"; options: WebPageOption[] }
  | { kind: "files"; isMultiple: boolean };

interface WebPageOption {
  label: string;
  isChosen: boolean;
  isDisabled: boolean;
  /** The heading of a group of options; it stands above the first of them. */
  group?: string;
}

export type WebPageAction =
  | { kind: "navigate"; url: string }
  | { kind: "back" | "forward" | "reload" | "stop" }
  /** Goes on to the next place in the page where the words stand. */
  | { kind: "find"; text: string; isBackwards?: boolean }
  | { kind: "zoom"; factor: number }
  | ({ kind: "resize" } & WebPageSize)
  /** The text that is marked in the page. */
  | { kind: "copy" }
  /** Answers the question in the state. */
  | { kind: "answer"; accept: boolean; text?: string; choice?: number; files?: readonly string[] };

export interface WebPageAnswer {
  isFound?: boolean;
  text?: string;
}

/**
 * What the person does with keys and mouse, with the modifiers as the browser counts them: Alt 1, Ctrl 2, Meta 4, Shift
 * 8.
 */
export type WebPageInput =
  | {
      kind: "mouse";
      type: "move" | "down" | "up";
      x: number;
      y: number;
      button: "none" | "left" | "middle" | "right" | "back" | "forward";
      buttons: number;
      clicks: number;
      modifiers: number;
    }
  | { kind: "wheel"; x: number; y: number; deltaX: number; deltaY: number; modifiers: number }
  | {
      kind: "key";
      type: "down" | "up";
      key: string;
      code: string;
      keyCode: number;
      location: number;
      isRepeat: boolean;
      modifiers: number;
    }
  | { kind: "text"; text: string }
  /** What an input method has so far. */
  | { kind: "composition"; text: string };

export interface WebPageFrame {
  viewId: string;
  image: Uint8Array;
  /** Whether the picture was taken in the screen's own pixels, once nothing moved. */
  isSharp: boolean;
}

export type WebPageNotice =
  /** The page wanted to give the person a file. */
  | { viewId: string; kind: "download"; url: string }
  /** The page has opened another one, which is there by this id. */
  | { viewId: string; kind: "opened"; newViewId: string; url: string }
  /** Somebody has pressed with the right button, and the page has no menu of its own. */
  | { viewId: string; kind: "menu"; link?: string; hasText: boolean }
  /** The page has closed itself. */
  | { viewId: string; kind: "closed" };

/** Where sign-ins live: a folder of cookies and stored data. All workspaces share one, unless one gets its own. */
export interface BrowserEnvironmentOperations {
  list(): Promise<BrowserEnvironment[]>;
  /**
   * Gives a workspace an environment. With a `name` in place of an id, a new one. Pages of the workspace begin anew in
   * it.
   */
  bindSpace(request: {
    spaceId: string;
    environmentId?: string;
    name?: string;
  }): Promise<Outcome<{ environment: BrowserEnvironment }>>;
  /**
   * Signs out everywhere in it. Workspaces that used it go back to the shared one, which itself begins anew. With
   * `spaceId`, that workspace has gone: its environment goes along unless another one uses it.
   */
  delete(request: { id: string } | { spaceId: string }): Promise<Outcome<{ rebound_bindings: number }>>;
}

export interface BrowserEnvironment {
  id: string;
  /** The environment's name; empty for the shared one. */
  name: string;
  /** Whether an agent made the environment, for its own work. */
  isOfAgents: boolean;
  /** How many workspaces have chosen the environment. */
  using_space_count: number;
  space_ids: string[];
}

export const SHARED_ENVIRONMENT = "shared";
