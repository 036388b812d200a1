// Holds the layout of the sources: rooms, their doors and their order, and no import cycles. Runs with the linter.
//
// A room is a folder below src/ or backend/ (src/chat/ and src/tables/ hold several). The files that lie directly
// in it are its doors: other rooms import these and nothing deeper. A room imports only rooms before it in the
// order, by import() too. Upwards goes what the upper room registers with the lower one.
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { basename, dirname, join, relative, resolve, sep } from "node:path";

/** Chat and editors meet only in what both register with rooms below them, also where the order would allow an import. */
const EDITORS = [
  ["tables/data", "tables/records", "tables/panels", "tables/grid", "tables/views"],
  ["docs", "slides", "code", "terminals", "browser"],
].flat();
const CHAT = ["chat/sessions", "chat/view", "chat/composer", "chat/panel"];

/** Each room imports only those before it. What lies beside the rooms (backend/server.ts) may import them all. */
const ORDER: Partial<Record<string, string[]>> = {
  src: [
    ["locales", "bridge", "services", "ui"],
    ["realtime", "accounts"],
    ["shell", "spaces", "notifications"],
    ["chat/runtime", "opening", "versions", "sharing", "files"],
    EDITORS,
    CHAT,
    ["skills", "connectors", "automations", "apps", "agents"],
    ["im", "resources", "projects", "settings", "organization"],
    ["workbench", "boot"],
  ].flat(),
  backend: [
    ["core", "accounts", "organizations", "notifications", "billing", "devices", "workspaces", "projects"],
    ["access", "storage", "vault", "versions", "comments"],
    ["tables", "docs", "slides", "resources", "llm", "agents", "chat", "tasks", "conversations", "channels"],
    ["skills", "memory", "automations", "apps", "integrations", "sites", "search"],
    ["gateway", "im", "collab", "system"],
  ].flat(),
  host: [
    ["core", "bridge", "processes", "checkpoints", "files", "git", "server", "launcher"],
    ["requests", "auth", "link", "desktop"],
    ["browser", "terminals", "skills", "connectors", "apps", "imports", "agents", "storage"],
  ].flat(),
};

/** Rooms whose folders stand in an order, too. What lies beside these serves them all. */
const ORDER_WITHIN: Partial<Record<string, string[]>> = {
  "host/agents": ["permissions", "fileHistory", "transcripts", "tools", "models", "compaction", "runs"],
};

/** In these an area's files may be imported wherever they lie: the areas are small, and only their order counts. */
const WITHOUT_DOORS = ["host"];

/**
 * The three programs, their vocabulary, and what host and backend both need of Node: who may import whom. Tests and
 * scripts may import all.
 */
const PROGRAMS: Record<string, string[]> = {
  src: ["src", "protocol"],
  host: ["host", "protocol", "machine"],
  backend: ["backend", "protocol", "machine"],
  machine: ["machine", "protocol"],
  protocol: ["protocol"],
};

interface Import {
  from: string;
  to: string;
  line: number;
  kind: "static" | "type" | "dynamic";
}

const root = dirname(import.meta.dirname);
const problems: string[] = [];
const files = Object.keys(PROGRAMS).flatMap((program) => sourceFiles(join(root, program)));
const imports = files.flatMap(importsOf);

for (const item of imports) checkImport(item);
checkCycles();
checkDialogs();

if (problems.length > 0) {
  console.error(problems.join("\n"));
  console.error(`\n${problems.length} problem(s) in the sources.`);
  process.exit(1);
}
console.log(`Rooms, doors and their order hold (${files.length} files, ${imports.length} imports).`);
const closed = closedDoors();
if (process.argv.includes("--doors"))
  for (const [room, doors] of Map.groupBy(closed, (file) => roomOf(file)!.name))
    console.log(`${room}/: ${doors.map((file) => basename(file)).join(", ")}`);
else
  console.log(
    `Nobody outside opens ${closed.length} of the doors: "npm run check:rooms -- --doors" names them.`,
  );

function checkImport({ from, to, line }: Import) {
  const complain = (what: string) => problems.push(`${from}:${line}  ${what}`);
  const [program = "", target = ""] = [from.split("/")[0], to.split("/")[0]];
  if (isTest(from)) return;
  if (!PROGRAMS[program]?.includes(target)) return complain(`${program}/ must not import ${target}/ (${to})`);
  if (program !== target || !ORDER[program]) return;

  checkWithin(from, to, complain);
  const [here, there] = [roomOf(from), roomOf(to)];
  if (!here || !there) return;
  if (here.place < 0)
    return complain("lies in no known room; give the room its place in scripts/checkRooms.ts");
  if (here.name === there.name) return;
  if (!WITHOUT_DOORS.includes(program) && dirname(to) !== `${program}/${there.name}`)
    complain(`${to} is private to ${there.name}/: import one of its doors`);
  if (there.place > here.place)
    complain(`${here.name}/ comes before ${there.name}/ and can't import it: let ${there.name}/ register`);
  if (program === "src" && CHAT.includes(here.name) && EDITORS.includes(there.name))
    complain(`${here.name}/ and ${there.name}/ know nothing of each other: register with a room below both`);
}

