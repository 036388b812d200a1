import type { ProfileRecord } from "#protocol/api/organization.ts";

/** Somebody who can be mentioned in a comment. */
export interface MentionCandidate {
  userId: string;
  displayName: string;
  accountName?: string;
  avatar?: string;
  /** Can't open what the comment is about until somebody lets them. */
  isOutside?: true;
}

export const mentionCandidate = ({
  id,
  nickname,
  username,
  avatar,
  can_read = true,
}: Pick<ProfileRecord, "id" | "nickname" | "username" | "avatar"> & {
  can_read?: boolean;
}): MentionCandidate => ({
  userId: id,
  displayName: nickname || username,
  ...(username && { accountName: username }),
  ...(avatar && { avatar }),
  ...(!can_read && { isOutside: true }),
});

/** Whether a person is found by these words: by their name, or the one with which they sign in. */
export function isNamedBy({ displayName, accountName = "" }: MentionCandidate, query: string): boolean {
  const words = query.trim().toLocaleLowerCase();
  return [displayName, accountName].some((name) => name.toLocaleLowerCase().includes(words));
}
