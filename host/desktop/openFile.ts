/*
 * Hands files to the programs that the system has for them, or shows them in its file manager. A
 * named path first goes through the grants, and what follows works with the path they give back.
 * Copies come as bytes and go to a temporary folder instead. Both kinds of opening meet in
 * `openInProgram`, which turns away endings that systems run.
 */
import { lstat, mkdtemp, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, dirname, extname, join } from "node:path";
import { fileUrlOf, onDisk } from "../core/diskNames.ts";
import type { Grants, Owner } from "../files/grants.ts";
import { safeName } from "../core/safeName.ts";
import { open, start } from "./openExternal.ts";

type Outcome = { success: boolean; error?: string };

/** Files that systems run when they are opened. An agent or a download may have put them there. */
const PROGRAMS = (
  ".exe .com .bat .cmd .msi .msix .appx .ps1 .psm1 .vbs .vbe .js .jse .wsf .wsh .scr .pif .lnk .url .reg .hta .cpl " +
  ".jar .app .command .tool .terminal .workflow .scpt .applescript .pkg .desktop .appimage .run .msc .chm" +
  // elsewhere they open in an editor
  (process.platform === "linux" ? "" : " .py .pyw")
).split(" ");

/** Opens files of the person in other programs, where Norvane may work. */
export function createFileOpener(grants: Grants, ownerOfPage: () => Promise<Owner>) {
  const find = async (path: string) => (await grants.find(await ownerOfPage(), path))?.path;

  return {
    async openPath(named: string): Promise<Outcome> {
      const path = await find(named);
      // `lstat` doesn't follow links, so a link whose target is gone still counts as found.
      const found = path && (await lstat(onDisk(path)).catch(() => null));
      if (!path || !found) return { success: false, error: path ? GONE : NOT_OPEN };
      return openInProgram(path);
    },

    async openCopy(name: string, content: Uint8Array): Promise<Outcome> {
      const ending = /\.\w+$/.exec(name)?.[0] ?? "";
      const folder = await mkdtemp(join(tmpdir(), "norvane-opened-"));
      // The ending stays out of `safeName`, which cuts long names and puts its mark last:
      // "a:b.pdf" becomes "a_b-", six hex digits and ".pdf", and still opens as a PDF.
      const path = join(folder, safeName(basename(name, ending)) + ending);
      // what somebody wrote into the copy would be lost
      await writeFile(path, content, { mode: 0o400 });
      return openInProgram(path);
    },

    async showItemInFolder(named: string): Promise<Outcome> {
      const path = await find(named);
      if (!path) return { success: false, error: NOT_OPEN };
      return (await show(path)) ? { success: true } : { success: false, error: NO_PROGRAM };
    },
  };
}

async function openInProgram(path: string): Promise<Outcome> {
  // Only the last ending counts, in any case: "offer.pdf.EXE" is refused as ".exe".
  if (PROGRAMS.includes(extname(path).toLowerCase()))
    return { success: false, error: "This file is a program. Start it yourself if you trust it." };
  const target = typeof onDisk(path) === "string" ? path : fileUrlOf(path);
  // True can also mean that the program was still running after three seconds.
  return (await open(target)) ? { success: true } : { success: false, error: NO_PROGRAM };
}

const NOT_OPEN = "This place was not opened in Norvane.";
const GONE = "There is no such file any more.";
const NO_PROGRAM = "No program on this computer opens it.";

async function show(path: string): Promise<boolean> {
  if (process.platform === "darwin") return start("open", ["-R", path]);
  // ends with 1 also when it worked
  if (process.platform === "win32") return (await start("explorer.exe", ["/select,", path])) || true;
  const request =
    "--session --dest=org.freedesktop.FileManager1 --type=method_call /org/freedesktop/FileManager1";
  const items = `array:string:${fileUrlOf(path)}`;
  const args = [...request.split(" "), "org.freedesktop.FileManager1.ShowItems", items, "string:"];
  // When `dbus-send` is missing or fails, the folder around the file opens, without the file being
  // selected.
  return (await start("dbus-send", args)) || open(dirname(path));
}
