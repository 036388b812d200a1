// Holds the layout of the sources: rooms, their doors and floors, and no import cycles. Runs with the linter.
//
// A room is a folder below src/ (chat/ and tables/ hold several). The files that lie directly in it are its
// doors: other rooms import these and nothing deeper. A room imports its own floor and those below; an
// import() at the moment of use may go anywhere.
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { dirname, join, relative, resolve, sep } from "node:path";

const FLOORS = [
  ["bridge", "services", "ui", "locales"],
  ["accounts", "realtime"],
  ["shell", "spaces"],
  [
    "chat/runtime",
    "chat/view",
    "chat/composer",
    "chat/sessions",
    "tables/data",
    "tables/grid",
    "docs",
    "slides",
    "code",
    "browser",
    "agents",
    "im",
    "settings",
    "notifications",
    "organization",
  ],
  ["boot"],
];

/** The three programs and their vocabulary: who may import whom. Tests and scripts may import all. */
const PROGRAMS: Record<string, string[]> = {
  src: ["src", "protocol"],
  host: ["host", "protocol"],
  backend: ["backend", "protocol"],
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

if (problems.length > 0) {
  console.error(problems.join("\n"));
  console.error(`\n${problems.length} problem(s) in the layout of the sources.`);
  process.exit(1);
}
console.log(`Rooms, doors and floors hold (${files.length} files, ${imports.length} imports).`);

function checkImport({ from, to, line, kind }: Import) {
  const complain = (what: string) => problems.push(`${from}:${line}  ${what}`);
  const [program = "", target = ""] = [from.split("/")[0], to.split("/")[0]];
  if (isTest(from)) return;
  if (!PROGRAMS[program]?.includes(target)) return complain(`${program}/ must not import ${target}/ (${to})`);
  if (program !== "src" || target !== "src") return;

  const [here, there] = [roomOf(from), roomOf(to)];
  if (!here) return complain("lies in no known room; add the room to scripts/checkRooms.ts");
  if (!there || here.name === there.name) return;
  if (!isDoor(to, there.name)) complain(`${to} is private to ${there.name}/: import one of its doors`);
  if (there.floor > here.floor && kind !== "dynamic")
    complain(
      `${here.name}/ lies below ${there.name}/: let the upper room register, or import() at the moment of use`,
    );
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

function roomOf(file: string): { name: string; floor: number } | undefined {
  const parts = file.split("/").slice(1, -1);
  for (const name of [parts.slice(0, 2).join("/"), parts[0] ?? ""]) {
    const floor = FLOORS.findIndex((rooms) => rooms.includes(name));
    if (floor >= 0) return { name, floor };
  }
}

function isDoor(file: string, room: string): boolean {
  return dirname(file) === `src/${room}`;
}

function isTest(file: string): boolean {
  return /\.test\.tsx?$/.test(file);
}

function importsOf(file: string): Import[] {
  const source = readFileSync(join(root, file), "utf8");
  const found: Import[] = [];
  const pattern =
    /^[ \t]*(?:import|export)\s+(type\s+)?(?:[\w*{}\s,$]+?\s+from\s+)?["']([^"']+)["']|\bimport\(\s*["']([^"']+)["']\s*\)/gm;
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
