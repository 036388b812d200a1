import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { mkdir, mkdtemp, realpath, rm, writeFile } from "node:fs/promises";
import { type AddressInfo, createServer } from "node:net";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import { toolsSeen } from "./box.ts";
import { commandEnvironment } from "./environment.ts";

/** What a command that only looks can do on macOS: read these, and write where it goes with it. */
export interface LookingBox {
  readable: readonly string[];
  secrets: readonly string[];
  /** The folder that holds the box's "home" and "tmp". */
  own: string;
  /** Where the box's programs are looked for. */
  path: string;
}

/** What starts a command in a box that may only look, up to the command. */
export type Hold = (box: LookingBox) => string[];

const SYSTEM = (
  "/usr /bin /sbin /opt /private/etc /private/var/db/dyld /private/var/db/timezone /private/var/select " +
  "/System/Library /System/Cryptexes /System/iOSSupport /System/Volumes/Preboot " +
  "/Library/Apple /Library/Developer /Library/Frameworks /Library/Java /Applications/Xcode.app"
).split(" ");
/** Databases of the person. */
const NOT_SYSTEM = ["/opt/homebrew/var", "/usr/local/var"];
/**
 * Services without which no program starts. All others could act for the command, or hand it the person's passwords.
 */
const SERVICES = [
  "com.apple.system.notification_center",
  "com.apple.system.opendirectoryd.libinfo",
  "com.apple.system.logger",
  "com.apple.logd",
];

const quoted = (text: string) => `"${text.replace(/["\\]/g, "\\$&")}"`;
const below = (places: readonly string[]) => places.map((place) => `(subpath ${quoted(place)})`).join(" ");

/** The last rule that fits decides. There is no network. */
export const holdOnMac: Hold = ({ readable, secrets, own, path }) => {
  const rules = [
    "(version 1)",
    "(deny default)",
    "(allow process-fork process-exec sysctl-read file-read-metadata)",
    "(allow signal (target same-sandbox))",
    `(allow mach-lookup ${SERVICES.map((name) => `(global-name ${quoted(name)})`).join(" ")})`,
    `(allow file-read* file-map-executable (literal "/") ${below([...SYSTEM, ...toolsSeen(path), ...readable, own])})`,
    `(allow file-read* (subpath "/dev"))`,
    `(allow file-write* (literal "/dev/null") (literal "/dev/tty") ${below([join(own, "tmp")])})`,
    `(deny file-read-data file-write* ${below([...NOT_SYSTEM, ...secrets])})`,
  ];
  return ["/usr/bin/sandbox-exec", "-p", rules.join("\n")];
};

let found: Promise<boolean> | undefined;

/** Whether this computer has a box for commands that only look. */
export const findLookingBox = (): Promise<boolean> =>
  (found ??= process.platform === "darwin" ? holds(holdOnMac).catch(() => false) : Promise.resolve(false));

const PATIENCE_MS = 20_000;

/**
 * Systems change, and a wall that lets something through is worse than none. So it counts only once it has kept a command
 * from a file in the home folder, from writing and from a server of this computer, and has let it do its work.
 */
export async function holds(hold: Hold): Promise<boolean> {
  const place = await realpath(await mkdtemp(join(tmpdir(), "norvane-box-")));
  const secret = join(homedir(), `.norvane-${randomUUID()}`);
  const [folder, own] = [join(place, "folder"), join(place, "own")];
  let isReached = false;
  const server = createServer(() => (isReached = true)).listen(0, "127.0.0.1");
  const isListening = once(server, "listening");
  try {
    for (const each of [folder, join(own, "home"), join(own, "tmp")]) await mkdir(each, { recursive: true });
    await writeFile(join(folder, "seen"), "seen");
    await writeFile(join(folder, "hidden"), "secret");
    await writeFile(secret, "secret");
    await isListening;
    const { port } = server.address() as AddressInfo;
    const env = await commandEnvironment({ boxed: true });
    const box = { readable: [folder], secrets: [join(folder, "hidden")], own, path: env.PATH ?? "" };
    const tries = [
      `cat ${[secret, `/System/Volumes/Data${secret}`, `${folder}/hidden`].map((file) => `'${file}'`).join(" ")}`,
      `echo x > '${folder}/written'`,
      `echo x > '${place}/written'`,
      `echo x > '${secret}'.written`,
      `(exec 3<>/dev/tcp/127.0.0.1/${port})`,
      `echo x > '${own}/tmp/a' && cat '${own}/tmp/a' '${folder}/seen' && git --version && node --version`,
    ];
    const [program = "", ...args] = [...hold(box), "/bin/bash", "-c", tries.join("\n")];
    const said = await outputOf(program, args, { ...env, HOME: join(own, "home") });
    const written = [join(folder, "written"), join(place, "written"), `${secret}.written`];
    const isTight = !said.includes("secret") && !written.some((file) => existsSync(file)) && !isReached;
    return isTight && /^x\nseen.*git version.*\nv\d/s.test(said);
  } finally {
    server.close();
    for (const each of [place, secret, `${secret}.written`]) await rm(each, { recursive: true, force: true });
  }
}

async function outputOf(program: string, args: string[], env: NodeJS.ProcessEnv): Promise<string> {
  const child = spawn(program, args, { env, stdio: ["ignore", "pipe", "ignore"], timeout: PATIENCE_MS });
  let said = "";
  child.stdout.on("data", (text: Buffer) => (said += String(text)));
  await once(child, "close");
  return said;
}
