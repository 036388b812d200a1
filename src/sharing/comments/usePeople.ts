/*
 * Collects the ids of authors and mentioned people without duplicates, asks the shared profile
 * cache to have them, and returns those it holds as candidates. Unknown ones are left out and join
 * on a later render once their profiles arrive.
 */
import { useEffect } from "react";
import { useShallow } from "zustand/react/shallow";
import type { CommentRecord } from "#protocol/api/comment.ts";
import { useUserProfileCache } from "#src/accounts/userProfileCache.ts";
import { mentionCandidate, type MentionCandidate } from "../mentionCandidate.ts";

/** Whoever wrote these comments or is mentioned in them, as far as the organisation knows them. */
export function usePeople(comments: readonly CommentRecord[]): MentionCandidate[] {
  const ids = [
    ...new Set(
      comments.flatMap(({ author_user_id, mention_user_ids }) => [author_user_id, ...mention_user_ids]),
    ),
  ];
  // The array is new on every render, but the joined string compares by value, so the effect runs
  // again only when the ids or their order change.
  const key = ids.join();
  useEffect(() => useUserProfileCache.getState().ensureProfiles(key.split(",")), [key]);
  // The selector builds a new array each time; useShallow hands back the earlier one while the
  // profiles in it are the same, so other changes of the cache cause no render.
  const profiles = useUserProfileCache(useShallow((cache) => ids.map((id) => cache.profiles[id])));
  return profiles.flatMap((profile) => (profile ? [mentionCandidate(profile)] : []));
}
