import type { TimelineOperations } from "#protocol/agent/timeline.ts";

const NOT_YET = {
  success: false,
  code: "HOST_UNSUPPORTED",
  error: "Norvane can't go back in time yet.",
} as const;

/** How a conversation goes back in time, with what agents did in it. */
export function createTimelineOperations(): TimelineOperations {
  return {
    previewRewind: async () => NOT_YET,
    readFileChange: async () => NOT_YET,
    rewindSession: async () => NOT_YET,
    undoRewind: async () => NOT_YET,
    forkLocalSession: async () => NOT_YET,
    readTurnChanges: async () => [],
  };
}
