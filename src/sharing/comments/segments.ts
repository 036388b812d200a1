import type { CommentRecord } from "#protocol/api/comment.ts";
import { readPieces } from "#src/ui/editing.ts";
import type { MentionCandidate } from "../mentionCandidate.ts";
import { bodyParts } from "./bodyParts.ts";

/** What stands in the field: words, and people who are mentioned between them. */
export type CommentSegment = { text: string } | { candidate: MentionCandidate };

/** A text as its field shows it: a mention is its "@" and the name. */
export const textOf = (segments: readonly CommentSegment[]): string => segments.map(wordsOf).join("");

/** What somebody has written on behind words that were sent; all of it when those were changed meanwhile. */
export function writtenBehind(
  sent: readonly CommentSegment[],
  now: readonly CommentSegment[],
): readonly CommentSegment[] {
  let left = textOf(sent).length;
  if (!textOf(now).startsWith(textOf(sent))) return now;
  return now.flatMap((segment) => {
    const words = wordsOf(segment);
    const start = Math.min(left, words.length);
    left -= start;
    if (start === 0) return segment;
    return start < words.length ? { text: words.slice(start) } : [];
  });
}

/** What somebody has written before, to be changed. */
export const segmentsOf = (
  { body, mention_user_ids }: Pick<CommentRecord, "body" | "mention_user_ids">,
  people: readonly MentionCandidate[],
): CommentSegment[] =>
  bodyParts(body, people, mention_user_ids).map(({ text, candidate }) =>
    candidate ? { candidate } : { text },
  );

/** The people whom a text mentions, also those whose names were typed without the list. */
export function mentionedIn(
  segments: readonly CommentSegment[],
  candidates: readonly MentionCandidate[],
): string[] {
  const chosen = segments.flatMap((segment) => ("candidate" in segment ? [segment.candidate] : []));
  const chosenIds = chosen.map(({ userId }) => userId);
  return bodyParts(textOf(segments), [...chosen, ...candidates], chosenIds).flatMap(({ candidate }) =>
    candidate ? [candidate.userId] : [],
  );
}

const wordsOf = (segment: CommentSegment) =>
  "candidate" in segment ? `@${segment.candidate.displayName}` : segment.text;

// ---- In the page

/** Finds the mentions in a field. */
export const MENTION = "[data-mention-user-id]";

export const readSegments = (field: HTMLElement): CommentSegment[] =>
  readPieces(field, candidateOf).map((piece) =>
    typeof piece === "string" ? { text: piece } : { candidate: piece },
  );

export function candidateOf({ dataset }: HTMLElement): MentionCandidate | null {
  const { mentionUserId: userId, mentionDisplayName = "", mentionAccountName, mentionAvatar } = dataset;
  if (!userId) return null;
  return {
    userId,
    displayName: mentionDisplayName,
    ...(mentionAccountName && { accountName: mentionAccountName }),
    ...(mentionAvatar && { avatar: mentionAvatar }),
  };
}

export function elementOf(segment: CommentSegment, labelOf: (name: string) => string): Node {
  if (!("candidate" in segment)) return document.createTextNode(segment.text);
  const { userId, displayName, accountName, avatar } = segment.candidate;
  const chip = document.createElement("span");
  chip.contentEditable = "false";
  chip.tabIndex = 0;
  chip.role = "button";
  chip.ariaLabel = labelOf(displayName);
  chip.className = "rounded-[4px] bg-hover px-0.5";
  chip.dataset.mentionUserId = userId;
  chip.dataset.mentionDisplayName = displayName;
  if (accountName) chip.dataset.mentionAccountName = accountName;
  if (avatar) chip.dataset.mentionAvatar = avatar;
  chip.textContent = wordsOf(segment);
  return chip;
}
