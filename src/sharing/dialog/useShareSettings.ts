import { useEffect, useState } from "react";
import { RESOURCE_SHARING, type ResourceType, type ShareLink } from "#protocol/api/resource.ts";
import { apiService } from "#src/services/api.ts";
import { type LinkChoice, linkSettings } from "./linkSettings.ts";

const DAY_MS = 86_400_000;

/** The one link of a resource. What the changes throw, their caller says. */
export function useShareSettings(type: ResourceType, id: string) {
  /** Null where there is none, nothing until that is known. */
  const [share, setShare] = useState<ShareLink | null>();
  const [error, setError] = useState<unknown>();
  const [reads, setReads] = useState(0);
  const [busy, setBusy] = useState(false);
  useEffect(() => {
    let isCurrent = true;
    apiService.call(RESOURCE_SHARING.LINK(type, id)).then(
      (answer) => {
        if (!isCurrent) return;
        // one that has run out opens nothing
        setShare(answer.enabled ? answer.share : null);
        setError(undefined);
      },
      (reason: unknown) => isCurrent && setError(reason),
    );
    return () => {
      isCurrent = false;
    };
  }, [type, id, reads]);

  const fetchShare = () => setReads((count) => count + 1);
  const endsAt = share?.expires_at;
  useEffect(() => {
    const left = endsAt ? Date.parse(endsAt) - Date.now() : Infinity;
    // from then on it opens nothing, and nobody keeps the dialog open for longer than a day
    if (left > DAY_MS) return undefined;
    const timer = setTimeout(fetchShare, Math.max(left, 0) + 1_000);
    return () => clearTimeout(timer);
  }, [endsAt]);

  const during = async (change: Promise<ShareLink | null>) => {
    setBusy(true);
    try {
      setShare(await change);
    } finally {
      setBusy(false);
    }
  };
  return {
    share,
    error,
    busy,
    fetchShare,
    /** Makes the link or changes it. */
    enableShare(choice: LinkChoice): Promise<void> {
      const body = linkSettings(type, share ?? null, choice, Date.now());
      return during(apiService.call(RESOURCE_SHARING.SET_LINK(type, id), { body }).then((it) => it.share));
    },
    disableShare: (): Promise<void> =>
      during(apiService.call(RESOURCE_SHARING.REMOVE_LINK(type, id), { method: "DELETE" }).then(() => null)),
    /** The same link at another address. */
    refreshLink: (): Promise<void> =>
      during(
        apiService.call(RESOURCE_SHARING.REFRESH_LINK(type, id), { method: "POST" }).then((it) => it.share),
      ),
  };
}
