import { createHmac, randomBytes, timingSafeEqual } from "node:crypto";
import type { IncomingMessage } from "node:http";
import { HOST_PATHS, PAGE_KEY } from "#protocol/host/messages.ts";

/** Where the pages are served, and what opens them. */
export interface Doorway {
  /** The name that nobody can guess. */
  pagesHost: string;
  port: number;
  /** The secret of this start. */
  secret: string;
}

/** How long a launch code holds: long enough to copy an address into another browser. */
const LAUNCH_CODE_LIFE_MS = 10 * 60_000;

/**
 * Everything that listens on loopback can be reached by each program and each web page on the machine. Only who
 * holds this start's secret is answered, and only under our own name: a foreign page can neither send the
 * cookie nor, by pointing a name of its own at this machine, pass for one of ours.
 */
export function createGuard({ pagesHost, port, secret }: Doorway) {
  const host = `${pagesHost}:${port}`;
  const origin = `http://${host}`;
  const key = pageKey(secret);
  const spentCodes = new Set<string>();
  const startedAt = sinceBoot();

  return {
    origin,

    isAddressedToUs,

    /** Whether a request may be answered. */
    admits(request: IncomingMessage): boolean {
      return isAddressedToUs(request) && isSame(readCookie(request, cookieName(port)), secret);
    },

    /**
     * Like `admits`, for what only a page of ours may ask: browsers always name the origin of such requests. The cookie
     * alone isn't enough. A frame with foreign content can read our name, and whoever answers under it on another port,
     * such as a server that an agent has started, is handed the cookie.
     */
    admitsPage(request: IncomingMessage): boolean {
      return request.headers.origin === origin && this.admits(request) && isSame(readKey(request), key);
    },

    /** Whether another start asks to see this one; it knows nothing that opens the pages. */
    admitsShowing: ({ headers }: IncomingMessage) =>
      isSame(headers.authorization, `Bearer ${showKey(secret)}`),

    /** The cookie, and the way to the pages with their key, for a launch code that nobody has used before. */
    exchange(request: IncomingMessage, code: string): { cookie: string; location: string } | null {
      if (!isAddressedToUs(request) || spentCodes.has(code) || !isFresh(code)) return null;
      spentCodes.add(code);
      return {
        cookie: `${cookieName(port)}=${secret}; Path=/; HttpOnly; SameSite=Strict`,
        location: `/${keyInAddress(secret)}`,
      };
    },
  };

  function isAddressedToUs({ headers }: IncomingMessage): boolean {
    return headers.host === host && (headers.origin === undefined || headers.origin === origin);
  }

  /** The host may have started anew since, and doesn't know then which codes were used before. */
  function isFresh(code: string): boolean {
    const [time = "", nonce = ""] = code.split(".");
    // the whole text: with something after it, a spent code would pass for another one
    if (!isSame(code, signCode(secret, time, nonce))) return false;
    return Number(time) >= startedAt && sinceBoot() - Number(time) < LAUNCH_CODE_LIFE_MS;
  }
}

export type Guard = ReturnType<typeof createGuard>;

/** Cookies ignore ports, so that two installations on one machine need two names. */
export const cookieName = (port: number) => `norvane-${port}`;

export const newSecret = () => randomBytes(32).toString("base64url");

/** What the data folder may hold: it brings the window to the front, and nothing else. */
export const showKey = (secret: string) => deriveKey(secret, "show");

/** The key for what pages keep for themselves, where no other port can read it. */
export const pageKey = (secret: string) => deriveKey(secret, "page");

/** Opens the files of the person's folders under the second address, which knows no cookie. */
export const filesKey = (secret: string) => deriveKey(secret, "files");

const deriveKey = (secret: string, purpose: string) =>
  createHmac("sha256", secret).update(purpose).digest("base64url");

/** The page's key in an address. Behind "#" it is sent to nobody: the page takes it out. */
export const keyInAddress = (secret: string) => `#${PAGE_KEY.IN_ADDRESS}${pageKey(secret)}`;

/**
 * A clock for launcher and host, in milliseconds, which nobody can set back: an address made then would open nothing.
 */
const sinceBoot = (): number => Number(process.hrtime.bigint() / 1_000_000n);

/** An address that opens the pages once and soon, in whichever browser asks first. */
export function launchAddress({ pagesHost, port, secret }: Doorway, now = sinceBoot()): string {
  const code = signCode(secret, String(now), randomBytes(16).toString("base64url"));
  return `http://${pagesHost}:${port}${HOST_PATHS.LAUNCH}?code=${code}`;
}

function signCode(secret: string, time: string, nonce: string): string {
  const signature = createHmac("sha256", secret).update(`launch ${time} ${nonce}`).digest("base64url");
  return `${time}.${nonce}.${signature}`;
}

function readCookie({ headers }: IncomingMessage, name: string): string | undefined {
  const pairs = headers.cookie?.split("; ") ?? [];
  return pairs.find((pair) => pair.startsWith(`${name}=`))?.slice(name.length + 1);
}

/** The key in a request: a websocket can't have headers of its own. */
const readKey = ({ headers, url }: IncomingMessage): string | undefined =>
  headers[PAGE_KEY.HEADER]?.toString() ??
  URL.parse(url ?? "", "http://host")?.searchParams.get(PAGE_KEY.PARAMETER) ??
  undefined;

/** Takes the same time wherever the texts differ. */
export function isSame(given: string | undefined, expected: string): boolean {
  const hash = (text: string) => createHmac("sha256", "compare").update(text).digest();
  return given !== undefined && timingSafeEqual(hash(given), hash(expected));
}
