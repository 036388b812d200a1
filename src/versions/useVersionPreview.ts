/*
 * Fetches the preview of a version and stores it together with its id, from which the loading
 * state is worked out on each render.
 */
import { useEffect, useState } from "react";
import type { VersionPreviewData } from "#protocol/api/version.ts";
import { getApiAccessToken } from "#src/services/apiAdapter.ts";
import { COLLAB_API_BASE, fetchVersionPreview } from "./versionRequests.ts";

/** Always of the version that is asked for now; null once it is clear that it can't be had. */
export function useVersionPreview(versionId: string): {
  data: VersionPreviewData | null;
  isLoading: boolean;
  retry: () => void;
} {
  const [tries, setTries] = useState(0);
  const [loaded, setLoaded] = useState<{ versionId: string; data: VersionPreviewData | null } | null>(null);
  useEffect(() => {
    // Each run of the effect has its own flag, so a late answer for an earlier version or try is
    // dropped.
    let isWanted = true;
    const load = async () => {
      const token = (await getApiAccessToken()) ?? "";
      const data = await fetchVersionPreview(COLLAB_API_BASE, versionId, token);
      if (isWanted) setLoaded({ versionId, data });
    };
    void load();
    return () => {
      isWanted = false;
    };
  }, [versionId, tries]);
  // Clearing loaded brings the loading state back, and the new count makes the effect run again
  // for the same id.
  const retry = () => {
    setLoaded(null);
    setTries(tries + 1);
  };
  // Right after a change of id the old result no longer matches, so it counts as loading at once.
  // A stored null matches and means finished without data.
  return loaded?.versionId === versionId
    ? { data: loaded.data, isLoading: false, retry }
    : { data: null, isLoading: true, retry };
}
