/*
 * Offers the connectable services as chips and opens the chosen one below them: the sign-in panel
 * for a plan, the form for other services. The catalogue is rebuilt on each render, so only the
 * chosen id is kept as state and its entry is looked up anew. A connection made by the form is
 * passed on through `onConnected`, whereas the plan panel reloads the organisation's models
 * itself.
 */
import { ChevronDown } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { TitledCard } from "#src/ui/page.tsx";
import { CodexLoginPanel } from "./codexLoginPanel.tsx";
import { PlanConnectForm, type PlanConnectFormProps } from "./planConnectForm.tsx";
import { type OrganizationModels, reloadModels } from "./organizationModels.ts";
import { ByokDisclaimer } from "./byokDisclaimer.tsx";
import { type LlmServiceEntry, buildLlmServiceCatalog } from "./services.ts";
import { ServiceSign } from "./serviceSign.tsx";

interface ConnectCardProps extends Pick<PlanConnectFormProps, "organization" | "mayShare"> {
  services: OrganizationModels["services"];
  /** Whether some models are offered for credits. */
  hasCredits: boolean;
  /**
   * Called for services connected through the form; a plan has no provider id to tell.
   */
  onConnected: (providerId: string) => void;
}

/** All services that can be connected; choosing one opens its form below. */
export function ConnectCard({ services, hasCredits, onConnected, ...rest }: ConnectCardProps) {
  const { t, i18n } = useTranslation("organization");
  // An id and not the entry, since entries are new objects on each render. If the id is no longer
  // in the catalogue, `chosen` is undefined and nothing is open.
  const [chosenId, setChosenId] = useState<string | null>(null);
  const [showsAll, setShowsAll] = useState(false);
  const entries = buildLlmServiceCatalog(services, t, i18n.language);
  // Taken from the same array that is drawn below, which is why comparing with `entry === chosen`
  // works.
  const chosen = entries.find(({ id }) => id === chosenId);
  // Rare services are hidden until the list is unfolded, except the chosen one: folding the list
  // must not remove the chip whose form is still open. The form's `key` is the service's id, so
  // changing the service starts an empty form and carries no typed key over.
  return (
    <TitledCard
      title={t("llm.connect.title", "连接模型服务")}
      action={<ByokDisclaimer hasCredits={hasCredits} />}
    >
      <div className="flex flex-col items-start gap-2 p-4">
        <div className="grid w-full grid-cols-[repeat(auto-fill,minmax(11rem,1fr))] gap-2">
          {entries
            .filter((entry) => showsAll || !entry.isRare || entry === chosen)
            .map((entry) => (
              <VendorChip
                key={entry.id}
                entry={entry}
                isChosen={entry === chosen}
                onChoose={() => setChosenId(entry === chosen ? null : entry.id)}
              />
            ))}
        </div>
        <Button
          variant="quiet"
          size="small"
          className="-ml-2"
          icon={<ChevronDown size={14} className={cx(showsAll && "rotate-180")} />}
          aria-expanded={showsAll}
          onClick={() => setShowsAll(!showsAll)}
        >
          {t("llm.connect.more", "更多服务")}
        </Button>
      </div>
      {chosen?.isPlan && (
        <div className="border-t border-line p-4">
          <CodexLoginPanel onConnected={() => reloadModels(rest.organization.id)} />
        </div>
      )}
      {chosen && !chosen.isPlan && (
        <PlanConnectForm
          {...rest}
          key={chosen.id}
          entry={chosen}
          onCancel={() => setChosenId(null)}
          onConnected={(providerId) => {
            // the person may have gone on to another one meanwhile
            setChosenId((id) => (id === chosen.id ? null : id));
            // Told even if another service is open by now, because the connection has come about
            // all the same.
            onConnected(providerId);
          }}
        />
      )}
    </TitledCard>
  );
}

interface VendorChipProps {
  entry: LlmServiceEntry;
  isChosen: boolean;
  /**
   * Works as a toggle: the card closes the form when the chosen chip is pressed again.
   */
  onChoose: () => void;
}

/**
 * Keeps no state of its own; `aria-pressed` tells assistive technology what the border and
 * background show. Long names are cut off, so the `title` holds the full one.
 */
function VendorChip({ entry, isChosen, onChoose }: VendorChipProps) {
  return (
    <button
      type="button"
      aria-pressed={isChosen}
      onClick={onChoose}
      className={cx(
        "flex min-w-0 items-center gap-2 rounded-card border border-line p-1.5 text-start hover:bg-hover",
        isChosen && "border-muted bg-hover",
      )}
    >
      <ServiceSign name={entry.name} isNearby={entry.id === "local"} />
      <span className="truncate" title={entry.name}>
        {entry.name}
      </span>
    </button>
  );
}
