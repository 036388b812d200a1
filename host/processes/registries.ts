import { execFile } from "node:child_process";
import { commandEnvironment } from "./environment.ts";

/**
 * What each package manager says about the place that it takes packages from. That of Go isn't among them: it asks the
 * host with which the name of a package begins, which could be anybody's.
 */
const QUESTIONS: [command: string, answer: RegExp][] = [
  ["npm config list --json", /"(?:@[^"]+:)?registry": "([^"]+)"/g],
  ["pnpm config get registry", /(\S+)/g],
  ["yarn config get registry", /(\S+)/g],
  // unless a setting names another one, only its help tells
  ["pip install --help", /\(default\s+(https?:\S+)\)/g],
  ["gem sources --list", /^(\S+)$/gm],
];

/** Where the files of a registry lie that only lists its packages. Nobody can leave anything there. */
const FILES_OF: Record<string, string> = { "pypi.org:443": "files.pythonhosted.org:443" };

const PATIENCE_MS = 30_000;

let asking: Promise<readonly string[]> | undefined;

/** The hosts with their ports that this computer's package managers are set to, by the person and not by a folder. */
export const findRegistries = (): Promise<readonly string[]> => (asking ??= askManagers());

async function askManagers(): Promise<string[]> {
  const env = { ...(await commandEnvironment({ boxed: false })), COREPACK_ENABLE_NETWORK: "0" };
  const answers = await Promise.all(
    QUESTIONS.map(async ([command, answer]) => {
      const [program = "", ...args] = command.split(" ");
      return [...(await ask(program, args, env)).matchAll(answer)].map(([, address = ""]) => address);
    }),
  );
  const hosts = [...new Set(answers.flat().flatMap(hostIn))];
  return [...hosts, ...hosts.flatMap((host) => FILES_OF[host] ?? [])];
}

/** Asks a package manager; nothing from one that isn't there. */
const ask = (program: string, args: string[], env: Record<string, string>): Promise<string> =>
  new Promise((resolve) => {
    // no folder's own settings lie there
    execFile(program, args, { cwd: "/", env, timeout: PATIENCE_MS }, (error, output) =>
      resolve(error ? "" : output),
    );
  });

function hostIn(address: string): string[] {
  const url = URL.parse(address);
  if (url?.protocol !== "https:" && url?.protocol !== "http:") return [];
  return [addressOf(url)];
}

/** The host and port of an address, also where it leaves the port out. */
export const addressOf = ({ protocol, hostname, port }: URL): string =>
  `${hostname}:${port || (protocol === "https:" ? 443 : 80)}`;
