import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { useResourceLightboxStore } from "./useResourceLightboxStore.ts";

const LightboxOverlay = late(() => import("./lightbox/lightboxOverlay.tsx"));

/** Stands once in the window, and shows what `useResourceLightboxStore` holds. */
export function ResourceLightbox() {
  const isOpen = useResourceLightboxStore((state) => state.isOpen);
  return (
    isOpen && (
      <LateParts>
        <LightboxOverlay />
      </LateParts>
    )
  );
}
