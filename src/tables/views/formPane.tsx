import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { askSignedIn } from "./form/askSignedIn.ts";
import { SharedForm } from "./sharedForm.tsx";

/** Somebody's form in a tab, for a person who may know nothing else of its table. */
export function FormPane({ shareId }: { shareId: string }) {
  const { syncOpenResourceTabTitle } = useSpaceContextTabsStore.getState();
  return (
    <div className="min-h-0 flex-1 overflow-y-auto bg-surface">
      <SharedForm
        shareId={shareId}
        ask={askSignedIn}
        onTitle={(title) => syncOpenResourceTabTitle({ type: "kivform", id: shareId, title })}
      />
    </div>
  );
}
