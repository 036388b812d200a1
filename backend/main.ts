import { join } from "node:path";
import { readFrameOrigins } from "#machine/frameHeaders.ts";
import { surviveFullDisk } from "#machine/fullDisk.ts";
import { surviveLostOutput } from "#machine/output.ts";
import { readCatalogs, SETTINGS } from "#protocol/settings.ts";
import { createBackend } from "./server.ts";

surviveLostOutput();
surviveFullDisk();
const { NORVANE_DATA_DIR: dataDir, NORVANE_BACKEND_PORT: port = SETTINGS.NORVANE_BACKEND_PORT } = process.env;
if (!dataDir) {
  console.error("NORVANE_DATA_DIR must name the data folder; `npm start` sets it.");
  process.exit(1);
}

const { NORVANE_GITHUB_CLIENT_ID: clientId, NORVANE_GITHUB_CLIENT_SECRET: clientSecret } = process.env;
const backend = await createBackend({
  dataDir,
  port: Number(port),
  checkpointsAside: true,
  browser: process.env.NORVANE_BROWSER,
  pagesDir: join(import.meta.dirname, "..", "dist"),
  gitHub: clientId && clientSecret ? { clientId, clientSecret } : undefined,
  termsFile: process.env.NORVANE_BILLING || undefined,
  supportPicture: process.env.NORVANE_SUPPORT_PICTURE,
  catalogs: readCatalogs(process.env.NORVANE_CATALOG),
  frameOrigins: readFrameOrigins(process.env.NORVANE_FRAME_ORIGINS),
}).catch((error: Error) => {
  console.error(`The backend could not start: ${error.message}`);
  process.exit(1);
});
// a launcher says itself where Norvane is open
if (!process.send) console.log(`The backend answers at ${backend.url}`);

for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const)
  process.once(signal, () => void backend.close().then(() => process.exit(0)));
