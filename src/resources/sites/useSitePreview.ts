/*
 * Reads a site's key and first page from its folder, and reads both again once changes there have
 * settled. A single effect owns the watch, its listener and the timer, and ends all three in its
 * cleanup. Reads and the start of the watch answer later, so `isOver` keeps what belongs to a
 * former root out of the state.
 */
import { useEffect, useState } from "react";
import { SITE_INDEX } from "#protocol/api/site.ts";
import { norvane } from "#src/bridge/host.ts";
import { createLogger } from "#src/services/log.ts";
import { normalizeSlashPath, pathBelow } from "#src/services/paths.ts";

const log = createLogger("Sites");
/** Who saves writes several files. */
const SETTLED_MS = 300;

export interface SitePreview {
  html: string;
  key: string;
  /** The preview's number: another one after each change in the folder. */
  revision: number;
}

/** The site as it is in its folder; null where it has no first page, undefined until that is known. */
export function useSitePreview(root: string | undefined, organizationId: string) {
  const [preview, setPreview] = useState<SitePreview | null>();
  useEffect(() => {
    if (!root) return undefined;
    const files = norvane()?.fileSystem;
    let isOver = false;
    let revision = 0;
    let watchId: string | undefined;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const read = async () => {
      const [key, page] = await Promise.all([
        norvane()?.content?.openSite?.(root, organizationId),
        files?.readText?.(`${root}/${SITE_INDEX}`),
      ]);
      if (isOver) return;
      // The number goes up only when both key and page are there: the first preview has 0, a
      // failed read uses none, and another root starts at 0 again.
      setPreview(key && page?.success ? { key, html: page.text, revision: revision++ } : null);
    };
    const readSafely = () =>
      void read().catch((error: unknown) => {
        log.warn("a site can't be shown:", error);
        if (!isOver) setPreview(null);
      });
    const leave = files?.onWatchEvent?.((event) => {
      const isHere =
        event.isGlobal || pathBelow(root, normalizeSlashPath(event.fullPath ?? "")) !== undefined;
      if (event.watchId !== watchId || !isHere) return;
      // Each event starts the wait anew: changes at 0, 100 and 200 ms lead to one read at 500 ms.
      clearTimeout(timer);
      timer = setTimeout(readSafely, SETTLED_MS);
    });
    void files?.watch?.(root, { recursive: true }).then((watching) => {
      if (!watching.success) return;
      // The cleanup may run before the watch has an id. It can't end the watch then, so that
      // happens here.
      if (isOver) void files.unwatch?.(watching.watchId);
      else watchId = watching.watchId;
    });
    readSafely();
    return () => {
      isOver = true;
      clearTimeout(timer);
      leave?.();
      if (watchId) void files?.unwatch?.(watchId);
    };
  }, [root, organizationId]);
  return preview;
}
