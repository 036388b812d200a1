/*
 * Mounts a page when its tab first becomes current and keeps it mounted afterwards, telling each
 * page whether it is in sight. The pages follow the order of the registered domains, not the order
 * of opening.
 */
import { memo, useState } from "react";
import { useTranslation } from "react-i18next";
import { type Domain, registeredDomains } from "#src/shell/domains.ts";
import { ErrorBoundary } from "#src/ui/errorBoundary.tsx";
import { LateParts } from "#src/ui/lateParts.tsx";

/** The opened pages: each stays from its first opening on, as it was left. */
export function OpenedDomains({ currentTab }: { currentTab: string }) {
  const [opened, setOpened] = useState<readonly string[]>([]);
  // Set while drawing, so React draws again before it shows anything. The test ends that loop:
  // with a opened and b current, the list becomes a, b and the next pass leaves it alone.
  if (!opened.includes(currentTab)) setOpened([...opened, currentTab]);
  return registeredDomains()
    .filter(({ id }) => opened.includes(id))
    .map(({ id, label, Page }) => (
      <OpenedDomain key={id} label={label} Page={Page} isInSight={id === currentTab} />
    ));
}

/**
 * Switching tabs changes isInSight for two pages at most; memo spares the others as long as their
 * label and Page stay the same.
 */
const OpenedDomain = memo(function OpenedDomain({
  label,
  Page,
  isInSight,
}: Pick<Domain, "label" | "Page"> & { isInSight: boolean }) {
  const { i18n } = useTranslation();
  return (
    <ErrorBoundary variant="region">
      {isInSight && <h1 className="sr-only">{i18n.t(label)}</h1>}
      <LateParts>
        <Page isInSight={isInSight} />
      </LateParts>
    </ErrorBoundary>
  );
});
