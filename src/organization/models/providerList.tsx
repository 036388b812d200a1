/*
 * Shows a row for each connected provider and holds what the rows share: the test results, the
 * provider being edited and the deletion waiting for confirmation. Rows only report what was asked
 * for; the two dialogs are rendered once here, beside the list. Saving an edit starts a test of
 * the same provider, so its result appears in the row just as if the test button had been pressed.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { ProviderRecord } from "#protocol/api/llm.ts";
import { ListCard } from "#src/ui/page.tsx";
import { type Deletion, DeletionDialog } from "./deletion.tsx";
import { type OrganizationModels, reloadModels } from "./organizationModels.ts";
import { type ProbeOutcome, probeProvider } from "./probe.ts";
import { ProviderDialog } from "./providerDialog.tsx";
import { ProviderRow } from "./providerRow.tsx";

interface ProviderListProps extends Pick<OrganizationModels, "providers" | "settings"> {
  organizationId: string;
  /** Whether the person may choose for the whole organisation. */
  mayShare: boolean;
}

/** The connected services. Each opens to its keys and models. */
export function ProviderList({ organizationId, providers, settings, mayShare }: ProviderListProps) {
  const { t } = useTranslation("organization");
  const { outcomes, testedIds, test } = useProbes(organizationId);
  // Null keeps the dialog unmounted. Each opening therefore mounts it afresh, with fields taken
  // from the provider chosen then.
  const [edited, setEdited] = useState<ProviderRecord | null>(null);
  // Filled by a row, or by a list inside it, with the endpoint and texts of what is to be removed.
  const [deletion, setDeletion] = useState<Deletion | null>(null);
  return (
    <>
      <ListCard title={t("llm.providers.title", "已连接")}>
        {providers.map((provider) => (
          <ProviderRow
            key={provider.id}
            organizationId={organizationId}
            provider={provider}
            settings={settings}
            mayShare={mayShare}
            outcome={outcomes[provider.id]}
            isTesting={testedIds.includes(provider.id)}
            onTest={() => void test(provider.id)}
            onEdit={() => setEdited(provider)}
            onDelete={setDeletion}
          />
        ))}
      </ListCard>
      {edited && (
        <ProviderDialog
          organizationId={organizationId}
          provider={edited}
          onClose={() => setEdited(null)}
          onSaved={() => void test(edited.id)}
        />
      )}
      <DeletionDialog organizationId={organizationId} deletion={deletion} onClose={() => setDeletion(null)} />
    </>
  );
}

/** What the last test of each service gave, until its next one. */
function useProbes(organizationId: string) {
  const { t } = useTranslation("organization");
  const [outcomes, setOutcomes] = useState<Partial<Record<string, ProbeOutcome>>>({});
  // A list rather than a single id, since several providers can be under test at once.
  const [testedIds, setTestedIds] = useState<readonly string[]>([]);
  const test = async (providerId: string) => {
    // A second request for a provider still under test is dropped.
    if (testedIds.includes(providerId)) return;
    setTestedIds((ids) => [...ids, providerId]);
    // Clears the old result first, so a row doesn't show an outdated failure while the new test
    // runs. The updater form matters here: tests that overlap each add to the latest state instead
    // of overwriting one another's results.
    setOutcomes((known) => ({ ...known, [providerId]: undefined }));
    // probeProvider turns errors into an outcome instead of throwing, so the id is sure to be
    // taken off the list below.
    const outcome = await probeProvider(organizationId, providerId, t);
    setOutcomes((known) => ({ ...known, [providerId]: outcome }));
    setTestedIds((ids) => ids.filter((id) => id !== providerId));
    // a key that was refused rests now, one that works again is ready
    await reloadModels(organizationId);
  };
  return { outcomes, testedIds, test };
}
