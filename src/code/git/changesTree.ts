import { compareNames } from "#src/services/names.ts";
import { pathBelow } from "#src/services/paths.ts";
import type { StatusLetter } from "./fileStatus.ts";

export interface ChangedPath {
  /** The file's path, whole or below the root. */
  path: string;
  status: StatusLetter;
}

interface ChangedDirectory {
  type: "directory";
  /** The folder's path below the root. */
  id: string;
  /** The folder's name. Folders that hold nothing else stand in one row: "src/app". */
  name: string;
  children: ChangesNode[];
}

export interface ChangedFile extends ChangedPath {
  type: "file";
  id: string;
  name: string;
}

export type ChangesNode = ChangedDirectory | ChangedFile;
export type ChangesRow = ChangesNode & { depth: number };

/** Changed files in their folders. */
export function buildChangesTree(rootPath: string, files: readonly ChangedPath[]): ChangesNode[] {
  const top: ChangedDirectory = { type: "directory", id: "", name: "", children: [] };
  const directories = new Map([["", top]]);
  const directoryAt = (segments: readonly string[]): ChangedDirectory => {
    const id = segments.join("/");
    const known = directories.get(id);
    if (known) return known;
    const made: ChangedDirectory = { type: "directory", id, name: segments.at(-1)!, children: [] };
    directories.set(id, made);
    directoryAt(segments.slice(0, -1)).children.push(made);
    return made;
  };
  for (const { path, status } of files) {
    const segments = relativePath(rootPath, path).split("/").filter(Boolean);
    directoryAt(segments.slice(0, -1)).children.push({
      type: "file",
      id: path,
      path,
      name: segments.at(-1) ?? path,
      status,
    });
  }
  return arranged(top.children);
}

export function relativePath(rootPath: string, path: string): string {
  const start = `${rootPath.replace(/\/$/, "")}/`;
  // names may hold what parts folders on other systems, or end with a blank
  return path.startsWith(start) ? path.slice(start.length) : (pathBelow(rootPath, path) ?? path);
}

function arranged(nodes: readonly ChangesNode[]): ChangesNode[] {
  return nodes
    .map((node) => (node.type === "file" ? node : compacted(node)))
    .toSorted((one, other) =>
      one.type === other.type ? compareNames(one.name, other.name) : one.type === "directory" ? -1 : 1,
    );
}

function compacted({ type, id, name, children }: ChangedDirectory): ChangedDirectory {
  const [only, ...others] = children;
  if (only?.type === "directory" && others.length === 0)
    return compacted({ ...only, name: `${name}/${only.name}` });
  return { type, id, name, children: arranged(children) };
}

/** What shows of the tree, from top to bottom. */
export function flattenChangesTree(
  nodes: readonly ChangesNode[],
  collapsed: ReadonlySet<string>,
  depth = 0,
): ChangesRow[] {
  return nodes.flatMap((node) => [
    { ...node, depth },
    ...(node.type === "directory" && !collapsed.has(node.id)
      ? flattenChangesTree(node.children, collapsed, depth + 1)
      : []),
  ]);
}

export const filesBelow = (node: ChangesNode): ChangedFile[] =>
  node.type === "file" ? [node] : node.children.flatMap(filesBelow);

/** The folders that have to be open for the file to show, from the top down. */
export function directoriesAbove(nodes: readonly ChangesNode[], path: string): string[] {
  for (const node of nodes) {
    if (node.type === "file" || !filesBelow(node).some((file) => file.path === path)) continue;
    return [node.id, ...directoriesAbove(node.children, path)];
  }
  return [];
}
