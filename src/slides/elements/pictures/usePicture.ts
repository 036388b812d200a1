import { useEffect, useState, useSyncExternalStore } from "react";
import { useAssetAddress } from "../assets.ts";

/** Long enough for a slow line; then people shall see that something is missing. */
const WAITS_MS = 10_000;

/** Pictures of other sites that somebody here has asked for. Loading one tells its site that the deck is being read. */
const allowed = new Set<string>();
const listeners = new Set<() => void>();

export function allowPicture(src: string): void {
  allowed.add(src);
  for (const listener of listeners) listener();
}

function watchAllowed(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export interface ShownPicture {
  /** The picture's address; nothing for one that mustn't load by itself. */
  address: string | undefined;
  /** The site that would have to be asked. */
  site: string | undefined;
  hasFailed: boolean;
  onLoad: () => void;
  onError: () => void;
}

export function usePicture(src: string): ShownPicture {
  const isAllowed = useSyncExternalStore(watchAllowed, () => allowed.has(src));
  const own = useAssetAddress(src);
  const address = own ?? (isAllowed ? src : undefined);
  const [outcome, setOutcome] = useState<{ address: string | undefined; isThere: boolean }>();
  const isKnown = outcome !== undefined && outcome.address === address;
  useEffect(() => {
    if (!address || isKnown) return undefined;
    const timer = setTimeout(() => setOutcome({ address, isThere: false }), WAITS_MS);
    return () => clearTimeout(timer);
  }, [address, isKnown]);
  const site = !address && /^https?:/i.test(src) ? URL.parse(src)?.host : undefined;
  return {
    address,
    site,
    hasFailed: (isKnown && !outcome.isThere) || (!address && !site),
    onLoad: () => setOutcome({ address, isThere: true }),
    onError: () => setOutcome({ address, isThere: false }),
  };
}
