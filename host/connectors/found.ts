import { createHash } from "node:crypto";
import { readFile, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import type { McpTransport } from "#protocol/connectors/records.ts";
import { parseMcpServers } from "#protocol/connectors/transport.ts";

export interface FoundConnector {
  id: string;
  name: string;
  /** The name of the program whose configuration it is, or of the folder. */
  label: string;
  path: string;
  transport: McpTransport;
}

const MAX_BYTES = 1024 * 1024;
const MOST = 200;

/** Servers that other programs on this computer are set up for. Nothing is started by that. */
export async function findConnectors(folders: readonly string[]): Promise<FoundConnector[]> {
  const places = [
    ...personalPlaces(),
    ...folders.flatMap((folder) => [
      { label: ".mcp.json", path: join(folder, ".mcp.json"), folder },
      { label: "VS Code", path: join(folder, ".vscode", "mcp.json"), folder },
    ]),
  ];
  const found = await Promise.all(places.map(readPlace));
  return found.flat().slice(0, MOST);
}

interface Place {
  label: string;
  path: string;
  folder?: string;
}

/** The places where other programs keep their connectors, as their makers document them. */
function personalPlaces(): Place[] {
  const home = homedir();
  const settings = {
    darwin: join(home, "Library", "Application Support"),
    win32: process.env.APPDATA ?? join(home, "AppData", "Roaming"),
  }[process.platform as "darwin"];
  const of = (...way: string[]) => join(settings ?? join(home, ".config"), ...way);
  return [
    { label: "VS Code", path: of("Code", "User", "mcp.json") },
    { label: "Claude Desktop", path: of("Claude", "claude_desktop_config.json") },
  ];
}

async function readPlace({ label, path, folder }: Place): Promise<FoundConnector[]> {
  try {
    const { size } = await stat(path);
    if (size > MAX_BYTES) return [];
    const configuration: unknown = JSON.parse(withoutRemarks(await readFile(path, "utf8")));
    return parseMcpServers(configuration).map(({ name = label, transport }) => ({
      id: createHash("sha256").update(`${path}\0${name}`).digest("hex").slice(0, 24),
      name,
      label,
      path,
      transport: fill(transport, folder),
    }));
  } catch {
    // one that another program is writing, or that isn't there
    return [];
  }
}

/** Some of these files may hold lines for people alone, and a comma too many. */
const withoutRemarks = (text: string) =>
  text
    .replace(/^\uFEFF/, "")
    .replace(/^\s*\/\/.*$/gm, "")
    .replace(/,(\s*[}\]])/g, "$1");

/** Names stand for a value elsewhere. What isn't the folder may be somebody's key, which no file can ask for. */
function fill(transport: McpTransport, folder = ""): McpTransport {
  const read = (text: string) => text.replace(/\$\{workspaceFolder\}/g, () => folder);
  const values = (all: Record<string, string> = {}) =>
    Object.fromEntries(
      Object.entries(all).map(([name, value]) => [name, /\$\{/.test(read(value)) ? "" : read(value)]),
    );
  if (transport.kind === "http")
    return { ...transport, ...(transport.headers && { headers: values(transport.headers) }) };
  const { args, cwd, env } = transport;
  return {
    ...transport,
    ...(args && { args: args.map(read) }),
    ...(cwd && { cwd: read(cwd) }),
    ...(env && { env: values(env) }),
  };
}
