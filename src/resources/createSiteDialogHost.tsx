import { useState } from "react";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { useCreateSiteDialogStore } from "./sites/useCreateSiteDialogStore.ts";

const CreateSiteDialog = late(() => import("./sites/createSiteDialog.tsx"));

/** Stands in the window's frame; the dialog comes with its first opening and stays, so that it can close softly. */
export function CreateSiteDialogHost() {
  const isOpen = useCreateSiteDialogStore((state) => state.isOpen);
  const [isNeeded, setNeeded] = useState(isOpen);
  if (isOpen && !isNeeded) setNeeded(true);
  if (!isNeeded) return null;
  return (
    <LateParts>
      <CreateSiteDialog />
    </LateParts>
  );
}
