import type { SlideImageElement } from "#protocol/slides/model.ts";
import { createLogger } from "#src/services/log.ts";
import { useSlideEditorStore } from "../store/deckScope.tsx";
import type { SlideEditorStore } from "../store/state.ts";

const log = createLogger("KivSlide");

interface DeckStore {
  getState(): SlideEditorStore;
  setState(changes: Partial<SlideEditorStore>): void;
}

const isPending = (element: object): element is SlideImageElement => {
  const { type, offlinePendingUpload, src } = element as Partial<SlideImageElement>;
  return type === "image" && offlinePendingUpload === true && src?.startsWith("data:") === true;
};

/**
 * Uploads the pictures that stand in the deck with all their bytes, one after the other, and puts their addresses in their
 * place. `upload` may answer nothing; then that picture stays as it is. Never fails.
 */
export async function reuploadOfflineImages(
  upload: (file: File) => Promise<string | undefined>,
  onUploaded?: () => void,
  store: DeckStore = useSlideEditorStore,
): Promise<{ success: number; total: number }> {
  const pending = store.getState().presentation?.pages.flatMap(({ elements }) => elements.filter(isPending));
  let success = 0;
  for (const { id, src } of pending ?? []) {
    try {
      const address = await upload(fileFrom(src));
      if (!address) continue;
      replace(store, id, address);
      success++;
    } catch (error) {
      log.warn("a picture stays in the deck with its bytes:", error);
    }
  }
  if (success > 0) onUploaded?.();
  return { success, total: pending?.length ?? 0 };
}

/** Puts a stored picture in the place of one that waited, which may have been deleted or uploaded meanwhile. */
function replace({ getState, setState }: DeckStore, id: string, src: string): void {
  const { presentation } = getState();
  if (!presentation?.pages.some(({ elements }) => elements.some((each) => each.id === id && isPending(each))))
    return;
  const pages = presentation.pages.map((page) => {
    if (!page.elements.some((each) => each.id === id && isPending(each))) return page;
    const elements = page.elements.map((each) => {
      if (each.id !== id || !isPending(each)) return each;
      const { offlinePendingUpload: _before, ...uploaded } = each;
      return { ...uploaded, src };
    });
    return { ...page, elements };
  });
  setState({
    presentation: { ...presentation, pages },
    isDirty: true,
    saveStatus: "unsaved",
    saveError: null,
  });
}

function fileFrom(uri: string): File {
  const comma = uri.indexOf(",");
  if (comma < 0) throw new Error("Invalid data URI: missing comma separator");
  const header = uri.slice(0, comma);
  if (!header.includes("base64")) throw new Error("Only base64 data URIs are supported for re-upload");
  const type = /^data:([^;,]+)/.exec(header)?.[1] ?? "image/png";
  const bytes = Uint8Array.from(atob(uri.slice(comma + 1)), (sign) => sign.charCodeAt(0));
  return new File([bytes], `reupload-${Date.now()}.${type.split("/")[1] || "png"}`, { type });
}
