import { create } from "zustand";
import type { Unsubscribe } from "#protocol/host/envelope.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { latestOnly } from "#src/services/flow.ts";
import i18n from "#src/services/i18n.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { useSpaceViewPrefsStore } from "#src/shell/useSpaceViewPrefsStore.ts";
import { useUIStore } from "#src/shell/useUIStore.ts";
import { toast } from "#src/ui/toast.tsx";
import { tellProjectGone } from "./useProjectStore.ts";
import { type SpaceRecord, useSpaceStore, workspacesOf } from "./useSpaceStore.ts";

const KINDS = ["workspace", "im-group", "dm", "team"] as const;
export type SpaceSelectionKind = (typeof KINDS)[number];

interface SpaceListState {
  /** A kind and an id, see `parseSpaceSelectionId`. */
  selectedSpaceId: string | null;
  /** Selects a space; false when there is no such one. */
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
    useSpaceStore.getState().selectSpace(space);
    const isWorkspace = space.type === "workspace";
    set({ selectedSpaceId: buildSpaceSelectionId(isWorkspace ? "workspace" : "team", space.id) });
    if (isWorkspace && !space.project_id)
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

const buildSpaceSelectionId = (kind: SpaceSelectionKind, rawId: string) => `${kind}:${rawId}`;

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

type Replacement = (goneSpaceId: string, nextSpaceId: string) => void;
const replacements = new Set<Replacement>();

/** Told when somebody's space has gone and they go on in another one, before anything of the old one is dropped. */
export function onSpaceReplaced(listener: Replacement): Unsubscribe {
  replacements.add(listener);
  return () => replacements.delete(listener);
}

registerResetAction("space-selection", "spaceGone", (spaceId) => {
  const { selectedSpace: gone, spaces, selectSpace } = useSpaceStore.getState();
  const { selectedSpaceId, selectSpaceBySpaceId } = useSpaceListStore.getState();
  if (selectedSpaceId && parseSpaceSelectionId(selectedSpaceId).rawId === spaceId)
    useSpaceListStore.setState({ selectedSpaceId: null });
  if (gone?.id !== spaceId) return;

  if (gone.type === "team_space") tellProjectGone(gone);
  else toast.info(i18n.t("space:gone", { name: gone.name, defaultValue: "工作空间「{{name}}」已删除" }));
  const next = entryWorkspace(spaces, gone.organization_id);
  if (!next) return selectSpace(null);
  for (const listener of replacements) listener(spaceId, next.id);
  selectSpaceBySpaceId(next.id);
});
