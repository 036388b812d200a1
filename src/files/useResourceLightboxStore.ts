import { create } from "zustand";
import type { ChatMessage } from "#src/chat/runtime/types.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { changeOnly } from "#src/services/changeOnly.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { lightboxResourcesOf } from "./lightbox/messageResources.ts";
import type { PreviewKind } from "./previewKinds.ts";

export { resourceFromAttachment } from "./lightbox/messageResources.ts";

/** One of the things that the lightbox shows, one after the other. */
export interface LightboxResource {
  /** The thing's id, unique among those that show. */
  id: string;
  kind: PreviewKind | "widget";
  /** The thing's address; empty for a widget that has only its code. */
  url: string;
  /** The thing's name, also that of the file as which it is saved. */
  name: string;
  mimeType?: string | undefined;
  /** The file's size in bytes. */
  size?: number | undefined;
  sourceMessageId?: string | undefined;
  /** The id of a stored file, whose addresses hold for a while only. */
  fileId?: string | undefined;
  widgetId?: string;
  format?: "svg" | "html" | "mermaid";
  /** What a widget is drawn from. */
  code?: string;
  /** A picture of a widget. */
  imageUrl?: string;
}

export interface ResourceLightboxState {
  isOpen: boolean;
  resources: readonly LightboxResource[];
  currentIndex: number;
  /** The conversation that holds the things, if one does. */
  sessionId: string | null;
  /** The number of this opening, one higher with each, so that late answers never change a later one. */
  generation: number;
  /** Whether it says which of the things shows, and where they come from. */
  showNavMeta: boolean;

  /** Shows these things in large; false for an empty list. */
  open(
    resources: readonly LightboxResource[],
    startIndex?: number,
    options?: { showNavMeta?: boolean; sessionId?: string | null },
  ): boolean;
  /** Opens a message's things with all that the conversation holds. False when this message has nothing to show. */
  openFromMessage(
    sessionId: string,
    messageId: string,
    hint?: { resourceId?: string | undefined; url?: string | undefined },
  ): boolean;
  /** What shows stays in sight. */
  replaceResources(
    resources: readonly LightboxResource[],
    generation: number,
    fallbackMessageId?: string,
  ): void;
  patchResourceUrl(messageId: string, url: string, generation: number): void;
  /** Takes a thing out, but never the last ones. */
  removeResource(messageId: string, generation: number): void;
  close(): void;
  next(): void;
  prev(): void;
  goTo(index: number): void;
}

const CLOSED = { isOpen: false, resources: [], currentIndex: 0, showNavMeta: true, sessionId: null };

export function createResourceLightboxStore(
  messagesOf: (sessionId: string) => readonly ChatMessage[] | undefined,
) {
  return create<ResourceLightboxState>()((set, get) => {
    const isCurrent = (generation: number) => get().isOpen && get().generation === generation;
    const change = (patch: Partial<ResourceLightboxState>) => set((state) => changeOnly(state, patch));
    const keepInSight = (resources: readonly LightboxResource[], messageId?: string) => {
      const shown = get().resources[get().currentIndex];
      set({ resources, currentIndex: findLightboxAnchorIndex(resources, messageId, shown) });
    };
    const step = (by: 1 | -1) => {
      const { resources, currentIndex } = get();
      if (resources.length < 2) return;
      set({ currentIndex: (currentIndex + by + resources.length) % resources.length });
    };

    return {
      ...CLOSED,
      generation: 0,

      open(resources, startIndex = 0, { showNavMeta = true, sessionId = null } = {}) {
        if (resources.length === 0) return false;
        const currentIndex = within(startIndex, resources);
        const generation = get().generation + 1;
        set({ isOpen: true, resources, currentIndex, showNavMeta, sessionId, generation });
        return true;
      },
      openFromMessage(sessionId, messageId, { resourceId, url } = {}) {
        const resources = (messagesOf(sessionId) ?? []).flatMap(lightboxResourcesOf);
        const isPressed = ({ sourceMessageId, ...resource }: LightboxResource) =>
          sourceMessageId === messageId &&
          (resourceId !== undefined ? resource.id === resourceId : resource.url === url);
        const first = resources.findIndex(({ sourceMessageId }) => sourceMessageId === messageId);
        if (first < 0) return false;
        const pressed = resources.findIndex(isPressed);
        return get().open(resources, pressed < 0 ? first : pressed, { sessionId });
      },
      replaceResources(resources, generation, fallbackMessageId) {
        if (isCurrent(generation) && resources.length > 0) keepInSight(resources, fallbackMessageId);
      },
      patchResourceUrl(messageId, url, generation) {
        const isOld = (resource: LightboxResource) =>
          resource.sourceMessageId === messageId && resource.url !== url;
        const { resources } = get();
        if (!isCurrent(generation) || !url || !resources.some(isOld)) return;
        set({ resources: resources.map((resource) => (isOld(resource) ? { ...resource, url } : resource)) });
      },
      removeResource(messageId, generation) {
        const { resources } = get();
        const kept = resources.filter(({ sourceMessageId }) => sourceMessageId !== messageId);
        if (isCurrent(generation) && kept.length > 0 && kept.length < resources.length) keepInSight(kept);
      },
      close: () => change(CLOSED),
      next: () => step(1),
      prev: () => step(-1),
      goTo(index) {
        const { resources } = get();
        if (resources.length > 0) change({ currentIndex: within(index, resources) });
      },
    };
  });
}

/** One preview for the whole window, which shows files, pictures and diagrams from wherever they are pressed. */
export const useResourceLightboxStore = createResourceLightboxStore(
  (sessionId) => useChatStore.getState().messagesBySessionId[sessionId],
);

registerResetAction("lightbox", "reset", () => useResourceLightboxStore.getState().close());

/** Where the view goes on in another list: with the same message, the same thing, or else the message named. */
function findLightboxAnchorIndex(
  resources: readonly LightboxResource[],
  fallbackMessageId?: string,
  anchor?: LightboxResource,
): number {
  const isFrom = (messageId: string | undefined) => (resource: LightboxResource) =>
    messageId !== undefined && resource.sourceMessageId === messageId;
  const places = [
    resources.findIndex(isFrom(anchor?.sourceMessageId)),
    resources.findIndex(({ id }) => id === anchor?.id),
    resources.findIndex(({ url }) => url === anchor?.url),
    resources.findIndex(isFrom(fallbackMessageId)),
  ];
  return places.find((place) => place >= 0) ?? 0;
}

const within = (index: number, list: readonly unknown[]) => Math.max(0, Math.min(index, list.length - 1));
