/*
 * Shows what the host process knows about working on this device: the folders the user has decided
 * on, whether file history is kept, and whether commands of agents are boxed in. Each card runs
 * its own query over the norvane() bridge, so one can be missing without holding up the others.
 * Every step into the bridge is optional, and where it has no answer the query gives an empty list
 * or null, as React Query doesn't accept undefined as a result. Only the folder list can be
 * changed here, by forgetting an entry and then fetching again.
 */
import { useQuery } from "@tanstack/react-query";
import { Folder, FolderX, History, ShieldAlert, ShieldCheck } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { KnownFolder } from "#protocol/host/folders.ts";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { shownNameOf } from "#src/accounts/organizationName.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { norvane } from "#src/bridge/host.ts";
import { formatFileSize } from "#src/services/fileSize.ts";
import { createLogger } from "#src/services/log.ts";
import { inSentences } from "#src/services/phrases.ts";
import { Badge } from "#src/ui/badge.tsx";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Card, ListCard, Page } from "#src/ui/page.tsx";
import { toast } from "#src/ui/toast.tsx";

const log = createLogger("Folders");

/** The folders of this device in which Norvane may work, as the user answered. */
export default function FoldersPanel() {
  const { t } = useTranslation("settings");
  const userId = useAuthStore((state) => state.user?.id);
  // The user id is part of the key, so after a change of account the cached answers of the one
  // before aren't shown.
  const { data: folders, refetch } = useQuery({
    queryKey: ["known-folders", userId],
    queryFn: async () => (await norvane()?.folders?.list?.()) ?? [],
    // answers come from dialogs and other windows, too
    staleTime: 0,
  });
  // Removes one answer and reads the list again. The list is never edited here, so what shows is
  // what the host reports.
  const forget = async (known: KnownFolder) => {
    try {
      await norvane()?.folders?.forget?.(known);
    } catch (error) {
      log.warn("forget failed:", error);
      // The error is caught here because the click handler drops the promise, and nobody else
      // would tell the user.
      toast.error(t("folders.failed", "移除失败，请稍后重试"));
    }
    // Runs after a failure too, so the list shows whether the entry is still there.
    await refetch();
  };
  // Until the first answer folders is undefined and neither folder card shows, which keeps the
  // text for an empty list from flashing up. The same folder may be listed for several
  // organisations, so the row key joins the organisation id and the folder.
  return (
    <Page
      title={t("sections.folders", "本机文件夹")}
      subtitle={t("folders.subtitle", "Norvane 可以在这台设备的哪些文件夹中工作。")}
    >
      {folders?.length === 0 && (
        <Card>
          <EmptyState
            className="py-8"
            icon={<Folder size={28} strokeWidth={1.5} aria-hidden />}
            title={t("folders.empty", "还没有文件夹")}
            description={t(
              "folders.emptyDescription",
              "你为工作空间选择的文件夹会显示在这里。Norvane 为智能体创建的文件夹始终可用。",
            )}
          />
        </Card>
      )}
      {folders && folders.length > 0 && (
        <ListCard title={t("folders.listTitle", "你决定过的文件夹")}>
          {folders.map((known) => (
            <FolderRow
              key={`${known.organizationId} ${known.folder}`}
              known={known}
              onForget={() => void forget(known)}
            />
          ))}
        </ListCard>
      )}
      <HistoryCard />
      <CommandBoxCard />
    </Page>
  );
}

/** Whether files come back that an agent has changed or deleted, and what that takes of this device. */
function HistoryCard() {
  const { t } = useTranslation("settings");
  const { data: history } = useQuery({
    queryKey: ["file-history"],
    // Null stands for a host that has nothing to say about history, and the card then stays away.
    queryFn: async () => (await norvane()?.folders?.history?.()) ?? null,
    staleTime: 0,
  });
  if (!history) return null;
  // The size is left out at 0 bytes, so a history that holds nothing yet shows just its sentence.
  return (
    <ListCard title={t("folders.historyTitle", "文件历史")}>
      <li className="flex gap-3 px-4 py-3">
        <History size={16} className="mt-0.5 shrink-0 text-muted" aria-hidden />
        <p className="min-w-0 flex-1">
          {history.isKept
            ? t("folders.historyKept", "Norvane 会保留文件夹的早期状态，以便恢复 Agent 修改或删除的文件。")
            : t(
                "folders.historyMissing",
                "没有 Git，Agent 修改或删除的文件就无法恢复，因此删除前会先询问你。请安装 Git 并重新启动 Norvane。",
              )}
        </p>
        {history.bytes > 0 && (
          <span className="shrink-0 text-muted tabular-nums">{formatFileSize(history.bytes)}</span>
        )}
      </li>
    </ListCard>
  );
}

