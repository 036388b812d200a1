/*
 * Shows the Nimlets of one workspace, either as a list or, when one is selected, as that Nimlet's
 * own page with its activity. The instances come from a shared query and the selection from the
 * Nimlet store, kept for each workspace. Installing, reviewing, editing and uninstalling go
 * through dialogs, and the changes made here reach the list by way of `refreshNimlets`, which
 * makes the queries load again.
 */
import { ArrowLeft, Puzzle } from "lucide-react";
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import {
  type InstalledNimlet,
  isAtWork,
  isOnSites,
  NIMLET,
  type NimletDetail,
} from "#protocol/api/nimlet.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { useShownPagesStore } from "#src/browser/webPanels.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { LoadFailure, StatusNotice } from "#src/ui/notices.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { toast } from "#src/ui/toast.tsx";
import { NimletActivity } from "./activity.tsx";
import { NimletEditorDialog } from "./editorDialog.tsx";
import { InstallDialog } from "./installDialog.tsx";
import { changeInstance, refreshNimlets, useNimletInstances, useOfferedNimlets } from "./instances.ts";
import { NimletSandboxView } from "./nimletSandboxView.tsx";
import { startNimletTaskSession } from "./newNimletTask.ts";
import { InstalledNimletRow, NimletAvailableRow } from "./rows.tsx";
import { openPanel, selectNimlet, useNimletStore } from "./useNimletStore.ts";

/**
 * The dialog that the list has open. One value holds it, so two dialogs can't be open at once. An
 * install with an `instance` is the review of changed texts; without one it is a first install.
 */
type Asking =
  | { kind: "install"; nimletId: string; instance?: InstalledNimlet }
  | { kind: "uninstall"; instance: InstalledNimlet }
  | { kind: "edit"; nimlet: NimletDetail };

/** The helpers of a workspace: those at work, and those that could be. */
export default function NimletPanel({ spaceId }: { spaceId: string | null }) {
  const { t } = useTranslation("nimlets");
  const { data: instances, error, refetch } = useNimletInstances(spaceId);
  // Read before the early returns below, since React needs the same hooks in the same order at
  // each render.
  const selectedId = useNimletStore(({ selected }) => selected[spaceId ?? ""]);
  // Tells the store that this workspace's panel is open, which `NimletsAtWork` reads to decide on
  // background scripts. What `openPanel` returns goes to React as the cleanup for when the
  // workspace changes or the panel goes away.
  useEffect(() => (spaceId ? openPanel(spaceId) : undefined), [spaceId]);
  if (!spaceId)
    return (
      <EmptyState
        className="m-auto"
        icon={<Puzzle />}
        title={t("panel.noSpace", "Nimlet 属于工作空间")}
        description={t("panel.noSpaceHint", "打开一个任务后即可使用。")}
      />
    );
  // Checked before the data: a query whose reload failed keeps its old data beside the error, and
  // then the failure is shown, not the old list.
  if (error)
    return (
      <div className="p-3">
        <LoadFailure
          title={failureText(error, t("home.loadError", "加载 Nimlets 失败"))}
          onRetry={() => void refetch()}
        />
      </div>
    );
  // Neither data nor error means that the first load is still under way.
  if (!instances) return <Spinner late className="m-auto" />;
  // The store keeps only an id, so the instance is looked up anew in the current list. An id that
  // is no longer there, as after an uninstall, leads back to the list.
  const selected = instances.find(({ id }) => id === selectedId);
  return selected ? (
    <OpenNimlet instance={selected} spaceId={spaceId} onBack={() => selectNimlet(spaceId, undefined)} />
  ) : (
    <NimletList spaceId={spaceId} instances={instances} />
  );
}

interface OpenNimletProps {
  instance: InstalledNimlet;
  spaceId: string;
  onBack: () => void;
}

