import { useState } from "react";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { useCreateSpaceDialogStore } from "./useCreateSpaceDialogStore.ts";

const CreateSpaceDialog = late(() => import("./creation/createSpaceDialog.tsx"));

/** Stands in the window's frame; the dialog comes with its first opening and stays, so that it can close softly. */
export function CreateSpaceDialogHost() {
  const isOpen = useCreateSpaceDialogStore((state) => state.isOpen);
  const [isNeeded, setIsNeeded] = useState(isOpen);
  if (isOpen && !isNeeded) setIsNeeded(true);
  if (!isNeeded) return null;
  return (
    <LateParts>
      <CreateSpaceDialog />
    </LateParts>
  );
}
