import { Button } from "#src/ui/button.tsx";
import type { ConnectionNotice } from "../connectionNotice.ts";

/** The one thing that the user can do about a notice. */
export function NoticeAction({ notice, className }: { notice: ConnectionNotice; className?: string }) {
  if (notice.kind !== "actionable") return null;
  return (
    <Button size="small" loading={notice.actionDisabled} onClick={notice.onAction} className={className}>
      {notice.actionLabel}
    </Button>
  );
}
