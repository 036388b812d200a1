import type { CommentAttachment } from "#protocol/api/comment.ts";

/** What a place does with the files that go with its comments. */
export interface CommentFiles {
  /** Refuses with the reason. */
  upload(image: File): Promise<CommentAttachment>;
  /** The address where a file can be drawn from now. */
  addressOf(attachment: CommentAttachment): string;
  /** Shows it as large as the window, with the others of its comment. */
  open(pressed: CommentAttachment, all: readonly CommentAttachment[]): void;
}
