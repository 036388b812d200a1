import { randomBytes } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { PAGES_HOST_FILE } from "#protocol/settings.ts";

const NAME = /^norvane-[0-9a-f]{24}\.localhost$/;

/** The name under which browsers reach this installation's pages, see the protocol. Made when it is missing. */
export const readPagesHost = (dataDir: string) => readName(join(dataDir, PAGES_HOST_FILE));

/** The second name, for the content of others (`content.ts`). Pages that are open survive a restart of the host with it. */
export const readContentHost = (dataDir: string) => readName(join(dataDir, "content-host"));

function readName(file: string): string {
  const stored = existsSync(file) ? readFileSync(file, "utf8") : "";
  if (NAME.test(stored)) return stored;
  const name = `norvane-${randomBytes(12).toString("hex")}.localhost`;
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  writeFileSync(file, name, { mode: 0o600 });
  return name;
}
