import { spawn } from "node:child_process";
import { pathToFileURL } from "node:url";
import type { ClipboardOperations } from "#protocol/host/desktop.ts";
import type { Grants, Owner } from "../files/grants.ts";

interface Way {
  command: string;
  args: string[];
  input?: string;
  env?: Record<string, string>;
}

/** Copies files as the system's own window for files does: other programs paste the file itself. */
export const createFileClipboard = (
  grants: Grants,
  ownerOfPage: () => Promise<Owner>,
): ClipboardOperations => ({
  async writeFile(named) {
    const path = (await grants.find(await ownerOfPage(), named))?.path;
    if (!path) return { success: false, error: "This place was not opened in Norvane." };
    for (const way of waysTo(path)) if (await take(way)) return { success: true };
    return { success: false, error: "No program on this computer copies files." };
  },
});

function waysTo(path: string): Way[] {
  if (process.platform === "darwin") {
    const script = ["on run argv", "set the clipboard to (POSIX file (item 1 of argv))", "end run"];
    return [{ command: "osascript", args: [...script.flatMap((line) => ["-e", line]), path] }];
  }
  if (process.platform === "win32") {
    // a name in the command itself could be one
    const args = ["-NoProfile", "-Command", "Set-Clipboard -LiteralPath $env:NORVANE_COPIED"];
    return [{ command: "powershell.exe", args, env: { NORVANE_COPIED: path } }];
  }
  const input = `${pathToFileURL(path).href}\r\n`;
  const type = "text/uri-list";
  const wayland = { command: "wl-copy", args: ["--type", type], input };
  const x11 = { command: "xclip", args: ["-selection", "clipboard", "-t", type], input };
  return process.env["WAYLAND_DISPLAY"] ? [wayland, x11] : [x11, wayland];
}

/** Some stay behind it, to hand the file over: what counts is that they have taken it. */
function take({ command, args, input = "", env }: Way): Promise<boolean> {
  const program = spawn(command, args, {
    stdio: ["pipe", "ignore", "ignore"],
    env: { ...process.env, ...env },
    windowsHide: true,
  });
  program.stdin.on("error", () => undefined);
  program.stdin.end(input);
  return new Promise((resolve) => {
    program.once("error", () => resolve(false));
    program.once("exit", (code) => resolve(code === 0));
  });
}
