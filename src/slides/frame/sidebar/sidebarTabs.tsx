/*
 * Puts together the sidebar's tabs as plain data, each with its label, icon and content, and
 * leaves it to the caller to draw them and to remember which is active. The edit tab follows the
 * selection: properties of what is chosen, or else those of the page.
 */
import { Plus, SlidersHorizontal, Sparkles } from "lucide-react";
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { SlideCanvasProps } from "../../canvas/slideCanvas.tsx";
import { AnimationPanel } from "../../panels/animation/animationPanel.tsx";
import { PageProperties } from "../../panels/edit/pageProperties.tsx";
import { PropertyPanel } from "../../panels/edit/propertyPanel.tsx";
import { InsertPanel } from "../../panels/insert/insertPanel.tsx";
import { useSelectionInPanels } from "../../store/deckScope.tsx";

/**
 * `SlideSidebar` starts on "insert" or "edit" by name and ends text editing on leaving "edit", so
 * a changed id must be changed there too.
 */
export type SidebarTabId = "insert" | "edit" | "animation";

export interface SidebarTab {
  id: SidebarTabId;
  label: string;
  icon: ReactNode;
  /**
   * An element that is created in each call but mounts nothing until the caller renders it.
   */
  content: ReactNode;
}

/** The tabs of the sidebar, in their order. */
export function useSidebarTabs(
  images: Pick<SlideCanvasProps, "onUploadImage" | "onImageError">,
): SidebarTab[] {
  const { t } = useTranslation("kivslide");
  const hasSelection = useSelectionInPanels().length > 0;
  return [
    {
      id: "insert",
      label: t("tab.insert", "插入"),
      icon: <Plus size={16} />,
      content: <InsertPanel {...images} />,
    },
    {
      id: "edit",
      label: t("tab.edit", "编辑"),
      icon: <SlidersHorizontal size={16} />,
      content: hasSelection ? <PropertyPanel /> : <PageProperties {...images} />,
    },
    {
      id: "animation",
      label: t("tab.animation", "动画"),
      icon: <Sparkles size={16} />,
      content: <AnimationPanel />,
    },
  ];
}
