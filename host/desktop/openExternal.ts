import { spawn } from "node:child_process";
import { HostFailure } from "../core/failure.ts";

/** What a browser or mail program opens; other kinds of address can start programs. */
const ALLOWED = ["http:", "https:", "mailto:"];

/** An opener that still runs then has become the browser itself. */
const FAILS_WITHIN_MS = 3_000;

const OPENERS: Partial<Record<NodeJS.Platform, [command: string, ...args: string[]]>> = {
  darwin: ["open"],
  win32: ["rundll32", "url.dll,FileProtocolHandler"],
};

/** Opens an address in the user's own browser. */
export async function openExternal(address: string): Promise<{ success: boolean }> {
  const url = URL.parse(address);
  if (!url || !ALLOWED.includes(url.protocol)) {
    throw new HostFailure("ADDRESS_NOT_ALLOWED", "Only web and mail addresses can be opened.");
  }
  return { success: await open(url.href) };
}

/** Opens a file or an address with the program that the system has for it. Answers whether one took it. */
export function open(target: string): Promise<boolean> {
  const [command, ...args] = OPENERS[process.platform] ?? ["xdg-open"];
  return start(command, [...args, target]);
}

export function start(command: string, args: string[]): Promise<boolean> {
  const opener = spawn(command, args, { stdio: "ignore", detached: true });
  return new Promise((resolve) => {
    opener.once("error", () => resolve(false));
    opener.once("exit", (code) => resolve(code === 0));
    setTimeout(() => resolve(true), FAILS_WITHIN_MS).unref();
  });
}
