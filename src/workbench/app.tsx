import { Suspense } from "react";
import { selectIsSignedIn, useAuthStore } from "#src/accounts/authStore.ts";
import { ErrorBoundary } from "#src/ui/errorBoundary.tsx";
import { preloadable } from "#src/ui/preloadable.tsx";
import { ToastHost } from "#src/ui/toast.tsx";
import { SignedInFrame } from "./layout/frame.ts";

const Layout = preloadable(() => import("./layout/appLayout.tsx"));

/** Loads the layout ahead of the first render. Without it the window still opens: it loads on the spot. */
export const warmUpLayout = Layout.preload;

/** As soon as it is known whether somebody is signed in. */
export async function warmUpFrame(): Promise<void> {
  if (selectIsSignedIn(useAuthStore.getState())) await SignedInFrame.preload();
}

export default function App() {
  return (
    <>
      <ErrorBoundary variant="region">
        <Suspense>
          <Layout />
        </Suspense>
      </ErrorBoundary>
      <ToastHost />
    </>
  );
}
