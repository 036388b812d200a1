import { lazy, type ReactNode, Suspense } from "react";
import { HoverCard } from "#src/ui/hoverCard.tsx";
import type { ResourcePreviewProps } from "./preview/resourcePreview.tsx";

const ResourcePreview = lazy(async () => ({
  default: (await import("./preview/resourcePreview.tsx")).ResourcePreview,
}));

/** A look into a document or table, where the pointer rests on its name. */
export function ResourceHoverCard({ children, ...resource }: ResourcePreviewProps & { children: ReactNode }) {
  return (
    <HoverCard
      side="right"
      className="w-80"
      content={
        <Suspense>
          <ResourcePreview {...resource} />
        </Suspense>
      }
    >
      {children}
    </HoverCard>
  );
}
