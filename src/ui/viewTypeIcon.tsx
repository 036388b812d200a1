/*
 * Turns a view's type string into a small decorative icon through a lookup table, and draws
 * nothing for a type the table lacks.
 */
import {
  Calendar,
  ClipboardList,
  GalleryVerticalEnd,
  LayoutGrid,
  type LucideIcon,
  SquareKanban,
  Table2,
} from "lucide-react";

export interface ViewTypeIconProps {
  type: string;
  size?: number;
  className?: string;
}

/** The icon of a table's view; nothing for a type without one. */
export function ViewTypeIcon({ type, size = 14, className }: ViewTypeIconProps) {
  // The own-property check keeps a type such as "constructor" from picking up what the table
  // inherits from `Object.prototype`.
  const Icon = Object.hasOwn(ICONS, type) ? ICONS[type] : undefined;
  return Icon ? <Icon size={size} className={className} aria-hidden /> : null;
}

const ICONS: Record<string, LucideIcon> = {
  grid: Table2,
  kanban: SquareKanban,
  calendar: Calendar,
  gallery: LayoutGrid,
  form: ClipboardList,
  flashcard: GalleryVerticalEnd,
};
