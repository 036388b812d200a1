// What `npm run demo` runs: Norvane with a signed-in person, a small repository whose test fails, and a scripted
// model that mends it when it is asked. Everything lies in a temporary folder and goes with the end of this program.
import { buildPagesWhenNeeded } from "../host/launcher/buildPages.ts";
import { startDemo } from "../tests/startDemo.ts";

/** As fast as one reads along. */
const PIECE_DELAY_MS = 25;

if (!process.env.NORVANE_PAGES_DIR) await buildPagesWhenNeeded();
const demo = await startDemo({ pieceDelayMs: PIECE_DELAY_MS });
console.log(`Norvane is open at ${demo.norvane.address()}
Ask the agent: “Make the failing test pass.” It works in ${demo.folder}
Press Ctrl+C to end.`);
for (const signal of ["SIGINT", "SIGTERM"] as const)
  process.once(signal, () => void demo.close().then(() => process.exit(0)));