/** What keeps commands of agents from everything else on this device, and what doesn't. */
function CommandBoxCard() {
  const { t } = useTranslation("settings");
  const { data: box } = useQuery({
    queryKey: ["command-box"],
    // Unlike the two queries above, this one sets no staleTime and follows the defaults of the
    // query client.
    queryFn: async () => (await norvane()?.agentSecurity?.getCommandBox?.()) ?? null,
  });
  if (!box) return null;
  // Icon and sentences all hang on isThere, so they can't contradict each other. The needs field
  // adds a line on what would help: "program" asks for bubblewrap, "permission" takes its text
  // from the chat texts, and any other value adds nothing.
  const Icon = box.isThere ? ShieldCheck : ShieldAlert;
  // Without a box the sentence about network reach is passed as false, since that limit holds only
  // for boxed commands. The sentence with the remaining cautions is passed in both cases.
  return (
    <ListCard title={t("folders.commandsTitle", "Agent 的命令")}>
      <li className="flex gap-3 px-4 py-3">
        <Icon size={16} className="mt-0.5 shrink-0 text-muted" aria-hidden />
        <div className="flex flex-col gap-1">
          <p>
            {box.isThere
              ? t("folders.commandsBoxed", "命令只能修改已打开的文件夹，也看不到你的密钥和其他文件。")
              : t("folders.commandsFree", "这台设备无法隔离命令，因此 Agent 在运行命令前会先询问你。")}
          </p>
          {box.needs === "program" && (
            <p>{t("folders.installBubblewrap", "安装 bubblewrap 并重新启动 Norvane 后，命令会被隔离。")}</p>
          )}
          {box.needs === "permission" && <p>{t("chat:approval.lacks.box_permission")}</p>}
          <p className="text-sm text-muted">
            {inSentences(
              box.isThere && t("folders.commandsReach", "在网络上，命令只能访问软件包仓库和你允许的网站。"),
              t(
                "folders.commandsLimits",
                "运行 Agent 写的内容（包括测试）之前请先查看；命令仍在创建的文件夹，请等命令结束后再打开。",
              ),
            )}
          </p>
        </div>
      </li>
    </ListCard>
  );
}

/**
 * One decided folder, refused ones included. The row only reports the click; FoldersPanel does the
 * removing and the fetching.
 */
function FolderRow({ known, onForget }: { known: KnownFolder; onForget: () => void }) {
  const { t } = useTranslation("settings");
  const { folder, organizationId, isAllowed } = known;
  // May find nothing, for instance when the store doesn't list that organisation. The row then
  // leaves out the second line but can still be removed.
  const organization = useOrganizationStore(({ organizations }) =>
    organizations.find(({ id }) => id === organizationId),
  );
  const Icon = isAllowed ? Folder : FolderX;
  return (
    <li className="flex items-center gap-3 px-4 py-3">
      <Icon size={16} className="shrink-0 text-muted" aria-hidden />
      <div className="min-w-0 flex-1">
        <div className="flex items-center gap-2">
          <span className="truncate" title={folder}>
            {folder}
          </span>
          {!isAllowed && <Badge tone="warning">{t("folders.refused", "不允许")}</Badge>}
        </div>
        {organization && <div className="truncate text-sm text-muted">{shownNameOf(t, organization)}</div>}
      </div>
      <Button size="small" onClick={onForget}>
        {t("folders.forget", "移除")}
      </Button>
    </li>
  );
}
