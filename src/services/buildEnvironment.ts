import { SETTINGS } from "#protocol/settings.ts";

const local = `127.0.0.1:${SETTINGS.NORVANE_BACKEND_PORT}`;

/**
 * What was fixed when these pages were built, under the names of the build's variables. The host lays its own
 * values over it before anything runs: it knows the version it serves and which backend it was started for.
 */
const DEFAULTS = {
  BUILD_APP_VERSION: "0.0.0",
  BUILD_GIT_COMMIT: "",

  BUILD_API_BASE_URL: `http://${local}/api`,
  BUILD_DAEMON_CONTROL_API_BASE_URL: `http://${local}/api`,
  BUILD_PUBLIC_WEB_BASE_URL: `http://${local}`,
  BUILD_WS_BASE_URL: `ws://${local}`,
  BUILD_COLLAB_WS_BASE: `ws://${local}`,
  BUILD_CENTRIFUGO_WS_URL: `ws://${local}/connection/websocket`,

  /** Key of the text with which a new task begins, in a demonstration. */
  BUILD_FIRST_TASK: "",
  /** Id of the organization in which a demonstration begins. */
  BUILD_FIRST_ORGANIZATION: "",
  /** Set to "true" to show what models are sent. */
  BUILD_DEVELOPER: "",
  /** Set to "true" to show what teaches children how agents work. */
  BUILD_CHILD_LEARNING: "",
  /** "true" where people can sign in with their own ChatGPT plan. */
  BUILD_ENABLE_OPENAI_CODEX_BYOK_UI: "",
  /** A language that this build always starts in; empty: the user's own. */
  BUILD_UI_LANGUAGE: "",
  /** Connection key of an error-reporting service; empty: reports go to the backend only. */
  BUILD_ERROR_REPORTING_KEY: "",
} as const;

export type BuildEnvironment = Readonly<Record<keyof typeof DEFAULTS, string>>;

declare global {
  interface Window {
    __norvaneEnvironment?: Partial<BuildEnvironment>;
  }
}

export const buildEnvironment: BuildEnvironment = {
  ...DEFAULTS,
  ...globalThis.window?.__norvaneEnvironment,
};
