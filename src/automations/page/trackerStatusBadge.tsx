/*
 * Shows a status as an icon and a translated word in one badge. Active alone gets the success
 * tone; every other status is muted.
 */
import { Archive, CircleCheck, CirclePause, CircleStop, type LucideIcon, PencilLine } from "lucide-react";
import type { TrackerStatus } from "#protocol/api/tracker.ts";
import { useTranslation } from "react-i18next";
import { Badge } from "#src/ui/badge.tsx";

/**
 * Typed as a full record, so a new status fails the type check until it has an icon here.
 */
const ICONS: Record<TrackerStatus, LucideIcon> = {
  draft: PencilLine,
  active: CircleCheck,
  paused: CirclePause,
  disabled: CircleStop,
  archived: Archive,
};

/** Whether an automation begins by itself. */
export function TrackerStatusBadge({ status }: { status: TrackerStatus }) {
  const { t } = useTranslation("kivtracker");
  const Icon = ICONS[status];
  return (
    <Badge tone={status === "active" ? "success" : "muted"} className="flex items-center gap-1">
      <Icon size={12} aria-hidden />
      {t(`status.${status}`)}
    </Badge>
  );
}
