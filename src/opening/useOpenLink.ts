import { use } from "react";
import { PanePlace } from "#src/shell/panePlace.ts";
import { openOutside } from "#src/ui/linkContext.ts";
import { openResourceUrlInSpace } from "./resourceRouter.ts";

/** What the links of a pane do, for its `LinkContext`: what they lead to opens beside it. */
export function useOpenLink(): (address: string, isOutside?: boolean) => void {
  const place = use(PanePlace);
  return (address, external = false) =>
    place ? void openResourceUrlInSpace(address, place.tabScopeKey, { external }) : openOutside(address);
}
