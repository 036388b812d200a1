/*
 * Follows a real temporary folder and waits until a write from outside the follower is told with
 * its owner's account.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";
import { createFollower } from "./follow.ts";

it("tells of what other programs do to the skills that somebody looks at", async () => {
  const folder = mkdtempSync(join(tmpdir(), "norvane-skills-"));
  const told = new Array<string>();
  const follower = createFollower(
    ({ accountId }) => join(folder, accountId),
    ({ accountId }) => told.push(accountId),
  );
  follower.follow({ accountId: "ann", organizationId: "" });
  const isTold = () => {
    // the watch begins by and by
    if (told.length === 0) writeFileSync(join(folder, "ann", "SKILL.md"), String(Math.random()));
    return told;
  };
  // Each write noticed restarts the 300 ms pause before telling, so polling faster than that could
  // keep putting it off.
  await expect.poll(isTold, { interval: 400 }).toContain("ann");
  await follower.close();
  rmSync(folder, { recursive: true });
});
