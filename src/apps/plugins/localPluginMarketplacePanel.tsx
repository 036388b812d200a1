/*
 * Shows an organization's personal plug-ins in one card: first the installed ones, as the host
 * lists them, then those of the catalog that aren't among them. Installing starts at once, while
 * uninstalling and updating pass through `asking`, the state that opens the confirm dialog. An
 * update gets there only after a check has found one. The three changes share `attempt`, which
 * tells the outcome and fetches the installed list again; that list then moves a plug-in from one
 * group to the other.
 */
import { useQuery } from "@tanstack/react-query";
import { Blocks } from "lucide-react";
import { type ReactNode, useState } from "react";
import { useTranslation } from "react-i18next";
import type { SourceCatalog } from "#protocol/api/app.ts";
import type { PluginRequest } from "#protocol/host/appCenter.ts";
import { messageOf } from "#src/bridge/values.ts";
import { norvane } from "#src/bridge/host.ts";
import { failureText } from "#src/services/failureText.ts";
import { Badge } from "#src/ui/badge.tsx";
import { Button } from "#src/ui/button.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { LoadFailure } from "#src/ui/notices.tsx";
import { TitledCard } from "#src/ui/page.tsx";
import { toast } from "#src/ui/toast.tsx";
import { type PersonalPluginCardModel, toInstalledPluginCard, toOfferedPluginCard } from "./pluginCards.ts";

interface LocalPluginMarketplacePanelProps {
  organizationId: string;
  catalog: Pick<SourceCatalog, "plugins">;
}

/**
 * What the dialog asks about. `next` is the release that the check found, and it serves only the
 * text of the question.
 */
type Asking =
  | { kind: "uninstall"; card: PersonalPluginCardModel }
  | { kind: "update"; card: PersonalPluginCardModel; next: string };

const reasonOf = (error: unknown) => failureText(error, messageOf(error));

const plugins = () => norvane()?.personalPlugins;

/**
 * The organization belongs to the key, so that the lists of two organizations are cached apart.
 */
export const installedPluginsKey = (organizationId: string) => ["personal-plugins", organizationId];

/** Plug-ins bring skills and tools, which the person then gives to agents. */
export function LocalPluginMarketplacePanel({ organizationId, catalog }: LocalPluginMarketplacePanelProps) {
  const { t } = useTranslation("settings");
  const [asking, setAsking] = useState<Asking | null>(null);
  const {
    data: installed = [],
    error,
    refetch,
  } = useQuery({
    queryKey: installedPluginsKey(organizationId),
    // A query function must not answer undefined, so a host without this call counts as one with
    // nothing installed.
    queryFn: async () => (await plugins()?.listInstalled?.({ organizationId })) ?? [],
  });
  // The catalog may lack an installed plug-in. It still gets a card, made from its own manifest.
  const cards = installed.map((plugin) =>
    toInstalledPluginCard(
      plugin,
      catalog.plugins.find(({ id }) => id === plugin.pluginId),
    ),
  );
  // Leaves out what is installed, so that no plug-in stands in both groups. With a, b and c in the
  // catalog and b installed, the cards are b, a, c.
  const offered = catalog.plugins
    .filter(({ id }) => !cards.some((card) => card.id === id))
    .map(toOfferedPluginCard);
  const requestOf = ({ id }: PersonalPluginCardModel): PluginRequest => ({ organizationId, pluginId: id });

  /** Does something with a plugin. Whatever goes wrong is told in the words of that action. */
  const attempt = async (work: () => Promise<string>, failed: (message: string) => string) => {
    try {
      toast.success(await work());
    } catch (failure) {
      toast.error(failed(reasonOf(failure)));
      // Passed on after it was told, so that the caller sees a failure too: Working swallows it,
      // and the dialog gets a rejected promise from `confirm`.
      throw failure;
    } finally {
      // Runs after a failure as well, since a failed action may have changed something before it
      // stopped. It is awaited, so a busy button stays busy until the fresh list is there.
      await refetch();
    }
  };
  const install = (card: PersonalPluginCardModel) =>
    attempt(
      async () => {
        const answer = await plugins()!.installOfficial!(requestOf(card));
        // The host has the last word on whether the plug-in was new, as the list shown here can be
        // older than what is installed.
        return answer.isNew
          ? t("pluginMarketplace.installSuccessNotice", { name: card.name })
          : t("pluginMarketplace.alreadyInstalledNotice", { name: card.name });
      },
      (message) => t("pluginMarketplace.installFailedNotice", { name: card.name, message }),
    );
  // Goes without `attempt`, because a check changes nothing that would have to be fetched again. A
  // failure is told here and not passed on.
  const check = async (card: PersonalPluginCardModel) => {
    const { name } = card;
    try {
      const found = await plugins()!.checkUpdate!(requestOf(card));
      // Opens the question and no more; the update itself waits for `confirm`. The other statuses
      // end in a notice.
      if (found.status === "available") setAsking({ kind: "update", card, next: found.release });
      else
        toast.info(
          found.status === "current"
            ? t("pluginMarketplace.updateUpToDateNotice", { name })
            : t("pluginMarketplace.updateNotOfficialNotice", { name }),
        );
    } catch (failure) {
      toast.error(t("pluginMarketplace.updateCheckFailedNotice", { name, message: reasonOf(failure) }));
    }
  };
  // Returns the promise of `attempt`, so that the dialog can follow the work to its end.
  const confirm = ({ card, ...asked }: Asking) => {
    const { name } = card;
    if (asked.kind === "uninstall")
      return attempt(
        async () => {
          await plugins()!.uninstall!(requestOf(card));
          return t("pluginMarketplace.uninstallSuccessNotice", { name });
        },
        (message) => t("pluginMarketplace.uninstallFailedNotice", { name, message }),
      );
    return attempt(
      async () => {
        // The notice names the release that this call answers, not the `next` of the earlier
        // check, as the two come from separate calls.
        const { release } = await plugins()!.confirmUpdate!(requestOf(card));
        return t("pluginMarketplace.updateSuccessNotice", { name, release });
      },
      (message) => t("pluginMarketplace.updateFailedNotice", { name, message }),
    );
  };
  // An error keeps the card even without rows, otherwise the failure and its retry button would
  // vanish with it.
  if (!error && cards.length + offered.length === 0) return null;
  // Taken from the installed list, since the card model has no field for the pin. It is an empty
  // text while nothing is asked or when the plug-in has no pin.
  const current = (asking && installed.find(({ pluginId }) => pluginId === asking.card.id)?.versionPin) ?? "";
  // The dialog is open exactly while `asking` is set, which is why onConfirm may assert it. A
  // closing dialog sets it back to null.
  return (
    <TitledCard title={t("pluginMarketplace.title", "插件市场")}>
      {error && (
        <LoadFailure
          title={t("pluginMarketplace.loadFailed", { message: reasonOf(error) })}
          onRetry={() => void refetch()}
        />
      )}
      <div className="divide-y divide-line">
        {cards.map((card) => (
          <PersonalPluginCard key={card.id} card={card}>
            <Working
              label={t("pluginMarketplace.checkUpdateAction", "检查更新")}
              name={card.name}
              onPress={() => check(card)}
            />
            <Button
              size="small"
              variant="quiet"
              aria-description={card.name}
              onClick={() => setAsking({ kind: "uninstall", card })}
            >
              {t("pluginMarketplace.uninstallAction", "卸载")}
            </Button>
          </PersonalPluginCard>
        ))}
        {offered.map((card) => (
          <PersonalPluginCard key={card.id} card={card}>
            <Working
              label={t("pluginMarketplace.install", "安装")}
              name={card.name}
              onPress={() => install(card)}
            />
          </PersonalPluginCard>
        ))}
      </div>
      <ConfirmDialog
        open={asking !== null}
        onOpenChange={(isOpen) => isOpen || setAsking(null)}
        title={asking?.card.name}
        description={
          asking?.kind === "update"
            ? t("pluginMarketplace.confirmUpdatePrompt", {
                name: asking.card.name,
                current,
                next: asking.next,
              })
            : t("pluginMarketplace.confirmUninstallPrompt", { name: asking?.card.name ?? "" })
        }
        confirmText={
          asking?.kind === "update"
            ? t("pluginMarketplace.updateAction", "更新")
            : t("pluginMarketplace.uninstallAction", "卸载")
        }
        variant={asking?.kind === "update" ? "default" : "destructive"}
        onConfirm={() => confirm(asking!)}
      />
    </TitledCard>
  );
}

