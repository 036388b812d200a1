import { spawnSync } from "node:child_process";
import { constants } from "node:os";
import { expect, test } from "vitest";

test.each([
  ["a full disk", { errcode: 13 }, 0],
  ["a person's share that is used up", { errno: -constants.errno.EDQUOT }, 0],
  ["any other failure", { errcode: 11 }, 7],
])("of what nobody waits for, %s ends the program only if it must", (_name, failure, status) => {
  const code = `
    import { surviveFullDisk } from ${JSON.stringify(import.meta.resolve("./fullDisk.ts"))};
    surviveFullDisk();
    const fail = () => { throw Object.assign(new Error("no luck"), ${JSON.stringify(failure)}); };
    setTimeout(fail);
    setTimeout(async () => fail());
    setTimeout(() => process.exit(0), 20);`;
  const ended = spawnSync(process.execPath, ["--input-type=module", "--eval", code], { encoding: "utf8" });
  expect(ended).toMatchObject({ status, stderr: expect.stringContaining("no luck") });
});
