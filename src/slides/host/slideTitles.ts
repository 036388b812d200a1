import { useEffect } from "react";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";

/** The deck's tabs bear its name, whoever has changed it; lists hear of it by themselves. */
function syncSlideResourceTitle(resourceId: string, title: string): void {
  const id = resourceId.trim();
  if (id) useSpaceContextTabsStore.getState().syncOpenResourceTabTitle({ type: "kivslide", id, title });
}

export function useTabTitle(id: string, title: string | undefined): void {
  useEffect(() => {
    if (title) syncSlideResourceTitle(id, title);
  }, [id, title]);
}