/** A Nimlet at work, with its own page above and what it did below. */
function OpenNimlet({ instance, spaceId, onBack }: OpenNimletProps) {
  const { t } = useTranslation("nimlets");
  // Kept apart from `is_changed`, so the dialog stays mounted until it closes itself, even when a
  // refresh has already taken the warning away.
  const [isReviewing, setReviewing] = useState(false);
  // A page of nothing but blanks counts as none. With a page the space is shared three to one
  // between page and activity; without one the activity gets all of it.
  const hasPage = isAtWork(instance) && instance.nimlet.panel_html.trim() !== "";
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <header className="flex h-10 shrink-0 items-center gap-1 border-b border-line px-2">
        <IconButton label={t("panel.back", "返回列表")} onClick={onBack}>
          <ArrowLeft size={16} />
        </IconButton>
        <h2 className="min-w-0 truncate font-semibold">{instance.nimlet.name}</h2>
      </header>
      {instance.is_changed && (
        <StatusNotice
          tone="warning"
          className="m-2"
          title={t("row.changed", "已被修改，查看后才会继续运行")}
          actions={
            <Button size="small" onClick={() => setReviewing(true)}>
              {t("row.review", "查看")}
            </Button>
          }
        />
      )}
      {isReviewing && (
        <InstallDialog
          nimletId={instance.nimlet.id}
          instance={instance}
          spaceId={spaceId}
          onClose={() => setReviewing(false)}
        />
      )}
      {hasPage && <NimletSandboxView instance={instance} part="panel" className="min-h-0 flex-3" />}
      <div className="min-h-0 flex-1 overflow-y-auto border-t border-line">
        <NimletActivity instance={instance} />
      </div>
    </div>
  );
}

/**
 * Installed Nimlets come first, then those on offer. This component owns the open dialog, so the
 * rows only report what was clicked. A changed instance opens its review on a click, not its page.
 */
