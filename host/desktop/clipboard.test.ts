/*
 * Runs the Linux way of copying for real, with a script standing in for `xclip` that saves what it
 * is given. A file in the opened folder has to arrive there, and one beside that folder has to be
 * refused.
 */
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { expect, it, vi } from "vitest";
import { createGrants } from "../files/grants.ts";
import { createFileClipboard } from "./clipboard.ts";

it.runIf(process.platform === "linux")(
  "copies files of opened folders alone, by their whole names",
  async () => {
    const root = mkdtempSync(join(tmpdir(), "norvane-clipboard-"));
    const work = join(root, "work");
    const copied = join(root, "copied");
    mkdirSync(work);
    writeFileSync(join(root, "xclip"), `#!/bin/sh\ncat > '${copied}'\n`);
    chmodSync(join(root, "xclip"), 0o700);
    vi.stubEnv("PATH", `${root}:${process.env["PATH"]}`);
    // Where this is set, `wl-copy` is tried first, and a real one could take the file before the
    // script does.
    vi.stubEnv("WAYLAND_DISPLAY", "");
    const owner = { accountId: "ada", organizationId: "team" };
    const grants = createGrants({
      file: join(root, "folders.json"),
      agentFolders: join(root, "agents"),
      ownData: join(root, "data"),
    });
    await grants.allowFolder(owner, work);
    const { writeFile } = createFileClipboard(grants, async () => owner);
    // A shell would run the middle of this name, and a URI list needs its spaces and Chinese
    // characters encoded.
    const offer = join(work, "Offer $(id) 报价.pdf");
    writeFileSync(offer, "");
    expect(await writeFile(offer)).toEqual({ success: true });
    expect(readFileSync(copied, "utf8")).toBe(`${pathToFileURL(offer).href}\r\n`);
    // The file exists, but only `work` was allowed, not the folder around it.
    expect(await writeFile(join(root, "xclip"))).toMatchObject({ success: false });
    rmSync(root, { recursive: true });
  },
);
