import type { MiddlewareHandler } from "hono";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { DEVICE } from "#protocol/api/device.ts";
import { FEISHU_RETURN_PATH } from "#protocol/api/feishu.ts";
import { HOST_KEY_FILE, HOST_KEY_HEADER, LOCAL_NOTICES } from "#protocol/api/notice.ts";
import { INVITATION_PAGE } from "#protocol/api/organization.ts";
import { PAYMENT } from "#protocol/api/payment.ts";
import { SITE_PAGES } from "#protocol/api/site.ts";
import { SYSTEM } from "#protocol/api/system.ts";
import { PAGES_HOST_FILE } from "#protocol/settings.ts";
import { equalInConstantTime, randomToken } from "./secrets.ts";

const LOOPBACK_HOST = /^(127\.0\.0\.1|localhost|\[::1\])(:\d+)?$/;

/** Ends at a part of a path. Here a request brings what it needs in its address or its body, or it needs nothing. */
const OPEN_TO_ALL = [
  `/api${SYSTEM.HEALTH}`,
  INVITATION_PAGE(""),
  "/files/",
  "/api/kivdata/forms/",
  "/api/kivslide/drawing/",
  "/shared/",
  FEISHU_RETURN_PATH,
  "/assets/",
  LOCAL_NOTICES,
  `/api${PAYMENT.NOTIFY}`,
  `/api${DEVICE.REGISTER}`,
  `/api${DEVICE.OFFLINE}`,
];

/** What a token's owner reads, who writes a program. */
const UNKNOWN_TOKEN =
  "Norvane doesn't know this token. It may have been deleted, or its secret renewed: look under API tokens in the settings.\n";

interface Sender {
  host?: string | undefined;
  origin?: string | undefined;
  /** The path of a request to a page. */
  path?: string;
}

/**
 * Who gets an answer. Every program and every web page on this machine can reach us, also those of other people,
 * who could lock accounts by guessing passwords and keep us busy.
 */
export function createAdmission(dataDir: string) {
  const hostKey = loadHostKey(join(dataDir, HOST_KEY_FILE));
  let pagesHost: string | undefined;

  /** The host makes the name, perhaps after our start. */
  const readPagesHost = () => {
    const file = join(dataDir, PAGES_HOST_FILE);
    if (!pagesHost && existsSync(file)) pagesHost = readFileSync(file, "utf8");
    return pagesHost;
  };

  const admission = {
    hostKey,

    /** Whether an `Origin` is the pages' or our own, as that of the page of an invitation. */
    isOwnOrigin(origin: string, host: string | undefined): boolean {
      const { protocol, hostname } = URL.parse(origin) ?? {};
      return protocol === "http:" && (origin === `http://${host}` || hostname === readPagesHost());
    },

    /**
     * Any web page can point a name of its own at this machine and then read the answers as its own origin's; the
     * `Host` header still tells.
     */
    isWelcome: ({ host, origin, path }: Sender) =>
      LOOPBACK_HOST.test(host ?? "") &&
      (!origin ||
        admission.isOwnOrigin(origin, host) ||
        // the pages of a published site have none, and ask for the files beside them
        (origin === "null" && path?.startsWith(SITE_PAGES) === true)),

    /** Lets pass who holds the host's key or a token of ours, which may have run out: its holder is told so. */
    needProof(isOurToken: (authorization: string) => boolean): MiddlewareHandler {
      return async (c, next) => {
        const isProven =
          equalInConstantTime(hostKey, c.req.header(HOST_KEY_HEADER) ?? "") ||
          isOurToken(c.req.header("Authorization") ?? "") ||
          OPEN_TO_ALL.some(
            (path) => c.req.path === path || (path.endsWith("/") && c.req.path.startsWith(path)),
          );
        if (isProven) return next();
        return c.req.header("Authorization") ? c.text(UNKNOWN_TOKEN, 403) : c.body(null, 403);
      };
    },
  };
  return admission;
}

export type Admission = ReturnType<typeof createAdmission>;

/** Loads the host's key, which is kept over restarts, so that the host needn't notice them. */
function loadHostKey(file: string): string {
  const stored = existsSync(file) ? readFileSync(file, "utf8") : "";
  if (stored.length === randomToken().length) return stored;
  const key = randomToken();
  writeFileSync(file, key, { mode: 0o600 });
  return key;
}
