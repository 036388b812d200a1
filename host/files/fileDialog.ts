/*
 * Answers the file dialog's questions about the disk and turns the final choice into grants for
 * the page's owner. Browsing reads folders without asking the grants; access for the page comes
 * from choose. Starting folders and places are checked for existence, so the dialog opens on
 * something that can be shown.
 */
import { mkdir, readdir, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, dirname, isAbsolute, join, parse, sep } from "node:path";
import type {
  DialogPlace,
  DialogStart,
  FileDialogOperations,
  FolderEntry,
  FolderListing,
} from "#protocol/host/fileDialog.ts";
import { nameFromBytes } from "#protocol/diskNames.ts";
import { onDisk } from "../core/diskNames.ts";
import { HostFailure } from "../core/failure.ts";
import { isFolder } from "../core/files.ts";
import { findDropped } from "./findDropped.ts";
import type { Grants, Owner } from "./grants.ts";
import { userFolder } from "./userFolders.ts";

/** The host's side of the file dialog that the bridge's script draws. */
export function createFileDialog(
  grants: Grants,
  ownerOfPage: () => Promise<Owner>,
  agentFolders: string,
): Omit<FileDialogOperations, "allowForAgents"> {
  return {
    async open({ directory = "home", path = "", folder }): Promise<DialogStart> {
      // An explicit folder wins, then the folder of an absolute path, then the named user folder.
      // A bare file name only fills in fileName.
      const wanted = folder ?? (isAbsolute(path) ? dirname(path) : userFolder(directory));
      const places = await findPlaces(agentFolders);
      return {
        folder: await nearestFolder(wanted),
        fileName: basename(path),
        places,
        separator: sep,
      };
    },

    async list(folder): Promise<FolderListing> {
      // A relative path would be resolved against the host's own working directory.
      if (!isAbsolute(folder)) throw new HostFailure("ENOENT", "This is no whole path.");
      // Names are read as bytes because a name on disk need not be valid UTF-8, and decoding would
      // lose such bytes.
      const names = (await readdir(onDisk(folder), "buffer")).map(nameFromBytes);
      const entries = await Promise.all(names.map((name) => describe(folder, name)));
      const { root } = parse(folder);
      // The root is its own dirname, so without this comparison it would be listed as its own
      // parent.
      return {
        path: folder,
        parent: folder === root ? null : dirname(folder),
        entries: entries.filter((entry) => entry !== null),
      };
    },

    async lookUp(folder, name) {
      const path = join(folder, checkName(name));
      // A missing path is a normal answer here, with null for found, as when a new file is to be
      // saved.
      const found = await stat(onDisk(path)).catch(() => null);
      return { path, found: found && (found.isDirectory() ? "folder" : "file") };
    },

    findDropped: (folder) => findDropped(folder),

    async createFolder(parent, name) {
      const path = join(parent, checkName(name));
      await mkdir(path);
      return path;
    },

    async choose({ kind, paths }) {
      const owner = await ownerOfPage();
      for (const path of paths) {
        // Only opening a folder grants all of it. Anything else, including a save path where
        // nothing exists yet, is granted as a single file.
        const isWholeFolder = kind === "open" && (await isFolder(path));
        await (isWholeFolder ? grants.allowFolder(owner, path) : grants.allowFile(owner, path));
      }
    },

    refuse: async (folder) => void (await grants.refuseFolder(await ownerOfPage(), folder)),
  };
}

/** A folder that is missing was renamed and lies beside where it was, or came along into another home folder. */
async function nearestFolder(wanted: string): Promise<string> {
  // The search under the home folder happens only if the parent is missing, too. For
  // "/home/old/work/app" it tries "home/old/work/app", "old/work/app", "work/app" and "app" there,
  // so the longest match wins. Index 0 is the empty part before the first separator.
  const names = (await isFolder(dirname(wanted))) ? [] : wanted.split(sep);
  for (let index = 1; index < names.length; index++) {
    const moved = join(homedir(), ...names.slice(index));
    if (await isFolder(moved)) return moved;
  }
  // Climbs to the closest folder that exists. The loop ends at the root, whose dirname is itself,
  // and then the home folder serves.
  for (let folder = wanted; folder !== dirname(folder); folder = dirname(folder))
    if (await isFolder(folder)) return folder;
  return homedir();
}

function checkName(name: string): string {
  // "a/b" and "a/" differ from their basename, but "." and ".." equal theirs and need their own
  // tests, or join would leave the folder's entries.
  if (name === basename(name) && name !== "." && name !== "..") return name;
  throw new HostFailure("INVALID_NAME", "A name can't hold separators.");
}

/** An entry of a folder; nothing for what vanished, or what a broken link names. */
async function describe(folder: string, name: string): Promise<FolderEntry | null> {
  const found = await stat(onDisk(join(folder, name))).catch(() => null);
  if (!found) return null;
  // This hides the imported function of the same name for the rest of the body.
  const isFolder = found.isDirectory();
  return {
    name,
    isFolder,
    hidden: name.startsWith("."),
    size: isFolder ? 0 : found.size,
    modified: found.mtimeMs,
  };
}

async function findPlaces(agentFolders: string): Promise<DialogPlace[]> {
  const places: DialogPlace[] = [
    ...(["home", "desktop", "documents", "downloads"] as const).map((kind) => {
      const path = userFolder(kind);
      return { kind, name: basename(path), path };
    }),
    { kind: "norvane", name: "Norvane", path: agentFolders },
    ...(await findDrives()),
  ];
  // The checks run side by side, and filtering by index keeps the order of the places.
  const exist = await Promise.all(places.map(({ path }) => isFolder(path)));
  return places.filter((_, index) => exist[index]);
}

async function findDrives(): Promise<DialogPlace[]> {
  // The basename of a root such as "/" is empty, so the path itself becomes the name.
  const drive = (path: string): DialogPlace => ({ kind: "drive", name: basename(path) || path, path });
  if (process.platform === "win32") {
    // Each letter is offered, and findPlaces drops those without a drive.
    return Array.from("ABCDEFGHIJKLMNOPQRSTUVWXYZ", (letter) => drive(`${letter}:\\`));
  }
  // On Linux the mounts lie in a folder per user, whose name is taken from the home folder's last
  // part.
  const mounts = process.platform === "darwin" ? "/Volumes" : join("/media", basename(homedir()));
  // Without that folder there are simply no further drives.
  const names = await readdir(mounts).catch(() => []);
  return [drive("/"), ...names.map((name) => drive(join(mounts, name)))];
}
