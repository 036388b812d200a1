import { create } from "zustand";
import { registerStoreReset } from "#src/services/resets.ts";

interface SceneState {
  /** Scenes that stay drawn while another one shows, so that going back is instant. */
  hotSceneKeys: readonly string[];
  removeFromHot(sceneKey: string): void;
}

export const spaceSceneKey = (spaceId: string) => `space:${spaceId}`;

export const useSpaceSceneStore = create<SceneState>()((set) => ({
  hotSceneKeys: [],
  removeFromHot: (sceneKey) =>
    set((state) =>
      state.hotSceneKeys.includes(sceneKey)
        ? { hotSceneKeys: state.hotSceneKeys.filter((key) => key !== sceneKey) }
        : state,
    ),
}));

registerStoreReset("space-scenes", useSpaceSceneStore);
