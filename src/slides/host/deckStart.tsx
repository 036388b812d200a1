/*
 * Floats a small bar over the canvas while the deck consists of one bare page, to choose the page
 * size, open a file or ask the agent. Whether the deck is blank is worked out from the store, so
 * the bar leaves with the first element and returns if the deck becomes bare again.
 */
import { FolderOpen, Sparkles } from "lucide-react";
import { useTranslation } from "react-i18next";
import { SLIDE_PRESET_SIZES, type SlidePreset } from "#protocol/slides/model.ts";
import { Button } from "#src/ui/button.tsx";
import { SegmentedControl } from "#src/ui/segmented.tsx";
import { useDeckFiles } from "../exchange/useDeckFiles.ts";
import { useDeck, useSlideEditorStore } from "../store/deckScope.tsx";

/** How a deck can begin, for as long as there is nothing in it. */
export function DeckStart({ onAskAgent }: { onAskAgent: (() => void) | undefined }) {
  const { t } = useTranslation("kivslide");
  const { store } = useDeck();
  const { openFile } = useDeckFiles();
  const preset = useSlideEditorStore((deck) => deck.presentation?.preset);
  const isBlank = useSlideEditorStore(({ presentation }) => {
    const [page, second] = presentation?.pages ?? [];
    // A bare page has two properties, elements among them, so { id, elements: [] } passes. A third
    // property counts as content even if its value is undefined, as Object.keys lists it too.
    // Without a presentation there is no page, and the bar stays hidden.
    return page !== undefined && !second && Object.keys(page).length === 2 && page.elements.length === 0;
  });
  if (!isBlank) return null;
  const sizes: Partial<Record<SlidePreset, string>> = {
    "16:9": "16:9",
    "4:3": "4:3",
    xiaohongshu: t("preset.xiaohongshu"),
    poster: t("preset.poster"),
  };
  const resize = (next: SlidePreset) => {
    const { width: canvasWidth, height: canvasHeight } = SLIDE_PRESET_SIZES[next];
    // Preset and canvas size go into one update, so the store never holds the one without the
    // other. The zoom follows, when the new size is already stored.
    store.getState().updatePresentationMeta({ preset: next, canvasWidth, canvasHeight });
    store.getState().zoomToFit();
  };
  return (
    <div
      data-canvas-ui="true"
      className="absolute top-3 left-3 z-10 flex max-w-[calc(100%-1.5rem)] flex-wrap items-center gap-2 rounded-card border border-line bg-raised p-1 shadow-raised"
    >
      <SegmentedControl
        aria-label={t("start.size", "页面大小")}
        value={preset ?? "16:9"}
        onValueChange={(next) => resize(next as SlidePreset)}
        options={Object.entries(sizes).map(([value, label]) => ({ value, label }))}
      />
      <Button variant="quiet" icon={<FolderOpen size={14} />} onClick={openFile}>
        {t("start.openFile", "打开文件")}
      </Button>
      {onAskAgent && (
        <Button variant="quiet" icon={<Sparkles size={14} />} onClick={onAskAgent}>
          {t("requestAgent.action", "让 Agent 帮忙")}
        </Button>
      )}
    </div>
  );
}
