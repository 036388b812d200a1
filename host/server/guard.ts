import { createHmac, randomBytes, timingSafeEqual } from "node:crypto";
import type { IncomingMessage } from "node:http";
import { HOST_PATHS } from "#protocol/host/messages.ts";
import { PAGES_HOST } from "#protocol/settings.ts";

/**
 * Everything that listens on loopback can be reached by each program and each web page on the machine. Only who
 * holds this start's secret is answered, and only under our own name: a foreign page can neither send the
 * cookie nor, by pointing a name of its own at this machine, pass for one of ours.
 */
export function createGuard(secret: string, port: number) {
  const host = `${PAGES_HOST}:${port}`;
  const origin = `http://${host}`;
  const spentCodes = new Set<string>();

  return {
    origin,

    /** Whether a request may be answered. */
    admits(request: IncomingMessage): boolean {
      return isAddressedToUs(request) && isSame(readCookie(request, cookieName(port)), secret);
    },

    /** As `admits`, for what only a page of ours may ask: browsers always name the origin of such requests. */
    admitsPage(request: IncomingMessage): boolean {
      return request.headers.origin === origin && this.admits(request);
    },

    /** The cookie for a launch code that nobody has used before. */
    exchange(request: IncomingMessage, code: string): string | null {
      if (!isAddressedToUs(request) || spentCodes.has(code) || !isLaunchCode(secret, code)) return null;
      spentCodes.add(code);
      return `${cookieName(port)}=${secret}; Path=/; HttpOnly; SameSite=Strict`;
    },
  };

  function isAddressedToUs({ headers }: IncomingMessage): boolean {
    return headers.host === host && (headers.origin === undefined || headers.origin === origin);
  }
}

export type Guard = ReturnType<typeof createGuard>;

/** Cookies ignore ports, so that two installations on one machine need two names. */
export const cookieName = (port: number) => `norvane-${port}`;

export const newSecret = () => randomBytes(32).toString("base64url");

/** An address that opens the pages once, in whichever browser asks first. */
export function launchAddress(secret: string, port: number): string {
  const nonce = randomBytes(16).toString("base64url");
  return `http://${PAGES_HOST}:${port}${HOST_PATHS.LAUNCH}?code=${nonce}.${sign(secret, nonce)}`;
}

function isLaunchCode(secret: string, code: string): boolean {
  const [nonce = ""] = code.split(".");
  // the whole text: with something after it, a spent code would pass for another one
  return isSame(code, `${nonce}.${sign(secret, nonce)}`);
}

function sign(secret: string, nonce: string): string {
  return createHmac("sha256", secret).update(`launch ${nonce}`).digest("base64url");
}

function readCookie({ headers }: IncomingMessage, name: string): string | undefined {
  const pairs = headers.cookie?.split("; ") ?? [];
  return pairs.find((pair) => pair.startsWith(`${name}=`))?.slice(name.length + 1);
}

/** Takes the same time wherever the texts differ. */
function isSame(given: string | undefined, expected: string): boolean {
  const hash = (text: string) => createHmac("sha256", "compare").update(text).digest();
  return given !== undefined && timingSafeEqual(hash(given), hash(expected));
}
