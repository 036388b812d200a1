import { useEffect, useState } from "react";
import type { VersionPreviewData } from "#protocol/api/version.ts";
import { getApiAccessToken } from "#src/services/apiAdapter.ts";
import { COLLAB_API_BASE, fetchVersionPreview } from "./versionRequests.ts";

/** Always of the version that is asked for now. */
export function useVersionPreview(versionId: string): {
  data: VersionPreviewData | null;
  isLoading: boolean;
} {
  const [loaded, setLoaded] = useState<{ versionId: string; data: VersionPreviewData | null } | null>(null);
  useEffect(() => {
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
  }, [versionId]);
  return loaded?.versionId === versionId
    ? { data: loaded.data, isLoading: false }
    : { data: null, isLoading: true };
}
