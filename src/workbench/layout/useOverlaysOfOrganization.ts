import { useEffect } from "react";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { useResourceLightboxStore } from "#src/files/useResourceLightboxStore.ts";
import { usePaletteStore } from "../palette/paletteStore.ts";

/** Closes what lies over the whole window with its organisation, which may be changed in another window, too. */
export function useOverlaysOfOrganization(): void {
  const organizationId = useOrganizationStore((state) => state.getEffectiveOrganizationId());
  useEffect(
    () => () => {
      if (!organizationId) return;
      usePaletteStore.getState().setOpen(false);
      useResourceLightboxStore.getState().close();
    },
    [organizationId],
  );
}
