import { type ComponentType, lazy, useState } from "react";

export type Preloadable = ComponentType & { preload(): Promise<void> };

/**
 * A component whose code loads late, yet draws at once when it was loaded ahead. React's own `lazy` leaves an
 * empty place first even then, for as long as a third of a second.
 */
export function preloadable(load: () => Promise<{ default: ComponentType }>): Preloadable {
  let Loaded: ComponentType | undefined;
  const Late = lazy(load);
  function WhenLoaded() {
    // one and the same for as long as it is shown: a change would lose its state
    const [Component] = useState(() => Loaded ?? Late);
    return <Component />;
  }
  return Object.assign(WhenLoaded, {
    async preload() {
      Loaded = (await load()).default;
    },
  });
}

/** When the page has nothing else to do. What fails to load then is loaded again once it is shown. */
export function preloadLater(...components: Preloadable[]): void {
  requestIdleCallback(() => {
    for (const { preload } of components) preload().catch(() => undefined);
  });
}
