/*
 * Lays out the column at the right of the page: tabs above, layers below, zoom and switches at the
 * foot. Two states decide its form, the active tab and whether the layers are shown; when both are
 * off, a narrow strip of buttons takes its place. In a narrow pane the open column lies over the
 * page, and pressing the canvas folds it again. Tab changes go through `choose`, which also ends
 * editing when the edit tab is left.
 */
import { Layers, PanelRightClose } from "lucide-react";
import { useEffect, useEffectEvent, useState } from "react";
import { useTranslation } from "react-i18next";
import { IconButton } from "#src/ui/button.tsx";
import { CapsuleButton } from "#src/ui/capsules.tsx";
import { cx } from "#src/ui/className.ts";
import { LowerPanel } from "#src/ui/lowerPanel.tsx";
import { ScrollArea } from "#src/ui/scrollArea.tsx";
import { Tab, TabList, TabPanel, Tabs } from "#src/ui/tabs.tsx";
import { Tooltip } from "#src/ui/tooltip.tsx";
import { canvasToolsOf } from "../../canvas/canvasTools.ts";
import type { SlideCanvasProps } from "../../canvas/slideCanvas.tsx";
import { useDeck } from "../../store/deckScope.tsx";
import { LayersContainer } from "./layersContainer.tsx";
import { type SidebarTabId, useSidebarTabs } from "./sidebarTabs.tsx";
import { GuidesMenu } from "./guidesMenu.tsx";
import { ZoomControls } from "./zoomControls.tsx";

export interface SlideSidebarProps extends Pick<SlideCanvasProps, "onUploadImage" | "onImageError"> {
  /** Whether the sidebar begins folded, and lies over the page when it is opened. */
  isNarrow: boolean;
}

/**
 * The height is given only while a tab is open above; without one, the layers fill the column. The
 * minimum applies in both cases.
 */
const [LAYERS_HEIGHT, LAYERS_MIN_HEIGHT] = [220, 180];

/** What changes the deck, one tab for each purpose, and the layers of the page below. Folded, a strip of signs stays. */
export function SlideSidebar({ isNarrow, ...images }: SlideSidebarProps) {
  const { t } = useTranslation("kivslide");
  const deck = useDeck();
  const { store } = deck;
  const tabs = useSidebarTabs(images);
  // Null means that no tab is open. The first tab is picked once, when the sidebar mounts: "edit"
  // for a page with elements, "insert" for an empty or missing one. `SlideEditorView` mounts it
  // anew when the pane turns narrow or wide.
  const [activeTab, setActiveTab] = useState<SidebarTabId | null>(() =>
    isNarrow ? null : store.getState().currentPage()?.elements.length ? "edit" : "insert",
  );
  const [hasLayers, setLayers] = useState(!isNarrow);
  const active = tabs.find(({ id }) => id === activeTab);

  const choose = (next: SidebarTabId | null) => {
    // Covers folding as well, since null differs from "edit". Going from "edit" to "edit" leaves
    // the editing alone.
    if (activeTab === "edit" && next !== "edit") store.getState().setEditing(null);
    setActiveTab(next);
  };
  const fold = () => {
    // Goes through `choose` and not through the setter, so that editing ends along with the tab.
    choose(null);
    setLayers(false);
  };

  // False in a wide pane, where the column stands beside the page and no listener is needed.
  const isInTheWay = isNarrow && (active !== undefined || hasLayers);
  // An effect event sees the latest state, so `fold` knows the current tab without the listener
  // being attached again at each change.
  const makeRoom = useEffectEvent(() => {
    // While an element is being edited, a press on the canvas leaves the panel open.
    if (store.getState().editingElementId === null) fold();
  });
  useEffect(() => {
    if (!isInTheWay) return undefined;
    // whoever turns to the page wants to see all of it
    const canvas = canvasToolsOf(deck).viewport();
    // Kept in a constant because removing a listener takes the same function that was added.
    const hear = () => makeRoom();
    canvas.addEventListener("pointerdown", hear);
    return () => canvas.removeEventListener("pointerdown", hear);
  }, [deck, isInTheWay]);

  // Comes after all hooks, as they must run in the folded form too. The strip is as wide as the
  // box that holds the panel's place in a narrow pane (`w-10`), so opening it shifts nothing; the
  // two widths must change together.
  if (!active && !hasLayers)
    return (
      <aside className="flex w-10 shrink-0 flex-col items-center gap-1 overflow-x-hidden overflow-y-auto border-l border-line py-1.5">
        {tabs.map(({ id, label, icon }) => (
          <Tooltip key={id} content={label} side="left">
            <CapsuleButton aria-label={label} onClick={() => choose(id)}>
              {icon}
            </CapsuleButton>
          </Tooltip>
        ))}
        <Tooltip content={t("tab.layers", "图层")} side="left">
          <CapsuleButton aria-label={t("tab.layers", "图层")} onClick={() => setLayers(true)}>
            <Layers size={16} />
          </CapsuleButton>
        </Tooltip>
        <span className="flex-1" />
        <ZoomControls isUpright />
      </aside>
    );
  // When narrow, it is positioned against the nearest positioned ancestor and takes no room in the
  // row; the wrapper at the end keeps that room.
  const panel = (
    <aside
      className={cx(
        "flex w-[264px] shrink-0 flex-col border-l border-line bg-surface",
        isNarrow && "absolute inset-y-0 right-0 z-(--layer-panel) shadow-floating",
      )}
    >
      {tabs.length > 0 && (
        <Tabs
          look="segmented"
          value={activeTab ?? ""}
          onValueChange={(id) => choose(id as SidebarTabId)}
          className={active ? "flex-1" : "shrink-0"}
        >
          <div className="flex items-center gap-1 p-2">
            <TabList className="min-w-0 flex-1">
              {tabs.map(({ id, label }) => (
                <Tab key={id} value={id} className="min-w-0 flex-auto px-1.5">
                  <span className="truncate">{label}</span>
                </Tab>
              ))}
            </TabList>
            <IconButton size="small" label={t("tab.fold", "收起面板")} onClick={fold}>
              <PanelRightClose size={14} />
            </IconButton>
          </div>
          {active && (
            <TabPanel value={active.id} className="flex flex-col">
              <ScrollArea className="flex-1">{active.content}</ScrollArea>
            </TabPanel>
          )}
        </Tabs>
      )}
      {hasLayers && (
        <div className={cx("flex min-h-0 flex-col border-t border-line", active ? "shrink-0" : "flex-1")}>
          <LowerPanel
            title={t("tab.layers", "图层")}
            onClose={() => setLayers(false)}
            minHeight={LAYERS_MIN_HEIGHT}
            {...(active && { height: LAYERS_HEIGHT })}
          >
            <LayersContainer />
          </LowerPanel>
        </div>
      )}
      <footer className="flex h-9 shrink-0 items-center border-t border-line px-2">
        <ZoomControls />
        <span className="flex-1" />
        {tabs.length > 0 && <GuidesMenu />}
        <IconButton
          size="small"
          label={t("tab.layers", "图层")}
          pressed={hasLayers}
          onClick={() => setLayers(!hasLayers)}
        >
          <Layers size={14} />
        </IconButton>
      </footer>
    </aside>
  );
  // the page stays where it is while the panel lies over it
  return isNarrow ? <div className="w-10 shrink-0">{panel}</div> : panel;
}
