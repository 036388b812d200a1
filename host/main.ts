import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { readFrameOrigins } from "#machine/frameHeaders.ts";
import { surviveFullDisk } from "#machine/fullDisk.ts";
import { surviveLostOutput } from "#machine/output.ts";
import { SETTINGS } from "#protocol/settings.ts";
import { readPlanService } from "./auth/planSignIn.ts";
import { messageOf } from "./core/failure.ts";
import { readEnvironment } from "./environment.ts";
import { userFolder } from "./files/userFolders.ts";
import { startHost } from "./host.ts";
import type { HostGreeting, HostRequest, LauncherQuestion } from "./launcher/programs.ts";
import { launchAddress, newSecret } from "./server/guard.ts";
import { readPagesHost } from "./server/pagesHost.ts";

surviveLostOutput();
surviveFullDisk();
const root = join(import.meta.dirname, "..");
const {
  NORVANE_DATA_DIR: dataDir,
  NORVANE_PORT: port = SETTINGS.NORVANE_PORT,
  NORVANE_BACKEND_OF: sharedBackend,
} = process.env;
if (!dataDir) {
  console.error("NORVANE_DATA_DIR must name the data folder; `npm start` sets it.");
  process.exit(1);
}

// Windows would look for git and other programs in the folder at hand first, and a cloned project could bring its own
process.env.NoDefaultCurrentDirectoryInExePath = "1";

const documents = userFolder("documents");
const environment = readEnvironment(process.env, root);
const launcher =
  process.send &&
  ((message: HostRequest | "ready") => {
    // a launcher that has gone hears nothing, and takes us with it
    process.send?.(message, undefined, undefined, () => undefined);
  });
const { secret, startedAt }: HostGreeting = launcher ? await hearGreeting() : { secret: newSecret() };
const host = await startHost({
  port: Number(port),
  secret,
  dataDir,
  // as people write paths, with a separator at the end or from where they are
  pagesDir: resolve(process.env.NORVANE_PAGES_DIR || join(root, "dist")),
  documentsDir: resolve(process.env.NORVANE_DOCUMENTS_DIR || (existsSync(documents) ? documents : homedir())),
  environment,
  planService: readPlanService(process.env),
  browser: process.env.NORVANE_BROWSER ? { path: process.env.NORVANE_BROWSER } : undefined,
  frameOrigins: readFrameOrigins(process.env.NORVANE_FRAME_ORIGINS),
  localBackend:
    process.env.NORVANE_API_BASE_URL && !sharedBackend
      ? undefined
      : { origin: new URL(environment.BUILD_API_BASE_URL).origin, dataDir: sharedBackend || dataDir },
  isDevelopment: process.env.NODE_ENV === "development",
  windows:
    launcher && process.env.NORVANE_HAS_WINDOWS
      ? {
          show: () => launcher({ type: "show-window" }),
          open: (path) => launcher({ type: "open-window", path }),
        }
      : undefined,
  restart:
    launcher && startedAt !== undefined
      ? { startedAt, root, begin: () => launcher({ type: "restart" }) }
      : undefined,
  onSecondStart: () => (launcher ? launcher({ type: "started-again" }) : printAddress()),
}).catch((error) => {
  console.error(`The desktop host could not start: ${messageOf(error)}`);
  process.exit(1);
});

if (launcher) {
  process.on("message", async ({ type }: LauncherQuestion) => {
    if (type === "may-end") launcher({ type, mayEnd: await host.mayEnd() });
  });
  launcher("ready");
} else printAddress();

for (const event of ["SIGINT", "SIGTERM", "SIGHUP"] as const) {
  process.once(event, () => void host.close().then(() => process.exit(0)));
}

function printAddress() {
  const { port } = host;
  console.log(
    `Norvane is open at ${launchAddress({ pagesHost: readPagesHost(sharedBackend || dataDir!), port, secret })}`,
  );
}

/** The launcher's first word. */
function hearGreeting(): Promise<HostGreeting> {
  return new Promise((resolve) => process.once("message", resolve));
}
