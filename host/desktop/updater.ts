import { join } from "node:path";
import type { UpdateEvent, UpdateInfo, UpdaterOperations } from "#protocol/host/desktop.ts";
import type { ConnectedPages } from "../bridge/connectedPages.ts";
import { readJson } from "../core/files.ts";
import { newestSource } from "../launcher/buildPages.ts";

const LOOK_EVERY_MS = 10 * 60_000;
/** How long files must be still before they count as up to date: whoever brings them isn't done earlier. */
const SETTLED_MS = 60_000;

interface UpdaterOptions {
  pages: Pick<ConnectedPages, "emit">;
  version: string;
  /** How Norvane is started anew; nobody could without this. */
  restart: Restart | undefined;
}

export interface Restart {
  /** Since when the program runs, as it was at its start. */
  startedAt: number;
  /** The folder of the program's files. */
  root: string;
  /** Begins the new start. False when a window wants to go on. */
  begin(): Promise<boolean>;
}

/** There is no server for updates: somebody brings the program's files up to date, and it starts anew to use them. */
export function createUpdater({ pages, version, restart }: UpdaterOptions) {
  let found: UpdateInfo | null = null;
  let lookedAt = Date.now();
  const look = async (now?: number) => {
    if (!restart) return;
    lookedAt = Date.now();
    found = await findUpdate(restart.root, restart.startedAt, version, now);
    if (!found) return;
    clearInterval(timer);
    pages.emit("updater:onUpdateEvent", { event: "update-downloaded", data: found } satisfies UpdateEvent);
  };
  const timer = restart && setInterval(() => void look(), LOOK_EVERY_MS);

  return {
    operations: {
      getAppVersion: async () => version,
      async getState() {
        // whoever opens the page about updates has brought them just now
        if (!found && Date.now() - lookedAt > SETTLED_MS) await look();
        return { currentVersion: version, status: found ? "downloaded" : "idle", updateInfo: found };
      },
      quitAndInstall: async () => (await restart?.begin()) ?? false,
    } satisfies Omit<UpdaterOperations, "onUpdateEvent">,
    /** Somebody starts Norvane once more: who brought new files is done with that. */
    lookAtOnce: () => look(Infinity),
    close: () => clearInterval(timer),
  };
}

/** Nothing while the same files lie there, or while somebody still changes them. */
export async function findUpdate(
  root: string,
  startedAt: number,
  version: string,
  now = Date.now(),
): Promise<UpdateInfo | null> {
  const changedAt = await newestSource(root);
  if (changedAt <= startedAt || changedAt > now - SETTLED_MS) return null;
  const next = (await readJson<{ version?: string }>(join(root, "package.json")))?.version;
  return next && next !== version ? { version: next } : {};
}
