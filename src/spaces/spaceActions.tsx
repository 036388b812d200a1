/*
 * Builds a workspace's menu entries and the dialogs that they open. Choosing to rename or delete
 * puts the workspace into the hook's state, and that state brings up the matching dialog, so one
 * pair of dialogs serves the menus of many workspaces. The dialog for deleting comes up only after
 * checks on where the workspace runs and whether another one stays on its device. Failures end in
 * a toast, and a dialog that waits for the work gets the error as well.
 */
import { useQuery } from "@tanstack/react-query";
import { FolderOpen, Pencil, Settings2, Trash2 } from "lucide-react";
import { type ReactNode, useState } from "react";
import { useTranslation } from "react-i18next";
import { SITE } from "#protocol/api/site.ts";
import { norvane } from "#src/bridge/host.ts";
import { apiService } from "#src/services/api.ts";
import i18n, { loadTexts } from "#src/services/i18n.ts";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { Field, Input } from "#src/ui/input.tsx";
import type { MenuEntry } from "#src/ui/menuEntries.tsx";
import { NameConfirmDialog } from "#src/ui/nameConfirmDialog.tsx";
import { toast } from "#src/ui/toast.tsx";
import { deleteSpace, updateSpace } from "./changeSpace.ts";
import { resolveSpaceExecutionControl } from "./runLocation.ts";
import { useAgentSettingsSheetStore } from "./useAgentSettingsSheetStore.ts";
import { resolveSpaceWorkingDir, type SpaceRecord, useSpaceStore, workspacesOf } from "./useSpaceStore.ts";

const NAME_LENGTH = 100;

interface SpaceActionsOptions {
  /** The names of what its agents do now, which ends with the workspace. */
  tasksAtWorkIn(spaceId: string): string;
}

/**
 * What people do with a workspace, as entries for its menus. `dialogs` stands beside the menu, whose entries open
 * them.
 */
export function useSpaceActions({ tasksAtWorkIn }: SpaceActionsOptions): {
  entriesOf(space: SpaceRecord): MenuEntry[];
  dialogs: ReactNode;
} {
  const { t } = useTranslation("space");
  const [renamed, setRenamed] = useState<SpaceRecord>();
  const [deleted, setDeleted] = useState<SpaceRecord>();
  const siteHint = useSiteHint(deleted?.id);
  // Asked anew at each render while the dialog is open, so the line about running tasks follows
  // what the agents do.
  const tasks = deleted && tasksAtWorkIn(deleted.id);

  const entriesOf = (space: SpaceRecord): MenuEntry[] => {
    // Without a folder the entry for opening it is false, so whoever goes through the list must
    // expect false and "separator" among the objects.
    const folder = resolveSpaceWorkingDir(space.id);
    return [
      { label: t("actions.rename", "重命名…"), icon: <Pencil />, onSelect: () => setRenamed(space) },
      folder !== undefined && {
        label: t("actions.openFolder", "打开文件夹"),
        icon: <FolderOpen />,
        // Without the second argument attempt swallows the error after its toast, so nothing is
        // left unhandled by the void.
        onSelect: () => void attempt(() => openFolder(folder)),
      },
      {
        label: t("actions.settings", "工作空间设置…"),
        icon: <Settings2 />,
        onSelect: () => useAgentSettingsSheetStore.getState().open("profile-identity", space.id),
      },
      "separator",
      {
        label: t("actions.delete", "删除工作空间"),
        icon: <Trash2 />,
        danger: true,
        onSelect: () => askToDelete(space),
      },
    ];
  };

  /** Asks before a workspace is deleted. Its agents may be at work where it runs, and only that device knows. */
  const askToDelete = (space: SpaceRecord) => {
    // each device on which somebody works keeps one
    const isLast = !workspacesOf(useSpaceStore.getState().spaces, space.organization_id).some(
      ({ id, device_id }) => id !== space.id && device_id === space.device_id,
    );
    // With one workspace on the laptop and one on the server, each is the last on its device,
    // although the organisation has two. A workspace without a device comes back as neither
    // resolving nor remote and is handled like a local one.
    const { isRemoteViewer, isResolving, controlDeviceName } = resolveSpaceExecutionControl(space.id);
    // This case must come first: while the device is unknown isRemoteViewer is false too, and the
    // workspace would pass for a local one.
    if (isResolving)
      toast.info(t("danger.deviceResolvingHint", "正在识别本机设备，请稍候再试删除或移入回收站。"));
    else if (!isRemoteViewer && isLast)
      toast.info(
        t(
          "danger.lastSpaceHint",
          "这是当前 Team 在这台设备上的最后一个 Space，需至少保留一个，不能删除或移入回收站。",
        ),
      );
    else if (!isRemoteViewer) setDeleted(space);
    else
      toast.info(
        controlDeviceName
          ? t(
              "danger.remoteLifecycleHintWithDevice",
              "正在远程查看。删除等操作请回到执行设备「{{device}}」本机进行。",
              { device: controlDeviceName },
            )
          : t("danger.remoteLifecycleHint", "正在远程查看。删除等操作请回到执行设备本机进行。"),
      );
  };

  const openFolder = async (folder: string) => {
    // No host, a host without openPath and an answer without success all end in the same error.
    const opened = await norvane()?.openPath?.(folder);
    if (!opened?.success) throw new Error(t("context:openFile.missing", "文件已删除或不可用"));
  };

  // The key mounts the rename dialog anew for another workspace, so its input starts with that
  // one's name. The delete dialog stays mounted and goes by its open flag, hence the fallbacks for
  // a missing workspace.
  return {
    entriesOf,
    dialogs: (
      <>
        {renamed && <RenameDialog key={renamed.id} space={renamed} onClose={() => setRenamed(undefined)} />}
        <NameConfirmDialog
          open={deleted !== undefined}
          onOpenChange={() => setDeleted(undefined)}
          name={deleted?.name ?? ""}
          title={t("confirm.deleteTitle", { name: deleted?.name, defaultValue: "删除「{{name}}」？" })}
          description={t("confirm.deleteHint", "其中的任务会一并删除，自动化会暂停，本机上的文件会保留。")}
          items={[
            ...(tasks ? [t("confirm.items.stopTasks", "正在运行的任务会停止：{{tasks}}", { tasks })] : []),
            t("confirm.items.keepAgent", "Agent 身份不会被停用或删除"),
            t("confirm.items.keepResources", "组织文档、表格和云端文件不会被删除"),
            deleted?.working_dir
              ? t("confirm.items.keepWorkingDirPath", "本机工作目录会保留在原位置：{{path}}", {
                  path: deleted.working_dir,
                })
              : t("confirm.items.keepWorkingDir", "本机工作目录不会被删除"),
            ...siteHint,
          ]}
          inputLabel={t("confirm.inputLabel", "请输入工作空间名称以确认删除：")}
          confirmText={t("actions.delete", "删除工作空间")}
          onConfirm={() => attempt(() => deleteSpace(deleted!.id), true)}
        />
      </>
    ),
  };
}

