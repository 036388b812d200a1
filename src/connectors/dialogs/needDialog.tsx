/*
 * Asks the person to open a folder to a connector's program, and reports back once that is done.
 * Confirming looks for the folder among those already allowed, else shows the folder picker, then
 * adds the result to the connector's reach through `openTo`.
 */
import { FolderOpen } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { McpConnection } from "#protocol/connectors/records.ts";
import { norvane } from "#src/bridge/host.ts";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { Card } from "#src/ui/page.tsx";
import { toastActionFailed } from "../data/errors.ts";
import { openTo } from "../flow/actions.ts";

interface NeedDialogProps {
  connection: McpConnection;
  folder: string;
  onClose: () => void;
  onMet: () => void;
}

/** The program of a connector lies in a folder that it doesn't see, or is to work there. */
export function NeedDialog({ connection, folder, onClose, onMet }: NeedDialogProps) {
  const { t } = useTranslation("space");
  const openFolder = async () => {
    try {
      const known = await norvane()!.folders!.list!();
      // Needs the exact same path and a permission; a listed folder that isn't allowed goes to the
      // picker too.
      const isKnown = known.some((each) => each.isAllowed && each.folder === folder);
      // the person's own choice opens a folder, never a name that a configuration holds
      const [chosen] = isKnown
        ? [folder]
        : await norvane()!.showOpenDialog!({ properties: ["openDirectory"], defaultFolder: folder });
      // No folder picked counts as a failure, so it takes the same path as a host error.
      if (!chosen) throw new Error(t("folder.notAllowed", "Norvane 还不能使用这个文件夹"));
      await openTo(connection.id, chosen);
    } catch (error) {
      toastActionFailed(error);
      // Thrown on after the toast, so the confirm dialog learns of the failure and `onMet` isn't
      // reached.
      throw error;
    }
    onMet();
  };
  return (
    <ConfirmDialog
      open
      onOpenChange={(isOpen) => !isOpen && onClose()}
      title={t("mcpConnections.need.folderTitle", "「{{name}}」需要一个文件夹", { name: connection.name })}
      description={t(
        "mcpConnections.need.folderHint",
        "它的程序在这里，或要在这里工作。它能读取和修改其中的文件。",
      )}
      confirmText={t("mcpConnections.need.openFolder", "打开文件夹")}
      onConfirm={openFolder}
    >
      <Card className="flex items-start gap-2 p-2">
        <FolderOpen size={16} className="mt-0.5 shrink-0" />
        <code className="min-w-0 font-mono text-sm break-all">{folder}</code>
      </Card>
    </ConfirmDialog>
  );
}