function NimletList({ spaceId, instances }: { spaceId: string; instances: readonly InstalledNimlet[] }) {
  const { t } = useTranslation("nimlets");
  const organizationId = useOrganizationStore(({ selectedOrganization }) => selectedOrganization?.id);
  // While the offers load, or when they fail to, this is an empty list and the section for them is
  // left out.
  const { data: offered = [] } = useOfferedNimlets(organizationId);
  const pages = useShownPagesStore();
  const [asking, setAsking] = useState<Asking | null>(null);
  const [isStarting, setStarting] = useState(false);
  // Leaves out what is installed here, and what is disabled unless it is the person's own. Of
  // offers 1, 2 and 3, with 2 installed and 3 disabled by another maker, only 1 remains.
  const available = offered.filter(
    ({ id, status, is_own }) =>
      (status !== "disabled" || is_own) && !instances.some(({ nimlet }) => nimlet.id === id),
  );
  // Active means at work with one of its sites shown in this workspace. A matching page that
  // belongs to another workspace doesn't count.
  const isActive = (instance: InstalledNimlet) =>
    isAtWork(instance) &&
    Object.values(pages).some(
      (page) => page?.spaceId === spaceId && isOnSites(page.url, instance.nimlet.sites),
    );
  // Failures end in a toast with the given fallback text, so the rows can call this without
  // waiting. `changeInstance` refreshes the queries itself once the server has accepted the
  // change.
  const change = (instance: InstalledNimlet, next: Parameters<typeof changeInstance>[1], failed: string) =>
    changeInstance(instance.id, next).catch((error) => toast.error(failureText(error, failed)));
  // Passing the instance along makes `InstallDialog` update it and not install the Nimlet again.
  const review = (instance: InstalledNimlet) =>
    setAsking({ kind: "install", nimletId: instance.nimlet.id, instance });
  // For Nimlets on offer: the detail is fetched at each click, and the editor opens only once it
  // has arrived. An installed one carries its detail in `instance.nimlet` and needs no call.
  const edit = async (nimletId: string) => {
    try {
      setAsking({ kind: "edit", nimlet: await apiService.call(NIMLET.DETAIL(nimletId)) });
    } catch (failure) {
      toast.error(failureText(failure, t("toast.loadFailed", "加载失败")));
    }
  };
  // `startNimletTaskSession` catches the errors of its own calls, so the button stops loading
  // after a failure too.
  const create = async () => {
    setStarting(true);
    await startNimletTaskSession(spaceId);
    setStarting(false);
  };
  // Used in two places, of which one is rendered at a time: in the empty state, or below the
  // installed rows.
  const askAgent = (
    <Button loading={isStarting} onClick={() => void create()}>
      {t("empty.askAgent", "让 Agent 创建 Nimlet")}
    </Button>
  );
  return (
    <div className="flex min-h-0 flex-1 flex-col overflow-y-auto">
      {instances.length === 0 ? (
        <EmptyState
          className="mx-auto my-6"
          icon={<Puzzle />}
          title={t("empty.title", "还没有 Nimlet")}
          description={t("empty.description")}
          action={askAgent}
        />
      ) : (
        <>
          <Heading title={t("section.installed", "已安装")} />
          <ul>
            {instances.map((instance) => (
              <InstalledNimletRow
                key={instance.id}
                instance={instance}
                isActive={isActive(instance)}
                onOpen={() => (instance.is_changed ? review(instance) : selectNimlet(spaceId, instance.id))}
                onPin={(pinned) => void change(instance, { pinned }, t("toast.pinFailed", "钉选操作失败"))}
                onEnable={(is_enabled) =>
                  void change(instance, { is_enabled }, t("toast.enableFailed", "启用失败"))
                }
                onEdit={() => setAsking({ kind: "edit", nimlet: instance.nimlet })}
                onUninstall={() => setAsking({ kind: "uninstall", instance })}
              />
            ))}
          </ul>
          <div className="px-3 py-2">{askAgent}</div>
        </>
      )}
      {available.length > 0 && (
        <>
          <Heading title={t("section.available", "可安装")} />
          <ul>
            {available.map((nimlet) => (
              <NimletAvailableRow
                key={nimlet.id}
                nimlet={nimlet}
                onInstall={() => setAsking({ kind: "install", nimletId: nimlet.id })}
                onEdit={() => void edit(nimlet.id)}
              />
            ))}
          </ul>
        </>
      )}
      {asking?.kind === "install" && (
        <InstallDialog
          nimletId={asking.nimletId}
          instance={asking.instance}
          spaceId={spaceId}
          onClose={() => setAsking(null)}
        />
      )}
      {asking?.kind === "edit" && (
        <NimletEditorDialog nimlet={asking.nimlet} onClose={() => setAsking(null)} />
      )}
      {asking?.kind === "uninstall" && (
        <UninstallDialog instance={asking.instance} onClose={() => setAsking(null)} />
      )}
    </div>
  );
}

const Heading = ({ title }: { title: string }) => (
  <h2 className="px-3 pt-3 pb-1 text-sm font-semibold text-muted">{title}</h2>
);

/**
 * Asks before an instance is removed from its workspace. The Nimlet itself isn't deleted by this
 * call, which names the instance's id and not the Nimlet's.
 */
function UninstallDialog({ instance, onClose }: { instance: InstalledNimlet; onClose: () => void }) {
  const { t } = useTranslation("nimlets");
  const { name } = instance.nimlet;
  return (
    <ConfirmDialog
      open
      onOpenChange={(isOpen) => isOpen || onClose()}
      title={t("action.uninstall", "卸载")}
      description={t("confirm.uninstall", { name })}
      confirmText={t("action.uninstall", "卸载")}
      variant="destructive"
      onConfirm={async () => {
        try {
          await apiService.call(NIMLET.UNINSTALL(instance.id), { method: "DELETE" });
          toast.success(t("toast.uninstallSuccess", { name }));
        } catch (error) {
          toast.error(failureText(error, t("toast.uninstallFailed", "卸载失败")));
          // The toast has told the person; throwing on lets the dialog see that it failed.
          throw error;
        } finally {
          // Runs after a failure as well, since the instance may be gone already and the list out
          // of date. It also has the web pages load their scripts anew.
          await refreshNimlets();
        }
      }}
    />
  );
}
