import { lazy, Suspense } from "react";
import { useResourceLightboxStore } from "./useResourceLightboxStore.ts";

const LightboxOverlay = lazy(() => import("./lightbox/lightboxOverlay.tsx"));

/** Stands once in the window, and shows what `useResourceLightboxStore` holds. */
export function ResourceLightbox() {
  const isOpen = useResourceLightboxStore((state) => state.isOpen);
  return (
    isOpen && (
      <Suspense>
        <LightboxOverlay />
      </Suspense>
    )
  );
}
