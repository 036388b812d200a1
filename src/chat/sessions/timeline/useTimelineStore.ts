import { create } from "zustand";
import type { RewindKeep, RewindPreview } from "#protocol/agent/timeline.ts";
import type { ById } from "#src/services/byId.ts";
import { registerStoreReset } from "#src/services/resets.ts";

export interface RewindPreviewRequest {
  sessionId: string;
  targetMessageId: string;
  keep: RewindKeep;
  /** What for: to go back alone, or to send the target again, with other words or the same. */
  intent: "rollback" | "edit" | "resend";
}

/** What the person chose in the dialog. */
export interface ConfirmRewindOptions {
  /** The preview that the person saw. */
  preview: RewindPreview;
  /** What stays as it is: paths of files, and ids of records. */
  leave: string[];
  /** Whether files go back, too; otherwise the conversation alone does. */
  filesToo: boolean;
  /** Why, in their words, if they care to say: the notice and the history repeat it. */
  reason?: string;
}

interface TimelineState {
  /** What the person is being asked about before anything goes back. */
  rewindPreview: (RewindPreviewRequest & { preview?: RewindPreview }) | null;
  /** The session that goes back right now, or forward again. */
  restoringSessionId: string | null;
  /** The rewind of each session that the person has taken note of: its notice is a line from then on. */
  revertBannerCollapsedBySessionId: ById<string>;
}

export const useTimelineStore = create<TimelineState>()(() => ({
  rewindPreview: null,
  restoringSessionId: null,
  revertBannerCollapsedBySessionId: {},
}));

registerStoreReset("timeline", useTimelineStore);
