/*
 * Offers switches for the grid, for snapping to it and for snapping to guides. The values come
 * from the store's editorConfig, and an entry writes back the opposite of the value it was drawn
 * with, so nothing is kept here.
 */
import { Grid3x3 } from "lucide-react";
import { useTranslation } from "react-i18next";
import { IconButton } from "#src/ui/button.tsx";
import { Menu, MenuContent, MenuTrigger } from "#src/ui/menu.tsx";
import { MenuEntries } from "#src/ui/menuEntries.tsx";
import { useDeck, useSlideEditorStore } from "../../store/deckScope.tsx";

/** What helps to place things, and what stands in the way of whoever places them freely. */
export function GuidesMenu() {
  const { t } = useTranslation("kivslide");
  const { store } = useDeck();
  const { showGrid, snapToGrid, snapToGuides } = useSlideEditorStore((deck) => deck.editorConfig);
  // Taken without subscribing, as it is only called and not shown. Each call names just the one
  // setting that changes.
  const change = store.getState().updateEditorConfig;
  // The labels tell what a press will do, not what is the case: with showGrid true the first entry
  // offers to hide the grid. The button looks pressed for the grid alone, whatever the two snaps
  // are, and snapping to the grid can be switched while the grid is hidden.
  return (
    <Menu>
      <MenuTrigger>
        <IconButton size="small" label={t("canvas.guides", "网格与参考线")} pressed={showGrid}>
          <Grid3x3 size={14} />
        </IconButton>
      </MenuTrigger>
      <MenuContent side="top" align="end">
        <MenuEntries
          entries={[
            {
              label: showGrid ? t("align.hideGrid", "隐藏网格") : t("align.showGrid", "显示网格"),
              onSelect: () => change({ showGrid: !showGrid }),
            },
            {
              label: snapToGrid
                ? t("align.disableGridSnap", "关闭网格吸附")
                : t("align.enableGridSnap", "开启网格吸附"),
              onSelect: () => change({ snapToGrid: !snapToGrid }),
            },
            {
              label: snapToGuides
                ? t("align.disableSmartGuides", "关闭智能参考线吸附")
                : t("align.enableSmartGuides", "开启智能参考线吸附"),
              onSelect: () => change({ snapToGuides: !snapToGuides }),
            },
          ]}
        />
      </MenuContent>
    </Menu>
  );
}
