import { createElement } from "react";
import { fold, termsOf } from "#protocol/search/terms.ts";
import { norvane } from "#src/bridge/host.ts";
import { FileIcon } from "#src/files/fileIcon.tsx";
import { openLocalFileInSpace } from "#src/opening/localFiles.ts";
import type { SearchHit } from "#src/shell/searchSources.ts";
import { resolveSpaceWorkingDir, useSpaceStore } from "#src/spaces/useSpaceStore.ts";

const MOST_FOUND = 20;
/** Long enough for a few words, too short for somebody to miss a new file. */
const LIST_LASTS_MS = 15_000;

let lastList: { folder: string; readAt: number; files: Promise<readonly string[]> } | undefined;

/** Files of the open workspace's folder, for the search of the window: first those whose own name has the words. */
export async function findFiles(words: string, signal: AbortSignal): Promise<SearchHit[]> {
  const spaceId = useSpaceStore.getState().selectedSpace?.id;
  const folder = spaceId && resolveSpaceWorkingDir(spaceId);
  if (!folder) return [];
  const files = await listFiles(folder);
  if (signal.aborted) return [];
  return bestOf(files, termsOf(words)).map((path) => {
    const name = path.slice(path.lastIndexOf("/") + 1);
    return {
      id: path,
      title: name,
      detail: path.slice(0, -name.length - 1),
      icon: createElement(FileIcon, { name }),
      open: () => void openLocalFileInSpace(spaceId, `${folder.replace(/[/\\]$/, "")}/${path}`),
    };
  });
}

/** The file that fits best: all words stand in its path, and the last one in the name. */
export function bestOf(files: readonly string[], terms: readonly string[]): string[] {
  const last = terms.at(-1);
  if (last === undefined) return [];
  const found = files.flatMap((path) => {
    const folded = fold(path);
    if (!terms.every((term) => folded.includes(term))) return [];
    const place = folded.indexOf(last, folded.lastIndexOf("/") + 1) - folded.lastIndexOf("/") - 1;
    return place >= 0 ? [{ path, rank: Math.min(place, 1) * 1_000 + path.length }] : [];
  });
  return found
    .toSorted((one, other) => one.rank - other.rank)
    .slice(0, MOST_FOUND)
    .map(({ path }) => path);
}

function listFiles(folder: string): Promise<readonly string[]> {
  if (lastList?.folder === folder && Math.abs(Date.now() - lastList.readAt) < LIST_LASTS_MS)
    return lastList.files;
  const files = readList(folder);
  lastList = { folder, readAt: Date.now(), files };
  return files;
}

async function readList(folder: string): Promise<readonly string[]> {
  const answer = await norvane()?.fileSystem?.listFiles?.(folder);
  return answer?.success ? answer.files.split("\0").filter(Boolean) : [];
}
