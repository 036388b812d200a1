import { use } from "react";
import { PanePlace } from "#src/shell/panePlace.ts";
import { openOutside } from "#src/ui/linkContext.ts";
import { openResourceUrlInSpace } from "./resourceRouter.ts";

/** For the `LinkContext` of a pane: what its links lead to opens beside it. */
export function useOpenLink(): (address: string, isOutside?: boolean) => void {
  const place = use(PanePlace);
  return (address, external = false) =>
    place ? void openResourceUrlInSpace(address, place.tabScopeKey, { external }) : openOutside(address);
}
