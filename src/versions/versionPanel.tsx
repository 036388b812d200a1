import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import type { VersionPanelProps } from "./panel/panel.tsx";

export type { VersionPanelProps };

const load = () => import("./panel/panel.tsx");
const Panel = late(load);

/** Covers the positioned element in which it stands with what a resource was before. */
export const VersionPanel = (props: VersionPanelProps) => (
  <LateParts>
    <Panel {...props} />
  </LateParts>
);
