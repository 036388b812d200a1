import type { ReactNode } from "react";
import { RESOURCE_ALIASES } from "#protocol/api/resource.ts";
import { parseResourcePointer } from "#src/opening/resourcePointer.ts";
import { HoverCard, type HoverCardProps } from "#src/ui/hoverCard.tsx";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import type { ResourcePreviewProps } from "./preview/resourcePreview.tsx";

const ResourcePreview = late(async () => ({
  default: (await import("./preview/resourcePreview.tsx")).ResourcePreview,
}));

interface ResourceHoverCardProps extends ResourcePreviewProps, Pick<HoverCardProps, "side"> {
  children: ReactNode;
}

/** A look into a document or table, where the pointer rests on its name. */
export function ResourceHoverCard({ children, side = "right", ...resource }: ResourceHoverCardProps) {
  return (
    <HoverCard
      side={side}
      className="w-80"
      content={
        <LateParts>
          <ResourcePreview {...resource} />
        </LateParts>
      }
    >
      {children}
    </HoverCard>
  );
}

export const hasPreview = (type: string | null): type is "kivdoc" | "kivdata" =>
  type === "kivdoc" || type === "kivdata";

/** The same where a link leads to a document or table. Any other stays as it is. */
export function LinkHoverCard({ address, children }: { address: string; children: ReactNode }) {
  const { type, id } = parseResourcePointer(address);
  const kind = RESOURCE_ALIASES[type ?? ""] ?? type;
  if (!hasPreview(kind)) return children;
  return (
    // whoever reads the line reads on
    <ResourceHoverCard type={kind} id={id} side="bottom">
      {children}
    </ResourceHoverCard>
  );
}
