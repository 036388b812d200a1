/*
 * Lets the user choose a folder of this device, or leave the field empty for a new one. The chosen
 * folder lives in the parent: each choice goes up through onChange together with whether it is
 * free, and comes back as a prop. From that prop the field works out which workspace uses the
 * folder, and then warns and offers to open that workspace instead.
 */
import { Folder, X } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { WorkFolder } from "#protocol/api/workspace.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { shortenPath } from "#src/services/paths.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { Field, Input } from "#src/ui/input.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { useCreateSpaceDialogStore } from "../useCreateSpaceDialogStore.ts";
import { useSpaceListStore } from "../useSpaceListStore.ts";
import { chooseWorkFolder, findWorkingDirConflict, textOfConflict } from "../chooseFolder.ts";

interface FolderFieldProps {
  folder: WorkFolder | undefined;
  isDisabled: boolean;
  /** Nothing: the workspace gets a folder of its own. Not free is one in which another workspace works. */
  onChange(folder: WorkFolder | undefined, isFree: boolean): void;
  /**
   * Also called with an empty string, which takes away the message of an earlier attempt.
   */
  onError(message: string): void;
}

/** How many characters of a path fit into the field beside its button. */
const PATH_LENGTH = 42;

/** The folder of this device in which a new workspace works. */
export function FolderField({ folder, isDisabled, onChange, onError }: FolderFieldProps) {
  const { t } = useTranslation("space");
  // Worked out on each render and not kept in state, so the warning goes as soon as the folder is
  // cleared or replaced.
  const usedBy = folder && findUser(folder);
  const choose = async () => {
    onError("");
    try {
      const chosen = await chooseWorkFolder();
      // Without a result the former folder stays. A folder in use is still passed on, with isFree
      // false: the field can then show it with its warning while the form refuses to submit.
      if (chosen) onChange(chosen, !findUser(chosen));
    } catch (error) {
      onError((error as Error).message);
    }
  };
  return (
    <>
      <Field
        label={t("create.folder", "工作目录")}
        hint={!folder && t("create.ownFolderHint", "不选择时，Norvane 会新建一个文件夹")}
      >
        <Input
          readOnly
          value={folder ? shortenPath(folder.path, PATH_LENGTH) : ""}
          title={folder?.path}
          disabled={isDisabled}
          icon={<Folder aria-hidden />}
          placeholder={t("create.ownFolder", "新文件夹")}
          onClick={() => void choose()}
          trailing={
            <>
              {folder && (
                <IconButton
                  size="small"
                  label={t("create.clearFolder", "不使用此文件夹")}
                  disabled={isDisabled}
                  onClick={() => onChange(undefined, true)}
                >
                  <X size={14} />
                </IconButton>
              )}
              <Button variant="ghost" size="small" disabled={isDisabled} onClick={() => void choose()}>
                {t("create.chooseFolder", "选择…")}
              </Button>
            </>
          }
        />
      </Field>
      {usedBy && (
        <StatusNotice
          tone="warning"
          description={textOfConflict(usedBy)}
          actions={
            <Button
              onClick={() => {
                // Goes to the workspace that already uses the folder. Nothing is created, so the
                // dialog closes without calling onCreated.
                useSpaceListStore.getState().selectSpaceBySpaceId(usedBy.id);
                useCreateSpaceDialogStore.getState().close();
              }}
            >
              {t("create.openExisting", "打开")}
            </Button>
          }
        />
      )}
    </>
  );
}

/**
 * Without an organisation there is nothing to compare with and the folder counts as free; the
 * form's submit stops later at the missing organisation.
 */
function findUser({ path }: WorkFolder) {
  const organizationId = accounts().organizationId();
  return organizationId ? findWorkingDirConflict(organizationId, path) : undefined;
}
