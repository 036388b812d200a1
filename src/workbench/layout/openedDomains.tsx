import { Suspense, useState } from "react";
import { registeredDomains } from "#src/shell/domains.ts";
import { ErrorBoundary } from "#src/ui/errorBoundary.tsx";

/** Each page stays from its first opening on, as it was left. */
export function OpenedDomains({ currentTab }: { currentTab: string }) {
  const [opened, setOpened] = useState<readonly string[]>([]);
  if (!opened.includes(currentTab)) setOpened([...opened, currentTab]);
  return registeredDomains()
    .filter(({ id }) => opened.includes(id))
    .map(({ id, Page }) => (
      <ErrorBoundary key={id} variant="region">
        <Suspense>
          <Page isInSight={id === currentTab} />
        </Suspense>
      </ErrorBoundary>
    ));
}
