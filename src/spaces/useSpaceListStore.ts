import { create } from "zustand";
import { accounts } from "#src/services/accountsPort.ts";
import { latestOnly } from "#src/services/flow.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { useSpaceViewPrefsStore } from "#src/shell/useSpaceViewPrefsStore.ts";
import { useUIStore } from "#src/shell/useUIStore.ts";
import { conversations } from "./conversationsPort.ts";
import { type SpaceRecord, useSpaceStore, workspacesOf } from "./useSpaceStore.ts";

const KINDS = ["workspace", "im-group", "dm", "team"] as const;
export type SpaceSelectionKind = (typeof KINDS)[number];

interface SpaceListState {
  /** A kind and an id, see `parseSpaceSelectionId`. */
  selectedSpaceId: string | null;
  /** False when there is no such space. */
  selectSpaceBySpaceId(spaceId: string): boolean;
  /** Brings the workbench into an organisation: into the workspace last used there, else its default one. */
  followOrganization(organizationId: string | null): Promise<void>;
  /** The second half of it, for spaces that came late. Leaves alone whoever is somewhere already. */
  enterOrganization(organizationId: string): void;
}

const followings = latestOnly();

/** What the navigation has selected. */
export const useSpaceListStore = create<SpaceListState>()((set, get) => ({
  selectedSpaceId: null,

  selectSpaceBySpaceId(spaceId) {
    const space = useSpaceStore.getState().spaces.find(({ id }) => id === spaceId);
    if (!space) return false;
    useUIStore.getState().closeMemo();
    const im = conversations();
    im?.setCurrentConversation(null);
    im?.closeIM();
    useSpaceStore.getState().selectSpace(space);
    set({ selectedSpaceId: buildSpaceSelectionId("workspace", space.id) });
    useSpaceViewPrefsStore.getState().rememberWorkspace(space.organization_id, space.id);
    accounts().spaceSelected(space.organization_id);
    return true;
  },

  async followOrganization(organizationId) {
    const isLatest = followings.start();
    const { selectedSpace, loadSpaces, selectSpace } = useSpaceStore.getState();
    if (selectedSpace?.organization_id !== organizationId) {
      if (selectedSpace) selectSpace(null);
      set({ selectedSpaceId: null });
    }
    if (!organizationId) return;

    await loadSpaces(organizationId);
    if (isLatest()) get().enterOrganization(organizationId);
  },

  enterOrganization(organizationId) {
    const { spaces, selectedSpace } = useSpaceStore.getState();
    const target = entryWorkspace(spaces, organizationId);
    if (target && !selectedSpace && !get().selectedSpaceId) get().selectSpaceBySpaceId(target.id);
  },
}));

export const buildSpaceSelectionId = (kind: SpaceSelectionKind, rawId: string) => `${kind}:${rawId}`;

/** A text that names no kind is the id of a workspace. */
export function parseSpaceSelectionId(selectionId: string): { kind: SpaceSelectionKind; rawId: string } {
  const kind = KINDS.find((candidate) => selectionId.startsWith(`${candidate}:`));
  return kind
    ? { kind, rawId: selectionId.slice(kind.length + 1) }
    : { kind: "workspace", rawId: selectionId };
}

/** Where the workbench enters an organisation. */
export function entryWorkspace(
  spaces: readonly SpaceRecord[],
  organizationId: string,
): SpaceRecord | undefined {
  const candidates = workspacesOf(spaces, organizationId);
  const lastUsed = useSpaceViewPrefsStore.getState().getLastUsedWorkspaceId(organizationId);
  return (
    candidates.find(({ id }) => id === lastUsed) ??
    candidates.find(({ is_default }) => is_default) ??
    candidates[0]
  );
}

/** Whoever stood in a space that has gone goes on in another one. */
registerResetAction("space-selection", "spaceGone", (spaceId) => {
  const { selectedSpaceId, enterOrganization } = useSpaceListStore.getState();
  if (selectedSpaceId !== buildSpaceSelectionId("workspace", spaceId)) return;
  useSpaceListStore.setState({ selectedSpaceId: null });
  const organizationId = accounts().organizationId();
  if (organizationId) enterOrganization(organizationId);
});
