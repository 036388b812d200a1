/*
 * Puts awaitChoices around a fake dialog that records what reaches it, and checks that one
 * permission lets exactly one call through.
 */
import { expect, test } from "vitest";
import type { FileDialogOperations } from "#protocol/host/fileDialog.ts";
import { awaitChoices } from "./awaitedChoices.ts";

test("a choice counts for a dialog or a question of the host, and once", async () => {
  const taken: string[] = [];
  const dialog = {
    open: async () => ({ folder: "/", fileName: "", places: [], separator: "/" }),
    choose: async ({ paths }) => void taken.push(`choose ${paths}`),
    allowForAgents: async ({ path }) => void taken.push(`allow ${path}`),
  } as Partial<FileDialogOperations> as FileDialogOperations;
  const { operations, ask } = awaitChoices(dialog);
  const choose = (path: string) => operations.choose({ kind: "open", paths: [path] });
  const allow = (path: string) => operations.allowForAgents({ spaceId: "s", path });
  const refused = { code: "NOT_ASKED" };

  await expect(choose("/a")).rejects.toMatchObject(refused);
  await operations.open({});
  // This uses up the one opened dialog and notes "/a", which is what lets allowForAgents accept
  // that path once below.
  await choose("/a");
  await expect(choose("/b")).rejects.toMatchObject(refused);
  await allow("/a");
  await expect(allow("/a")).rejects.toMatchObject(refused);
  // A question of the host needs no dialog: the path itself is the permission, and choosing it
  // removes it.
  await ask("/c");
  await choose("/c");
  await expect(choose("/c")).rejects.toMatchObject(refused);
  expect(taken).toEqual(["choose /a", "allow /a", "choose /c"]);
});
