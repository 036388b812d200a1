/*
 * Finds and draws the icon of a field type. FieldTypeIcon looks the type up in ICONS, whose
 * entries are lucide components or ones that drawing builds from a path; both kinds take the same
 * props. A missing or unknown type falls back to the icon of text.
 */
import {
  Calendar,
  CalendarClock,
  CircleChevronDown,
  Euro,
  Hash,
  Link,
  Link2,
  Mail,
  Paperclip,
  Percent,
  Phone,
  SquareCheckBig,
  Star,
  Type,
  User,
  UserPen,
  UserPlus,
} from "lucide-react";
import type { ComponentType, SVGProps } from "react";
import type { FieldType } from "#protocol/tables/fieldTypes.ts";
import { cx } from "./className.ts";

export interface FieldTypeIconProps {
  type?: string | null;
  /** The icon's size in pixels. */
  size?: number;
  className?: string;
}

/** The quiet icon of a field's type, beside its name and wherever people choose one. */
export function FieldTypeIcon({ type, size = 14, className }: FieldTypeIconProps) {
  // Asking for own keys keeps inherited names such as "toString" from passing as a type.
  const Icon = type && Object.hasOwn(ICONS, type) ? ICONS[type as FieldType] : Type;
  return <Icon size={size} className={cx("shrink-0 opacity-60", className)} aria-hidden />;
}

type IconProps = Pick<SVGProps<SVGSVGElement>, "className" | "aria-hidden"> & { size?: number | string };

/** Draws an icon that the icon set lacks, in its manner. */
function drawing(path: string) {
  // An svg element has no size attribute, so size is taken out and becomes width and height.
  return function Drawing({ size, ...rest }: IconProps) {
    return (
      <svg
        viewBox="0 0 24 24"
        width={size}
        height={size}
        fill="none"
        stroke="currentColor"
        strokeWidth={2}
        strokeLinecap="round"
        strokeLinejoin="round"
        {...rest}
      >
        <path d={path} />
      </svg>
    );
  };
}

/**
 * The Record type demands an entry for each FieldType. The drawings are made once, as the module
 * loads, so their component identity is stable between renders.
 */
const ICONS: Record<FieldType, ComponentType<IconProps>> = {
  text: Type,
  created_time: CalendarClock,
  last_modified_time: CalendarClock,
  user: User,
  created_by: UserPlus,
  last_modified_by: UserPen,
  currency: Euro,
  percent: Percent,
  long_text: drawing("M3 5h18M3 10h11M3 15h18M3 20h11"),
  number: Hash,
  rating: Star,
  select: CircleChevronDown,
  single_select: CircleChevronDown,
  multi_select: drawing("m3 5 1.5 1.5L7.5 4M3 12l1.5 1.5 3-2.5M3 19l1.5 1.5 3-2.5M12 5h9M12 12h9M12 19h9"),
  date: Calendar,
  checkbox: SquareCheckBig,
  url: Link,
  link: Link2,
  email: Mail,
  phone: Phone,
  attachment: Paperclip,
};
