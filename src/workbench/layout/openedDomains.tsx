import { memo, useState } from "react";
import { type Domain, registeredDomains } from "#src/shell/domains.ts";
import { ErrorBoundary } from "#src/ui/errorBoundary.tsx";
import { LateParts } from "#src/ui/lateParts.tsx";

/** Each page stays from its first opening on, as it was left. */
export function OpenedDomains({ currentTab }: { currentTab: string }) {
  const [opened, setOpened] = useState<readonly string[]>([]);
  if (!opened.includes(currentTab)) setOpened([...opened, currentTab]);
  return registeredDomains()
    .filter(({ id }) => opened.includes(id))
    .map(({ id, Page }) => <OpenedDomain key={id} Page={Page} isInSight={id === currentTab} />);
}

const OpenedDomain = memo(function OpenedDomain({
  Page,
  isInSight,
}: Pick<Domain, "Page"> & { isInSight: boolean }) {
  return (
    <ErrorBoundary variant="region">
      <LateParts>
        <Page isInSight={isInSight} />
      </LateParts>
    </ErrorBoundary>
  );
});
