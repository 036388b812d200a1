/*
 * Picks the sign for a status by the first test that fits, with one spinner for both "starting"
 * and "running".
 */
import { CircleAlert, CircleCheck, CirclePause, CircleSlash, Clock } from "lucide-react";
import { Spinner } from "#src/ui/progress.tsx";
import type { ShownSubagent } from "./runsOfCall.ts";

/** How a subagent stands; its line says the same in words. */
export function SubagentSign({ status }: { status: ShownSubagent["status"] | "asking" }) {
  const look = { size: 14, "aria-hidden": true } as const;
  if (status === "running" || status === "starting") return <Spinner size={14} />;
  if (status === "asking") return <CirclePause {...look} className="text-warning" />;
  if (status === "queued") return <Clock {...look} className="text-faint" />;
  if (status === "failed") return <CircleAlert {...look} className="text-danger" />;
  if (status === "cancelled") return <CircleSlash {...look} className="text-faint" />;
  // "completed" and "limited" both end here and look alike. A new status would get the check mark
  // too, unless it has a test above.
  return <CircleCheck {...look} className="text-success" />;
}
