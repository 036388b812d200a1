import { createLogger } from "#src/services/log.ts";

/** Editors say here what they have not saved yet, so that nothing is thrown away behind their back. */

export interface UnsavedResource {
  type: string;
  id: string;
  title: string;
}

interface Editor {
  listUnsaved(spaceId: string): UnsavedResource[];
  /** Saves the resource, or settles once the user has decided otherwise. */
  settle(resource: UnsavedResource): Promise<void>;
}

const log = createLogger("UnsavedResources");
const editors = new Map<string, Editor>();

/** One editor a resource type; returns the function that takes it away again. */
export function registerEditor(type: string, editor: Editor): () => void {
  editors.set(type, editor);
  return () => editors.get(type) === editor && editors.delete(type);
}

export function listUnsavedResourcesForSpace(spaceId: string): UnsavedResource[] {
  return [...editors.values()].flatMap((editor) => editor.listUnsaved(spaceId));
}

/** Settles when every resource has been dealt with, saved or not. */
export async function handleUnsavedResources(resources: UnsavedResource[]): Promise<void> {
  for (const resource of resources) {
    try {
      await editors.get(resource.type)?.settle(resource);
    } catch (error) {
      log.error(`${resource.type} "${resource.id}" was not saved:`, error);
    }
  }
}
