import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createAllowances } from "./allowances.ts";
import { createAnswerOperations } from "./keptAnswers.ts";

test("what was allowed for good in a workspace is seen and taken back, by nobody but its person", async () => {
  const accounts = mkdtempSync(join(tmpdir(), "norvane-answers-"));
  const allowances = createAllowances(accounts);
  const where = { session: { userId: "ann", organizationId: "org" }, workspaceId: "w" };
  const said = { isAllowed: true, scope: "always", createdAt: "2027-01-01" } as const;
  await allowances.remember(where, { ...said, key: "outside /work git push" });
  await allowances.remember(where, {
    ...said,
    key: "connector 1f",
    name: "Mail · send",
    createdAt: "2027-01-02",
  });
  await allowances.addFolder(where, "/fonts");

  const of = (accountId: string) =>
    createAnswerOperations(allowances, async () => ({ accountId, organizationId: "org" }));
  expect(await of("ben").listAnswers("w")).toEqual([]);
  expect(await of("ann").listAnswers("w")).toMatchObject([
    { kind: "connector", subject: "Mail · send" },
    { kind: "outside", subject: "/work git push" },
    { kind: "folder", subject: "/fonts" },
  ]);
  for (const { key } of (await of("ann").listAnswers("w")).slice(1)) await of("ann").forgetAnswer("w", key);
  expect(await allowances.of(where)).toMatchObject({ folders: [], answers: [{ key: "connector 1f" }] });
  rmSync(accounts, { recursive: true });
});
