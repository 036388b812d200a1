import { norvane } from "#src/bridge/host.ts";
import { createLogger } from "#src/services/log.ts";
import { staleFolders } from "../tree/useFolderTree.ts";
import { watchFolders } from "../watch.ts";
import { buildFileIndex, type FileIndex } from "./match.ts";

const log = createLogger("QuickOpen");

interface IndexState {
  /** The last one, until the next is there. */
  index?: FileIndex;
  building?: Promise<void> | undefined;
  /** Whether files have come or gone since the index was built. */
  isStale: boolean;
  listeners: Set<() => void>;
  endWatching: () => void;
}

const states = new Map<string, IndexState>();

/**
 * Keeps the list of all files below a folder until the answered function is called; whoever else needs it shares it.
 */
export function holdFileIndex(rootPath: string, onChange: () => void): () => void {
  const state = states.get(rootPath) ?? begin(rootPath);
  // the same function may come twice
  const listener = () => onChange();
  state.listeners.add(listener);
  void freshenFileIndex(rootPath);
  return () => {
    state.listeners.delete(listener);
    if (state.listeners.size > 0) return;
    state.endWatching();
    states.delete(rootPath);
  };
}

/** The last one that is complete, also while a newer one is on its way. */
export const fileIndexOf = (rootPath: string): FileIndex | undefined => states.get(rootPath)?.index;

/** Brings the list of files up to date before somebody searches: what has changed is read only for them. */
export async function freshenFileIndex(rootPath: string): Promise<void> {
  const state = states.get(rootPath);
  if (!state || (state.index && !state.isStale)) return;
  state.building ??= build(rootPath, state).finally(() => (state.building = undefined));
  await state.building;
}

function begin(rootPath: string): IndexState {
  const state: IndexState = { isStale: false, listeners: new Set(), endWatching: () => undefined };
  states.set(rootPath, state);
  state.endWatching = watchFolders([{ id: rootPath, rootPath }], (_id, changes) => {
    if (staleFolders(changes)?.size !== 0) state.isStale = true;
  });
  return state;
}

async function build(rootPath: string, state: IndexState): Promise<void> {
  state.isStale = false;
  const files = await listFiles(rootPath);
  if (files === undefined) state.isStale = true;
  // without an answer nothing is found, and the next one who searches asks again
  else state.index = buildFileIndex(files);
  state.index ??= buildFileIndex("");
  for (const listener of state.listeners) listener();
}

async function listFiles(rootPath: string): Promise<string | undefined> {
  try {
    const answer = await norvane()?.fileSystem?.listFiles?.(rootPath);
    if (answer?.success) return answer.files;
    log.warn("the files can't be listed:", answer?.error);
  } catch (error) {
    log.warn("the files can't be listed:", error);
  }
  return undefined;
}
