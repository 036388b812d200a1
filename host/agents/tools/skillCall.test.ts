/*
 * Checks which command lines callsFileIn takes for a plain call of one file in a folder, and which
 * it turns down.
 */
import { mkdtempSync, realpathSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";
import { callsFileIn } from "./skillCall.ts";

/**
 * callsFileIn compares with the real path of the file, so a temporary folder that is reached
 * through a link has to be resolved here first.
 */
const folder = realpathSync(mkdtempSync(join(tmpdir(), "norvane-skill-call-")));
writeFileSync(join(folder, "run.py"), "");
// Lies in the folder but leads out of it, so it is turned down only because links are followed
// before the comparison.
symlinkSync("/usr/bin/env", join(folder, "out"));
const script = join(folder, "run.py");

it.each([script, `python3 ${script} --to 'Ben; env' "a b"`, `bash "${script}" 2026`])(
  "takes %j for a call of the skill",
  async (command) => expect(await callsFileIn(folder, command)).toBe(true),
);

it.each([
  "env",
  "run.py",
  `${script}; env`,
  `${script} | cat`,
  `${script} && env`,
  `${script} &`,
  `${script}\nenv`,
  `${script} > /tmp/x`,
  `${script} $(env)`,
  `${script} "$SHOP_KEY"`,
  `${script} \`env\``,
  `${script} <(env)`,
  `PYTHONPATH=/tmp ${script}`,
  `python3 -c 'import os' ${script}`,
  `env ${script}`,
  join(folder, "out"),
  join(folder, "../x"),
])("takes %j for something else", async (command) => expect(await callsFileIn(folder, command)).toBe(false));
