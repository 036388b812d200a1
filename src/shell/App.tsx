import { type ComponentType, lazy, Suspense } from "react";
import { ErrorBoundary } from "#src/ui/errorBoundary.tsx";
import { ToastHost } from "#src/ui/toast.tsx";

const loadLayout = () => import("./layout/AppLayout.tsx");

/** Set once the layout's code is there, so that the first render shows it at once. */
let WarmLayout: ComponentType | undefined;
const LazyLayout = lazy(loadLayout);

/** Loads the layout ahead of the first render. */
export async function warmUpLayout(): Promise<void> {
  WarmLayout = (await loadLayout()).default;
}

export default function App() {
  // without the warmed layout the window still opens: it loads on the spot
  const Layout = WarmLayout ?? LazyLayout;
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
