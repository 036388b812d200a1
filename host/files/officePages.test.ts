/*
 * Draws files with a shell script in place of the office program, but inside the real box of this
 * computer. The script writes one page marker per input line, so page counts follow from the text,
 * and it fails with a message if it sees the secret file or more than one network interface.
 */
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { findBox } from "../processes/box.ts";
import { createOfficePages } from "./officePages.ts";

/** Stands in for an office program: a page for each line, and a look at what it can reach. */
const PROGRAM = `#!/bin/sh
for file; do :; done
[ -e "$SECRET" ] && echo "reaches the person's files" >&2 && exit 1
ls /proc/net/dev >/dev/null && [ "$(grep -c : /proc/net/dev)" -gt 1 ] && echo "has a network" >&2 && exit 1
grep -q fail "$file" && echo "can't read it" >&2 && exit 1
sed "s/.*/\\/Type\\/Page/" "$file" > /work/file.pdf
`;

let folder = "";
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "norvane-office-"));
  const programs = join(folder, "programs");
  mkdirSync(programs);
  // The program gets a fixed environment, so the path is written into the script.
  writeFileSync(join(programs, "soffice"), PROGRAM.replace("$SECRET", join(folder, "secret")));
  chmodSync(join(programs, "soffice"), 0o755);
  writeFileSync(join(folder, "secret"), "");
  // `PATH` is searched before `/opt`, so the script wins over an installed program.
  vi.stubEnv("PATH", programs);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * `skipIf` needs the answer while the tests are being registered, before `beforeEach` changes
 * `PATH`.
 */
const hasBox = (await findBox()) !== null;

test.skipIf(!hasBox)(
  "an office program draws a file, held where it finds neither files nor network",
  async () => {
    const pages = createOfficePages(join(folder, "pages"));
    expect(await pages.isThere()).toBe(true);
    const drawn = await pages.draw("talk.odp", Buffer.from("one\ntwo\n"));
    expect(drawn.map(({ index }) => index)).toEqual([0, 1]);
    const { path } = drawn[0]!;
    expect(readFileSync(path, "latin1")).toContain("/Type/Page");
    expect(pages.find(path)).toEqual({ root: join(folder, "pages"), path });
    expect(pages.find(join(folder, "secret"))).toBeNull();
    await expect(pages.draw("talk.odp", Buffer.from("fail"))).rejects.toThrow("can't read it");
  },
);

test.skipIf(!hasBox)(
  "the last files stay drawn, older ones and those of earlier starts are gone",
  async () => {
    mkdirSync(join(folder, "pages"));
    // It must exist before `createOfficePages`, which starts emptying the folder when called.
    writeFileSync(join(folder, "pages", "old.pdf"), "");
    const pages = createOfficePages(join(folder, "pages"));
    const draw = async (text: string) => (await pages.draw("a.doc", Buffer.from(`${text}\n`)))[0]!.path;
    const first = await draw("first");
    expect(existsSync(join(folder, "pages", "old.pdf"))).toBe(false);
    // The same ending and bytes give the same key, so the stored pages come back; a new drawing
    // would have a new random name.
    expect(await draw("first")).toBe(first);
    // Twenty more files make 21 known ones, one above the limit, so the oldest goes.
    for (let at = 0; at < 20; at++) await draw(String(at));
    expect([existsSync(first), pages.find(first)]).toEqual([false, null]);
  },
);
