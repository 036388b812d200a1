import { useState } from "react";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { useTrackerStore } from "./model/useTrackerStore.ts";

const CreateTrackerDialog = late(() => import("./form/createTrackerDialog.tsx"));

/** Stands in the window's frame, since the page, agents and the search open the form alike. */
export function TrackerDialogHost() {
  const state = useTrackerStore(({ dialogState }) => dialogState);
  const [last, setLast] = useState(state);
  const [opened, setOpened] = useState(0);
  if (state && state !== last) {
    setLast(state);
    setOpened(opened + 1);
  }
  // it says the same while it slides out
  const shown = state ?? last;
  if (!shown) return null;
  return (
    <LateParts>
      <CreateTrackerDialog
        key={opened}
        {...shown}
        open={state !== null}
        onClose={() => useTrackerStore.setState({ dialogState: null })}
      />
    </LateParts>
  );
}