/** Says what becomes of sites that others can open, if there are any. */
function useSiteHint(spaceId: string | undefined): readonly string[] {
  // Until an answer is there the hint is an empty list, so the dialog opens at once and gains the
  // line later.
  const { data: hint = [] } = useQuery({
    queryKey: ["site-hint", spaceId],
    queryFn: async () => {
      // The id is there, because the query is enabled only with one.
      const { sites } = await apiService.call(SITE.LIST, { query: { space_id: spaceId! } });
      // One site with a url is enough for the hint; sites without one don't count.
      if (!sites.some(({ url }) => url)) return [];
      // The text is read right afterwards outside of any component, so nothing would render it
      // again once its namespace had arrived.
      await loadTexts(["kivsite"]);
      return [i18n.t("kivsite:settings.deleteHint", "已发布的站点将无法打开，文件夹中的文件会保留。")];
    },
    enabled: spaceId !== undefined,
    staleTime: 0,
  });
  return hint;
}

function RenameDialog({ space, onClose }: { space: SpaceRecord; onClose(): void }) {
  const { t } = useTranslation("space");
  const [name, setName] = useState(space.name);
  const rename = async () => {
    const next = name.trim();
    // For a workspace "Site" the input " Site " is trimmed to the same name and sends nothing, nor
    // does an input of blanks. Both count as success, so Enter closes the dialog.
    if (next && next !== space.name) await attempt(() => updateSpace(space.id, { name: next }), true);
  };
  return (
    <ConfirmDialog
      open
      onOpenChange={onClose}
      title={t("actions.renameTitle", "重命名工作空间")}
      confirmText={t("actions.save", "保存")}
      onConfirm={rename}
    >
      <Field label={t("create.name", "名称")}>
        <Input
          value={name}
          maxLength={NAME_LENGTH}
          onChange={({ target }) => setName(target.value)}
          onFocus={({ target }) => target.select()}
          onEnter={() => void rename().then(onClose, () => undefined)}
        />
      </Field>
    </ConfirmDialog>
  );
}

/** Says in a toast what went wrong; a dialog that waits for it hears of it, too. */
async function attempt(work: () => Promise<unknown>, raises = false): Promise<void> {
  try {
    await work();
  } catch (error) {
    toast.error((error as Error).message);
    // Enter in the rename dialog closes it only on success; without this error it would close on a
    // failed request, too, and the typed name would be lost.
    if (raises) throw error;
  }
}
