/*
 * Shows the stages of going back in one conversation: banner and progress overlay are mounted
 * throughout, while the preview dialog and the history sheet are added on demand. The dialog
 * follows the shared timeline store, the sheet a local flag that both banner and dialog can set.
 */
import { useState } from "react";
import { useTimelineStore } from "#src/chat/sessions/timeline.ts";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { RestoreProgressOverlay } from "./rewind/restoreProgressOverlay.tsx";
import { RevertBanner } from "./rewind/revertBanner.tsx";

const RewindPreviewDialog = late(() => import("./rewind/rewindPreviewDialog.tsx"));
const RevertHistorySheet = late(() => import("./rewind/revertHistorySheet.tsx"));

/** Going back in a conversation: the question before it, the wait, and the notice after. */
export function WayBack({ sessionId }: { sessionId: string }) {
  // A preview that belongs to another session counts as none, so its dialog doesn't open here.
  const request = useTimelineStore(({ rewindPreview }) =>
    rewindPreview?.sessionId === sessionId ? rewindPreview : null,
  );
  const [hasHistory, setHistory] = useState(false);
  const showHistory = () => setHistory(true);
  return (
    <>
      <RevertBanner sessionId={sessionId} onShowHistory={showHistory} />
      <RestoreProgressOverlay sessionId={sessionId} />
      <LateParts>
        {request && <RewindPreviewDialog request={request} onShowHistory={showHistory} />}
        {hasHistory && <RevertHistorySheet sessionId={sessionId} onClose={() => setHistory(false)} />}
      </LateParts>
    </>
  );
}
