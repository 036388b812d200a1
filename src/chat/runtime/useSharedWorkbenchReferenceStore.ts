import { create } from "zustand";
import { type SharedResource, SHARE_LIMITS } from "#protocol/api/sessionShare.ts";
import { type ById, without } from "#src/services/byId.ts";
import { registerStoreReset } from "#src/services/resets.ts";

/** Materials of a shared task to which the next message points. */
export type SharedWorkbenchReference = Pick<SharedResource, "id" | "title" | "kind">;

interface ReferenceState {
  referencesByScope: ById<readonly SharedWorkbenchReference[]>;
  /** Adds something to refer to; false for one that is there already, or one too many. */
  addReference(scope: string, reference: SharedWorkbenchReference): boolean;
  removeReference(scope: string, id: string): void;
  clearReferences(scope: string): void;
}

export const useSharedWorkbenchReferenceStore = create<ReferenceState>()((set, get) => {
  const of = (scope: string) => get().referencesByScope[scope] ?? [];
  const put = (scope: string, references: readonly SharedWorkbenchReference[]) =>
    set(({ referencesByScope }) => ({ referencesByScope: { ...referencesByScope, [scope]: references } }));
  return {
    referencesByScope: {},
    addReference(scope, reference) {
      const known = of(scope);
      if (known.length >= SHARE_LIMITS.references || known.some(({ id }) => id === reference.id))
        return false;
      put(scope, [...known, reference]);
      return true;
    },
    removeReference: (scope, id) =>
      put(
        scope,
        of(scope).filter((reference) => reference.id !== id),
      ),
    clearReferences: (scope) =>
      set(({ referencesByScope }) => ({ referencesByScope: without(referencesByScope, scope) })),
  };
});

registerStoreReset("shared-workbench-references", useSharedWorkbenchReferenceStore);

/** Names one person in one shared task; nothing while it isn't known who that is. */
export const buildSharedReferenceScope = (
  sessionId: string | null | undefined,
  shareId: string | null | undefined,
  userId: string | null | undefined,
): string | undefined =>
  sessionId && shareId && userId ? JSON.stringify([sessionId, shareId, userId]) : undefined;
