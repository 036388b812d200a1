/*
 * Builds the set of values that pages get from the settings, package.json and git. The addresses
 * form a chain in which the web address comes from the API's and the socket address from the
 * web's, so setting the API address alone moves the others along. An unreadable package.json makes
 * the whole call throw, while a failing git only leaves the commit empty.
 */
import { execFileSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { PageEnvironment } from "#protocol/host/environment.ts";
import { IM_PATH } from "#protocol/im.ts";
import { type OptionalSettings, SETTINGS } from "#protocol/settings.ts";
import { readPlanService } from "./auth/planSignIn.ts";

type Settings = OptionalSettings & { NORVANE_BACKEND_PORT?: string };

/** The backend's addresses: each as set, else derived from the API's. */
export function readEnvironment(settings: Settings, root: string): PageEnvironment {
  const port = settings.NORVANE_BACKEND_PORT ?? SETTINGS.NORVANE_BACKEND_PORT;
  // Trailing slashes must go first, or the next line would not find "/api" at the end.
  const api = (settings.NORVANE_API_BASE_URL || `http://127.0.0.1:${port}/api`).replace(/\/+$/, "");
  const web = api.replace(/\/api$/, "");
  // Only the leading "http" is replaced, so "https" turns into "wss".
  const sockets = settings.NORVANE_WS_BASE_URL || web.replace(/^http/, "ws");
  return {
    BUILD_API_BASE_URL: api,
    BUILD_DAEMON_CONTROL_API_BASE_URL: settings.NORVANE_DAEMON_CONTROL_API_BASE_URL || api,
    BUILD_WS_BASE_URL: sockets,
    BUILD_COLLAB_WS_BASE: settings.NORVANE_COLLAB_WS_BASE || sockets,
    BUILD_CENTRIFUGO_WS_URL: settings.NORVANE_CENTRIFUGO_WS_URL || sockets + IM_PATH,
    BUILD_PUBLIC_WEB_BASE_URL: settings.NORVANE_PUBLIC_WEB_BASE_URL || web,
    BUILD_DEVELOPER: settings.NORVANE_DEVELOPER === "1" ? "true" : "",
    BUILD_ENABLE_OPENAI_CODEX_BYOK_UI: readPlanService(settings) ? "true" : "",
    BUILD_CHILD_LEARNING: settings.NORVANE_CHILD_LEARNING === "1" ? "true" : "",
    BUILD_FIRST_TASK: settings.NORVANE_FIRST_TASK ?? "",
    BUILD_FIRST_ORGANIZATION: settings.NORVANE_FIRST_ORGANIZATION ?? "",
    BUILD_APP_VERSION: JSON.parse(readFileSync(join(root, "package.json"), "utf8")).version,
    BUILD_GIT_COMMIT: readCommit(root),
  };
}

/** The commit of which this program was made. Empty outside a checkout and without git. */
function readCommit(root: string): string {
  // Without this check git would search the parent folders and could report the commit of another
  // repository around this one.
  if (!existsSync(join(root, ".git"))) return "";
  try {
    return execFileSync("git", ["rev-parse", "--short=12", "HEAD"], {
      cwd: root,
      encoding: "utf8",
      stdio: ["ignore", "pipe", "ignore"],
    }).trim();
  } catch {
    // A repository without a first commit ends here too, since HEAD then names nothing.
    return "";
  }
}
