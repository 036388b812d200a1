/**
 * Settings that the start script, the host and the backend read from the environment, with the values used
 * when they are not set. The pages' port is fixed because their local storage belongs to the origin. Both lie
 * below the ports that systems give to outgoing connections, which would now and then be in the way of a start.
 */
export const SETTINGS = {
  /** Where the host serves the pages. */
  NORVANE_PORT: "27800",
  /** Where the local backend listens. */
  NORVANE_BACKEND_PORT: "27801",
} as const;

/**
 * File in the data folder with the name under which browsers reach the pages. Such a name leads to this machine
 * without any setting. It can't be guessed and stays for good, as the pages' local storage does: browsers send a
 * cookie to every port of a host, so whoever knew the name could listen on another port and be handed the one that
 * opens the bridge.
 */
export const PAGES_HOST_FILE = "pages-host";

/** Further settings, empty unless the user sets them. */
export interface OptionalSettings {
  /** Folder of all data of this installation; by default in the user's own data folder. */
  NORVANE_DATA_DIR?: string;
  /** Where "Norvane" with the folders of agents is made; by default the user's documents, or their home. */
  NORVANE_DOCUMENTS_DIR?: string;
  /** Path of the browser that draws the windows; by default Chromium, Chrome or Edge on PATH. */
  NORVANE_BROWSER?: string;
  /**
   * The addresses from where HTML in documents may load scripts, styles and fonts, parted by spaces; by default the
   * usual public libraries.
   */
  NORVANE_FRAME_ORIGINS?: string;
  /** Folder of pages that are built already; without it `npm start` builds them when they changed. */
  NORVANE_PAGES_DIR?: string;
  /**
   * The data folder of another Norvane that runs on this machine. Its backend serves this installation, too, so that
   * their people can work together.
   */
  NORVANE_BACKEND_OF?: string;
  /** Key of a text that stands in the composer of a window's first new task: a demonstration says what to ask. */
  NORVANE_FIRST_TASK?: string;
  /** Id of the organization in which a window begins that knows of none, for a demonstration, too. */
  NORVANE_FIRST_ORGANIZATION?: string;
  /**
   * The id of an OAuth app at GitHub with the callback address "http://127.0.0.1/callback": people then connect GitHub
   * by signing in there, and else by a token that they make.
   */
  NORVANE_GITHUB_CLIENT_ID?: string;
  NORVANE_GITHUB_CLIENT_SECRET?: string;
  /** The file with plans, prices and models for others; by default "billing.json" in the data folder. */
  NORVANE_BILLING?: string;
  /**
   * Folders or https addresses with a "catalog.json", each on a line of its own: what people can install besides.
   */
  NORVANE_CATALOG?: string;
  /**
   * A picture with a code that people scan to reach whoever runs this backend for them. With it the window has a button
   * for support.
   */
  NORVANE_SUPPORT_PICTURE?: string;
  /** "1" keeps what models are sent, and shows it: for whoever works on agents themselves. */
  NORVANE_DEVELOPER?: string;
  /**
   * This and the next two let people use the models of their own ChatGPT plan on this computer. Who may offer that, the
   * service says: for software that people run themselves the id is "dynamic_agent_client".
   */
  NORVANE_CODEX_CLIENT_ID?: string;
  NORVANE_CODEX_ISSUER?: string;
  NORVANE_CODEX_API_URL?: string;
  /** "1" shows the agent lab and the forest rescue, by which children learn how agents work. */
  NORVANE_CHILD_LEARNING?: string;
  /** Another backend than the local one; the address ends in "/api". The ones below follow from it. */
  NORVANE_API_BASE_URL?: string;
  NORVANE_DAEMON_CONTROL_API_BASE_URL?: string;
  NORVANE_WS_BASE_URL?: string;
  NORVANE_COLLAB_WS_BASE?: string;
  NORVANE_CENTRIFUGO_WS_URL?: string;
  NORVANE_PUBLIC_WEB_BASE_URL?: string;
}

export const readCatalogs = (setting = ""): string[] =>
  setting.split("\n").flatMap((line) => line.trim() || []);
