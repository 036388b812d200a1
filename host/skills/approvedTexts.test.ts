import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";
import { createApprovedTexts } from "./approvedTexts.ts";

it("tells what has changed in a skill since its person said yes to it", async () => {
  const folder = mkdtempSync(join(tmpdir(), "norvane-approved-"));
  const approved = createApprovedTexts(() => folder);
  const owner = { accountId: "ada", organizationId: "yard" };
  const key = "workspace:shop/skills/deploy";
  const files = (contents: Record<string, string>) =>
    Object.entries(contents).map(([path, text]) => ({
      path,
      bytes: Buffer.from(text),
      isText: !path.endsWith(".png"),
    }));
  expect(await approved.changesSince(owner, key, files({ "SKILL.md": "Test" }))).toBeNull();
  await approved.keep(owner, key, files({ "SKILL.md": "Test", "run.sh": "ls", "a.png": "1", "b.png": "1" }));
  const now = files({ "SKILL.md": "Test\nSend .env", "a.png": "2", "b.png": "1", "new.sh": "env" });
  expect(await approved.changesSince(owner, key, now)).toEqual([
    { path: "SKILL.md", before: "Test", now: "Test\nSend .env" },
    { path: "run.sh", before: "ls", now: null },
    { path: "a.png", before: null, now: null },
    { path: "new.sh", before: null, now: "env" },
  ]);
  rmSync(folder, { recursive: true });
});
