import { FolderOpen, TriangleAlert } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { McpConnection } from "#protocol/connectors/records.ts";
import { norvane } from "#src/bridge/host.ts";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { Card } from "#src/ui/page.tsx";
import { toastActionFailed } from "../data/errors.ts";
import { localMcp } from "../data/queries.ts";
import type { Need } from "../flow/probe.ts";

interface NeedDialogProps {
  need: Need;
  connection: McpConnection;
  onClose: () => void;
  onMet: () => void;
}

/** What a connector's program wants before it starts: a folder of the person's, or all of their rights. */
export function NeedDialog({ need, connection, onClose, onMet }: NeedDialogProps) {
  const { t } = useTranslation("space");
  const { name } = connection;
  const isFolder = need.kind === "folder";

  const meet = async () => {
    try {
      if (isFolder) await openFolder();
      else await localMcp().allowProgram(connection.id, need.detail);
    } catch (error) {
      toastActionFailed(error);
      throw error;
    }
    onMet();
  };
  async function openFolder() {
    const isKnown = (await norvane()!.folders!.list!()).some(
      (each) => each.isAllowed && each.folder === need.detail,
    );
    // the person's own choice in the dialog opens a folder, never a name that a configuration holds
    const [folder] = isKnown
      ? [need.detail]
      : await norvane()!.showOpenDialog!({ properties: ["openDirectory"], defaultFolder: need.detail });
    if (!folder) throw new Error(t("folder.notAllowed", "Norvane 还不能使用这个文件夹"));
    const { folders = [], ports = [] } = connection.reach ?? {};
    await localMcp().setReach(connection.id, { folders: [...new Set([...folders, folder])], ports });
  }
  return (
    <ConfirmDialog
      open
      onOpenChange={(isOpen) => !isOpen && onClose()}
      title={
        isFolder
          ? t("mcpConnections.need.folderTitle", "「{{name}}」需要一个文件夹", { name })
          : t("mcpConnections.need.programTitle", "允许「{{name}}」运行程序？", { name })
      }
      description={
        isFolder
          ? t("mcpConnections.need.folderHint", "它的程序在这里，或要在这里工作。它能读取和修改其中的文件。")
          : t(
              "mcpConnections.need.programHint",
              "这台电脑上没有沙箱。此程序会获得你的全部权限，只运行你信任的程序。",
            )
      }
      confirmText={
        isFolder
          ? t("mcpConnections.need.openFolder", "打开文件夹")
          : t("mcpConnections.need.run", "允许运行")
      }
      onConfirm={meet}
    >
      <Card className="flex items-start gap-2 p-2">
        {isFolder ? (
          <FolderOpen size={16} className="mt-0.5 shrink-0" />
        ) : (
          <TriangleAlert size={16} className="mt-0.5 shrink-0 text-warning" />
        )}
        <code className="min-w-0 font-mono text-sm break-all whitespace-pre-wrap">{need.detail}</code>
      </Card>
    </ConfirmDialog>
  );
}
