import type { ProfileRecord } from "#protocol/api/organization.ts";

/** What is known of a user, with empty texts where nothing is. */
export type UserProfile = Omit<ProfileRecord, "avatar_version"> & { avatar_version?: number };

export type ProfileFields = { id: string } & Partial<ProfileRecord>;

export function normalizeProfile(given: ProfileFields): UserProfile {
  const { id, nickname, username, avatar, avatar_version, revision } = given;
  return {
    id,
    nickname: nickname || "",
    username: username || "",
    avatar: versioned(avatar || "", avatar_version),
    ...(avatar_version != null && { avatar_version }),
    revision: revision ?? 0,
  };
}

/** A new picture gets a new address, so that no cache shows the old one. */
function versioned(avatar: string, version: number | undefined): string {
  if (!avatar || version == null) return avatar;
  if (!URL.canParse(avatar)) {
    const mark = `v=${encodeURIComponent(version)}`;
    return avatar.endsWith(mark) ? avatar : `${avatar}${avatar.includes("?") ? "&" : "?"}${mark}`;
  }
  const url = new URL(avatar);
  url.searchParams.set("v", String(version));
  return url.href;
}
