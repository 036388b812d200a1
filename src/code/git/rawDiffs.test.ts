/*
 * Feeds the staged collector a fake git bridge and checks which parts of a diff survive the filter
 * for secret names.
 */
import { expect, test } from "vitest";
import { collectStagedRawDiff } from "./rawDiffs.ts";

const part = (from: string, to: string, text: string, kind = "git") =>
  `diff --${kind} a/${from} b/${to}\nindex 1..2 100644\n--- a/${from}\n+++ b/${to}\n@@ -1 +1 @@\n+${text}\n`;

test("keys and passwords stay out of the text that people send, and everything else is in it", async () => {
  // Keyed by the joined arguments, just as the fake rawDiff looks them up. The third part shows a
  // rename: its former name id_rsa withholds notes.txt too.
  const diffs: Record<string, string> = {
    "--cached": [
      part("app/.env", "app/.env", "SECRET=1"),
      part("app/.env.example", "app/.env.example", "example"),
      part("id_rsa", "notes.txt", "SECRET=2"),
      part("my server.pem\t", "my server.pem\t", "SECRET=3", "cc"),
      part("src/id_rsa.ts", "src/id_rsa.ts", "code"),
    ].join(""),
    "--cached --name-only": "app/.env\napp/.env.example\nnotes.txt\nmy server.pem\nsrc/id_rsa.ts\n",
  };
  window.Norvane = {
    git: { rawDiff: async (_root, args) => ({ success: true, diff: diffs[args.join(" ")]! }) },
  };
  const result = await collectStagedRawDiff("/r");
  expect(result).toMatchObject({ ok: true, secretFiles: ["app/.env", "notes.txt", "my server.pem"] });
  const { diff = "" } = result as { diff?: string };
  // Takes lines with a single plus, which leaves out the +++ headers.
  expect(diff.match(/^\+(?!\+).*/gm)).toEqual(["+example", "+code"]);
});
