import type { CommentAttachmentRecord } from "#protocol/api/comment.ts";

/** What a place does with the files that go with its comments. */
export interface CommentFiles {
  /** Refuses with the reason. */
  upload(image: File): Promise<CommentAttachmentRecord>;
  /** Where it can be drawn from now. */
  addressOf(attachment: CommentAttachmentRecord): string;
  /** Shows it as large as the window, with the others of its comment. */
  open(pressed: CommentAttachmentRecord, all: readonly CommentAttachmentRecord[]): void;
}
