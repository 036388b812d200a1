import { Plus } from "lucide-react";
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { SlideCanvasProps } from "../../canvas/slideCanvas.tsx";
import { InsertPanel } from "../../panels/insert/insertPanel.tsx";

export type SidebarTabId = "insert" | "edit" | "animation";

export interface SidebarTab {
  id: SidebarTabId;
  label: string;
  icon: ReactNode;
  content: ReactNode;
}

/** In their order. */
export function useSidebarTabs(
  images: Pick<SlideCanvasProps, "onUploadImage" | "onImageError">,
): SidebarTab[] {
  const { t } = useTranslation("kivslide");
  return [
    {
      id: "insert",
      label: t("tab.insert", "插入"),
      icon: <Plus size={16} />,
      content: <InsertPanel {...images} />,
    },
  ];
}
