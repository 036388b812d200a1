import { create } from "zustand";
import { type ById, keepEntries } from "#src/services/byId.ts";
import { withTimeout } from "#src/services/flow.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction, registerStoreReset } from "#src/services/resets.ts";
import { SAVE_LIMIT_MS } from "./constants.ts";
import { buildTabKey } from "./tabs/tabKeys.ts";

/** Editors say here what they have not saved yet, so that nothing is thrown away behind their back. */

export interface UnsavedResource {
  /** The kind of resource, with the id as in the key of its tab. */
  type: string;
  id: string;
  title: string;
  /** The space with which the resource goes when that is deleted. */
  spaceId: string | null;
  status: SaveStatus;
  /** Saves the resource. Fails when something stays unsaved. */
  save(): Promise<void>;
  /** The text of a file, as it would be saved. */
  read?(): string;
  /** The person doesn't want the changes: none of them may come back by itself. */
  discard?(): Promise<void>;
}

export type SaveStatus = "dirty" | "saving" | "error";

export interface SaveResult {
  tabKey: string;
  isSaved: boolean;
}

const log = createLogger("UnsavedResources");
const useUnsavedStore = create<{ byTabKey: ById<UnsavedResource> }>()(() => ({ byTabKey: {} }));

export const tabKeyOf = ({ type, id }: Pick<UnsavedResource, "type" | "id">) => buildTabKey(type, id);

/** Reports a resource with unsaved work; called again whenever its title or status has changed. */
export function reportUnsaved(resource: UnsavedResource): void {
  useUnsavedStore.setState(({ byTabKey }) => ({
    byTabKey: { ...byTabKey, [tabKeyOf(resource)]: resource },
  }));
}

/** Notes that a resource is saved, and nothing of it can be lost any more. */
export function reportSaved(resource: Pick<UnsavedResource, "type" | "id">): void {
  const saved = tabKeyOf(resource);
  useUnsavedStore.setState(({ byTabKey }) => ({ byTabKey: keepEntries(byTabKey, (key) => key !== saved) }));
}

/** `isHeld` names others that show in the same tab. */
export const useSaveStatus = (
  tabKey: string,
  isHeld?: (resource: UnsavedResource) => boolean,
): SaveStatus | undefined =>
  useUnsavedStore(({ byTabKey }) => {
    const own = byTabKey[tabKey]?.status;
    if (own || !isHeld) return own;
    const held = Object.values(byTabKey).filter(isHeld);
    return (held.find(({ status }) => status === "error") ?? held[0])?.status;
  });

/** The resources that couldn't be saved when it was tried last. */
export function useUnsaveableResources(): UnsavedResource[] {
  const byTabKey = useUnsavedStore((state) => state.byTabKey);
  return Object.values(byTabKey).filter(({ status }) => status === "error");
}

export const isUnsaved = (tabKey: string): boolean => tabKey in useUnsavedStore.getState().byTabKey;

export const listUnsavedResources = (): UnsavedResource[] =>
  Object.values(useUnsavedStore.getState().byTabKey);

export const listUnsavedResourcesForSpace = (spaceId: string): UnsavedResource[] =>
  listUnsavedResources().filter((resource) => resource.spaceId === spaceId);

/** Saves a resource's unsaved work. Never fails. */
export async function saveResource(resource: UnsavedResource): Promise<SaveResult> {
  const tabKey = tabKeyOf(resource);
  try {
    const late = Symbol("late");
    if ((await withTimeout(resource.save(), SAVE_LIMIT_MS, late)) === late) throw new Error("took too long");
    return { tabKey, isSaved: true };
  } catch (error) {
    log.error(`"${tabKey}" was not saved:`, error);
    return { tabKey, isSaved: false };
  }
}

/** Discards a resource's unsaved work. Never fails. */
export async function discardResource(resource: UnsavedResource): Promise<void> {
  try {
    await withTimeout(resource.discard?.() ?? Promise.resolve(), SAVE_LIMIT_MS, undefined);
  } catch (error) {
    log.error(`"${tabKeyOf(resource)}" may come back:`, error);
  }
}

registerStoreReset("unsaved-resources", useUnsavedStore);
registerResetAction("unsaved-resources", "spaceGone", (spaceId) =>
  useUnsavedStore.setState(({ byTabKey }) => ({
    byTabKey: keepEntries(byTabKey, (_key, resource) => resource.spaceId !== spaceId),
  })),
);
