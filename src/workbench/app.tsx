import { selectIsSignedIn, useAuthStore } from "#src/accounts/authStore.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { ErrorBoundary } from "#src/ui/errorBoundary.tsx";
import { ToastHost } from "#src/ui/toast.tsx";
import AppLayout from "./layout/appLayout.tsx";
import { SignedInFrame } from "./layout/frame.ts";

export const isSignedIn = (): boolean => selectIsSignedIn(useAuthStore.getState());

/** Loads the window's frame as soon as it is known whether somebody is signed in. */
export async function warmUpFrame(): Promise<void> {
  if (isSignedIn()) await SignedInFrame.preload();
}

/**
 * Loads the workbench's frame ahead: whoever was in an organisation when the last window closed is most likely still
 * signed in.
 */
export async function warmUpLikelyFrame(): Promise<void> {
  if (useOrganizationStore.getState().selectedOrganization) await SignedInFrame.preload();
}

export default function App() {
  return (
    <>
      <ErrorBoundary variant="region">
        <AppLayout />
      </ErrorBoundary>
      <ToastHost />
    </>
  );
}