/**
 * Each button keeps its own busy state, so work on one plug-in leaves the buttons of the others
 * usable.
 */
function Working({ label, name, onPress }: { label: string; name: string; onPress: () => Promise<void> }) {
  const [isBusy, setBusy] = useState(false);
  return (
    <Button
      size="small"
      loading={isBusy}
      aria-description={name}
      onClick={() => {
        setBusy(true);
        // `attempt` and `check` have told the failure already. Catching it here prevents an
        // unhandled rejection, and the busy state ends either way.
        void onPress()
          .catch(() => undefined)
          .finally(() => setBusy(false));
      }}
    >
      {label}
    </Button>
  );
}

/**
 * Serves both groups; the buttons that differ come as children. The labels of the details are
 * whole text keys with their namespace, so they go through i18n.t. An undefined value gets the
 * wording for "not pinned", while an empty text would stay empty.
 */
function PersonalPluginCard({ card, children }: { card: PersonalPluginCardModel; children: ReactNode }) {
  const { t, i18n } = useTranslation("settings");
  const isInstalled = card.status === "installed";
  return (
    <article
      data-plugin-kind="personal"
      data-plugin-surface="local"
      data-plugin-status={card.status}
      className="flex flex-col gap-2 p-4"
    >
      <div className="flex items-center gap-2">
        <Blocks size={20} aria-hidden className="shrink-0 text-muted" />
        <h4 className="min-w-0 truncate font-semibold">{card.name}</h4>
        {isInstalled && <Badge tone="success">{t("pluginMarketplace.installedBadge", "已安装")}</Badge>}
        <div className="ml-auto flex shrink-0 gap-1">{children}</div>
      </div>
      {card.description && <p className="text-muted">{card.description}</p>}
      {card.capabilities.length > 0 && (
        <p className="flex flex-wrap gap-1">
          {card.capabilities.map((tag) => (
            <Badge key={tag}>{tag}</Badge>
          ))}
        </p>
      )}
      <dl className="grid grid-cols-[max-content_minmax(0,1fr)] gap-x-4 text-sm">
        {card.details.map(({ label, value }) => (
          <div key={label} className="contents">
            <dt className="text-muted">{i18n.t(label)}</dt>
            <dd className="truncate">{value ?? t("pluginMarketplace.versionUnknown", "未固定")}</dd>
          </div>
        ))}
      </dl>
      {isInstalled && (
        <p className="text-sm text-muted">
          {t("pluginMarketplace.installedReady", "已本机安装，可去 Agent 或工作空间设置启用")}
        </p>
      )}
    </article>
  );
}
