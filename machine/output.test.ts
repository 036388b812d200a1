import { spawnSync } from "node:child_process";
import { existsSync, openSync } from "node:fs";
import { expect, test } from "vitest";

const FULL = "/dev/full";

test.skipIf(!existsSync(FULL))("a program goes on when the disk that takes its output is full", () => {
  const output = import.meta.resolve("./output.ts");
  const code = `
    import { surviveLostOutput } from ${JSON.stringify(output)};
    surviveLostOutput();
    for (let line = 0; line < 3; line++) {
      console.log("a line");
      console.error("another one");
      await new Promise((resolve) => setTimeout(resolve, 5));
    }
    process.exit(7);`;
  const full = openSync(FULL, "w");
  const { status } = spawnSync(process.execPath, ["--input-type=module", "--eval", code], {
    stdio: ["ignore", full, full],
  });
  expect(status).toBe(7);
});
