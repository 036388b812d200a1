// `npm run demo`: Norvane with a signed-in person, a small repository whose test fails, and a scripted model that mends
// it when it is asked, and then prepares a sale. Two colleagues have written, shared a task and planned a project.
// Everything lies in folders of its own and goes with the end of this program. Takes what `npm start` takes.
import { spawn } from "node:child_process";
import { cpSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { startTestBackend } from "../backend/testing.ts";
import { buildPagesWhenNeeded } from "../host/launcher/buildPages.ts";
import { startScriptedServer } from "../tests/models/scriptedServer.ts";
import { fillShop } from "../tests/fillShop.ts";
import { showAround } from "../tests/models/showcase.ts";
import { prepareDemo } from "../tests/startDemo.ts";
import { freePort } from "./freePort.ts";

/** How fast the agent writes in the demonstration: as fast as one reads along. */
const PACE = { pieceLength: 6, pieceDelayMs: 25 };

// the backend that is filled first looks for them, too
if (!process.env["NORVANE_PAGES_DIR"]) await buildPagesWhenNeeded();
const models = await startScriptedServer({
  script: showAround,
  models: [{ id: "demo", max_model_len: 128_000 }],
  title: "The failing test",
  ...PACE,
});
const dataDir = mkdtempSync(join(tmpdir(), "norvane-demo-data-"));
const backend = await startTestBackend();
const shop = await fillShop(backend);
const { folder } = await prepareDemo(backend, models.url, dataDir, shop);
cpSync(backend.dataDir, dataDir, { recursive: true });
await backend.close();

console.log(`What to ask stands in the window already: send it. The agent works in ${folder}`);
const norvane = spawn(process.execPath, [join(import.meta.dirname, "start.ts"), ...process.argv.slice(2)], {
  stdio: "inherit",
  env: {
    ...process.env,
    NORVANE_FIRST_TASK: "chat:input.starterSuggestions.test.prompt",
    NORVANE_FIRST_ORGANIZATION: shop.id,
    NORVANE_DATA_DIR: dataDir,
    NORVANE_DOCUMENTS_DIR: dirname(folder),
    NORVANE_PORT: String(await freePort()),
    NORVANE_BACKEND_PORT: String(await freePort()),
  },
});
// Ctrl+C reaches it by itself, and this program ends with it
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const)
  process.on(signal, () => signal !== "SIGINT" && norvane.kill(signal));
norvane.once("exit", async (code) => {
  await models.close();
  for (const place of [dataDir, dirname(folder)]) rmSync(place, { recursive: true, force: true });
  process.exit(code ?? 0);
});
