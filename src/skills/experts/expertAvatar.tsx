/*
 * Draws the tinted tile with an icon that stands for an expert's category. Icon and hue come from
 * two tables keyed by the same category type, so the compiler demands an entry in both as soon as
 * a category is added.
 */
import {
  BookOpen,
  FlaskConical,
  HeartHandshake,
  House,
  Lightbulb,
  type LucideIcon,
  Mountain,
  Palette,
  Presentation,
  Sprout,
  Telescope,
} from "lucide-react";
import type { ExpertCategory } from "./catalog.ts";

const EXPERT_CATEGORY_ICONS: Record<ExpertCategory, LucideIcon> = {
  preparation: BookOpen,
  classroom: Presentation,
  family: House,
  development: Sprout,
  growth: Mountain,
  wellbeing: HeartHandshake,
  study: Lightbulb,
  create: Palette,
  explore: Telescope,
  lab: FlaskConical,
};

/**
 * Hue angles in degrees for oklch. The tile joins them to --tint-back, which has to supply
 * lightness and chroma: classroom gives oklch(var(--tint-back) 200).
 */
const HUES: Record<ExpertCategory, number> = {
  preparation: 248,
  classroom: 200,
  family: 22,
  development: 152,
  growth: 125,
  wellbeing: 340,
  study: 92,
  create: 295,
  explore: 270,
  lab: 60,
};

/** What an expert does, as a sign. The name stands beside it. */
export function ExpertAvatar({ category, size = "sm" }: { category: ExpertCategory; size?: "sm" | "lg" }) {
  const Icon = EXPERT_CATEGORY_ICONS[category];
  return (
    <span
      aria-hidden
      style={{ background: `oklch(var(--tint-back) ${HUES[category]})` }}
      className={
        size === "sm"
          ? "flex size-8 shrink-0 items-center justify-center rounded-control"
          : "flex size-12 shrink-0 items-center justify-center rounded-card"
      }
    >
      <Icon size={size === "sm" ? 18 : 26} strokeWidth={1.75} />
    </span>
  );
}
