import { selectIsSignedIn, useAuthStore } from "#src/accounts/authStore.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { ErrorBoundary } from "#src/ui/errorBoundary.tsx";
import { ToastHost } from "#src/ui/toast.tsx";
import AppLayout from "./layout/appLayout.tsx";
import { SignedInFrame, SignedOutFrame } from "./layout/frame.ts";

export const isSignedIn = (): boolean => selectIsSignedIn(useAuthStore.getState());

/** Loads the window's frame as soon as it is known whether somebody is signed in. */
export async function warmUpFrame(): Promise<void> {
  await frameFor(isSignedIn()).preload();
}

/** Loads a frame ahead: whoever was in an organisation when the last window closed is most likely still signed in. */
export async function warmUpLikelyFrame(): Promise<void> {
  await frameFor(useOrganizationStore.getState().selectedOrganization !== null).preload();
}

const frameFor = (isSomebodyThere: boolean) => (isSomebodyThere ? SignedInFrame : SignedOutFrame);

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
