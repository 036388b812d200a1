import { useEffect, useEffectEvent, useRef, useState } from "react";
import { MemberApiService, type OrganizationMember } from "#src/accounts/memberApi.ts";
import { latestOnly } from "#src/services/flow.ts";

const PAGE_SIZE = 30;
/** How long a pause in typing is before a search. */
const PAUSE_MS = 200;

interface Found {
  /** The organisation and words of the answer; nothing before the first one. */
  key: string | null;
  results: readonly OrganizationMember[];
  total: number;
  error: unknown;
}

const NOTHING: Found = { key: null, results: [], total: 0, error: null };

/** An organisation's members, a page at a time; without words all of them. */
export function useMemberSearch(organizationId: string, query: string, enabled = true) {
  const [found, setFound] = useState(NOTHING);
  const [loadingMore, setLoadingMore] = useState(false);
  const [searches] = useState(latestOnly);
  const isFirst = useRef(true);
  const words = query.trim();
  const key = JSON.stringify([organizationId, words]);
  if (!enabled && found !== NOTHING) setFound(NOTHING);

  const load = async (before: readonly OrganizationMember[], isLatest: () => boolean) => {
    try {
      const page = await MemberApiService.getMembers(organizationId, {
        ...(words && { search: words }),
        offset: before.length,
        limit: PAGE_SIZE,
      });
      if (!isLatest()) return;
      // whoever was counted may have gone meanwhile
      const total = page.members.length === 0 ? before.length : page.total;
      setFound({ key, results: [...before, ...page.members], total, error: null });
    } catch (error) {
      if (isLatest()) setFound((now) => ({ ...(before.length > 0 ? now : NOTHING), key, error }));
    }
  };
  const search = useEffectEvent(() => void load([], searches.start()));
  useEffect(() => {
    if (!enabled) return undefined;
    const pause = setTimeout(() => search(), isFirst.current ? 0 : PAUSE_MS);
    isFirst.current = false;
    return () => {
      clearTimeout(pause);
      searches.cancel();
    };
  }, [key, enabled, searches]);
  useEffect(() => {
    if (!enabled) isFirst.current = true;
  }, [enabled]);

  const loading = enabled && found.key !== key;
  const hasMore = found.results.length < found.total;
  return {
    results: found.results,
    /** Whether what is there still answers other words. */
    loading,
    loadingMore,
    error: found.error,
    hasMore,
    async loadMore() {
      if (!hasMore || loading || loadingMore) return;
      setLoadingMore(true);
      await load(found.results, searches.watch());
      setLoadingMore(false);
    },
  };
}
