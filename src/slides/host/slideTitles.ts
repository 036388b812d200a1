import { useEffect } from "react";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";

/** The deck's tabs bear its name, whoever has changed it. */
export function useTabTitle(id: string, title: string | undefined): void {
  useEffect(() => {
    if (title) useSpaceContextTabsStore.getState().syncOpenResourceTabTitle({ type: "kivslide", id, title });
  }, [id, title]);
}
