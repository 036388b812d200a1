import type { ProfileRecord } from "#protocol/api/organization.ts";

/** Somebody who can be mentioned. */
export interface MentionCandidate {
  userId: string;
  displayName: string;
  accountName?: string;
  avatar?: string;
}

export const mentionCandidate = ({
  id,
  nickname,
  username,
  avatar,
}: Pick<ProfileRecord, "id" | "nickname" | "username" | "avatar">): MentionCandidate => ({
  userId: id,
  displayName: nickname || username,
  ...(username && { accountName: username }),
  ...(avatar && { avatar }),
});
