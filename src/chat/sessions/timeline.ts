/** Going back in a conversation, with what its agent did. */
export { findQuestion } from "./timeline/findQuestion.ts";
export { goingMessages, hasChangedFiles, isOwnWord, namesOfOutlasting } from "./timeline/goingMessages.ts";
export { resendMessage } from "./timeline/resendMessage.ts";
export {
  cancelRewindPreview,
  confirmRewindPreview,
  fetchRewindPreview,
  readFileChange,
  requestRewindPreview,
  retryFailedResourceRestore,
  rollbackAgentRun,
  tellMissing,
  textOfFailure,
  textOfStayed,
  undoResourceRollback,
  unrevertSession,
} from "./timeline/rewind.ts";
export { type RewindPreviewRequest, useTimelineStore } from "./timeline/useTimelineStore.ts";
