import type { ReactNode } from "react";
import type { SlideCanvasProps } from "../../canvas/slideCanvas.tsx";

export type SidebarTabId = "insert" | "edit" | "animation";

export interface SidebarTab {
  id: SidebarTabId;
  label: string;
  icon: ReactNode;
  content: ReactNode;
}

export function useSidebarTabs(
  _images: Pick<SlideCanvasProps, "onUploadImage" | "onImageError">,
): SidebarTab[] {
  return [];
}
