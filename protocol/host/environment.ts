/**
 * What the host tells every page before its first script runs, under the names of the build's variables:
 * which backend the pages talk to and which version of them it serves.
 */
export interface PageEnvironment {
  BUILD_API_BASE_URL: string;
  BUILD_DAEMON_CONTROL_API_BASE_URL: string;
  BUILD_WS_BASE_URL: string;
  BUILD_COLLAB_WS_BASE: string;
  BUILD_CENTRIFUGO_WS_URL: string;
  BUILD_PUBLIC_WEB_BASE_URL: string;
  /** Key of the text with which a new task begins; mostly empty. */
  BUILD_FIRST_TASK: string;
  BUILD_FIRST_ORGANIZATION: string;
  /** "true" for whoever works on agents themselves. */
  BUILD_DEVELOPER: string;
  /** "true" where people can sign in with their own ChatGPT plan. */
  BUILD_ENABLE_OPENAI_CODEX_BYOK_UI: string;
  /** "true" shows what teaches children how agents work. */
  BUILD_CHILD_LEARNING: string;
  BUILD_APP_VERSION: string;
  /** The commit of which the page was built: twelve hexadecimal digits, or empty outside a checkout. */
  BUILD_GIT_COMMIT: string;
}

/** Everything that the bridge's script finds on the window, as `__norvaneStart`. */
export interface PageStart {
  environment: PageEnvironment;
  /** The host's second address (`content.ts`). */
  contentOrigin: string;
  /** The system as Node names it: "linux", "darwin", "win32"; "x64", "arm64". */
  platform: string;
  arch: string;
  /** Whether an office program can be asked for the pages of its files. */
  drawsOfficePages: boolean;
  /** Whether web pages show in tabs; else they open in the person's own browser. */
  showsWebPages: boolean;
}
