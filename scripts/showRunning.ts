// Shows the window of a Norvane that already runs on this data, and ends with 1 when none does. `npm start` asks so before
// it installs packages.
import { messageOf } from "../host/core/failure.ts";
import { dataFolder } from "../host/launcher/dataFolder.ts";
import { ALREADY_RUNS, showRunningInstance } from "../host/launcher/runningInstance.ts";

try {
  const running = await showRunningInstance(dataFolder(process.env));
  if (running) console.log(ALREADY_RUNS[running]);
  else process.exitCode = 1;
} catch (error) {
  // it runs, but doesn't react
  console.error(messageOf(error));
  process.exitCode = 2;
}