function checkWithin(from: string, to: string, complain: (what: string) => void) {
  for (const [room, order = []] of Object.entries(ORDER_WITHIN)) {
    const [here, there] = [from, to].map((file) =>
      file.startsWith(`${room}/`) ? order.indexOf(file.slice(room.length + 1).split("/")[0]!) : -1,
    ) as [number, number];
    if (here >= 0 && there > here)
      complain(`${order[here]}/ comes before ${order[there]}/ in ${room}/ and can't import it`);
  }
}

/** They may lie deeper in their rooms. The kit is there for rooms to come. */
function closedDoors(): string[] {
  const opened = new Set(
    imports.filter(({ from, to }) => roomOf(from)?.name !== roomOf(to)?.name).map(({ to }) => to),
  );
  return files.filter((file) => {
    const room = roomOf(file);
    const isDoor = room !== undefined && dirname(file) === `src/${room.name}`;
    return isDoor && room.name !== "ui" && !isTest(file) && !opened.has(file);
  });
}

function checkCycles() {
  const graph = new Map<string, string[]>();
  for (const { from, to, kind } of imports)
    if (kind === "static") graph.set(from, [...(graph.get(from) ?? []), to]);
  const done = new Set<string>();
  const path: string[] = [];
  const visit = (file: string) => {
    const at = path.indexOf(file);
    if (at >= 0) {
      problems.push(`import cycle: ${[...path.slice(at), file].join(" -> ")}`);
      return;
    }
    if (done.has(file)) return;
    path.push(file);
    for (const next of graph.get(file) ?? []) visit(next);
    path.pop();
    done.add(file);
  };
  for (const file of graph.keys()) visit(file);
}

/** Where people write a whole text, Escape or a press beside it asks before it costs them that. */
function checkDialogs() {
  for (const file of files.filter((one) => /^src\/(?!ui\/).*(?<!\.test)\.tsx$/.test(one))) {
    const source = readFileSync(join(root, file), "utf8");
    if (
      /<Textarea\b/.test(source) &&
      /<(?:Dialog|Sheet)Content\b/.test(source) &&
      !/useUnsavedQuestion/.test(source)
    )
      problems.push(`${file}: a dialog with a Textarea is a WritingDialog, or asks by useUnsavedQuestion()`);
  }
}

/** The room of a file; nothing for one that lies beside the rooms. */
function roomOf(file: string): { name: string; place: number } | undefined {
  const [program = "", ...folders] = file.split("/").slice(0, -1);
  const order = ORDER[program] ?? [];
  const [outer, inner] = [folders[0], folders.slice(0, 2).join("/")];
  if (!outer) return undefined;
  const name = order.includes(inner) ? inner : outer;
  return { name, place: order.indexOf(name) };
}

function isTest(file: string): boolean {
  return /\.test\.tsx?$/.test(file);
}

function importsOf(file: string): Import[] {
  const source = readFileSync(join(root, file), "utf8");
  const found: Import[] = [];
  const pattern =
    /^[ \t]*(?:import|export)\s+(type\s+)?(?:[\w*{}\s,$]+?\s+from\s+)?["']([^"']+)["']|\bimport\(\s*(?:\/\*.*?\*\/\s*)?["'`]([^"'`]+)["'`]/gm;
  for (const match of source.matchAll(pattern)) {
    const to = resolveImport(file, match[2] ?? match[3] ?? "");
    if (!to) continue;
    const line = source.slice(0, match.index).split("\n").length;
    found.push({ from: file, to, line, kind: match[3] ? "dynamic" : match[1] ? "type" : "static" });
  }
  return found;
}

/** The imported file below the root; nothing for a package. */
function resolveImport(file: string, specifier: string): string | undefined {
  const path = specifier.replace(/\?.*$/, "");
  if (path.startsWith("#")) return path.slice(1);
  if (!path.startsWith(".")) return undefined;
  const target = resolve(root, dirname(file), path);
  if (!existsSync(target)) problems.push(`${file}: imports ${specifier}, which does not exist`);
  return relative(root, target).split(sep).join("/");
}

function sourceFiles(folder: string): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && /\.(ts|tsx|mts|css)$/.test(entry.name))
    .map((entry) => relative(root, join(entry.parentPath, entry.name)).split(sep).join("/"));
}
