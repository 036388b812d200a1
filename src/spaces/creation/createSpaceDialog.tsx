/*
 * Shows the dialog that creates a workspace, either on this device or on the remote one that the
 * dialog store names. The outer component holds only the busy flag, since both the closing of the
 * dialog and the fields of the form depend on it. The form keeps name, folder and error, derives
 * from them whether it may be sent, and passes the values to createSpace. After a success it calls
 * onCreated or else selects a workspace made here, and closes; after a failure it stays open with
 * its message.
 */
import type { WorkFolder } from "#protocol/api/workspace.ts";
import { type FormEvent, useState } from "react";
import { useTranslation } from "react-i18next";
import { useDeviceStore } from "#src/accounts/deviceStore.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { fileNameOf } from "#src/services/paths.ts";
import { Button } from "#src/ui/button.tsx";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "#src/ui/dialog.tsx";
import { Field, Input } from "#src/ui/input.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { toast } from "#src/ui/toast.tsx";
import { useCreateSpaceDialogStore } from "../useCreateSpaceDialogStore.ts";
import { useSpaceListStore } from "../useSpaceListStore.ts";
import { createSpace } from "../createSpace.ts";
import { FolderField } from "./folderField.tsx";
import { isValidRemoteWorkingDir } from "./remoteWorkingDir.ts";

/**
 * Holds for typed names through the input's maxLength and for names taken from a folder through
 * the slice in onChange, because maxLength does not cut a value that is set by code.
 */
const NAME_LENGTH = 100;

/** Creates a workspace on one of the user's devices, in the organisation that the workbench is in. */
export default function CreateSpaceDialog() {
  const { t } = useTranslation("common");
  const { isOpen, close } = useCreateSpaceDialogStore();
  // Kept outside the form because onOpenChange needs it too: while a creation runs, the dialog
  // does not close.
  const [isBusy, setIsBusy] = useState(false);
  return (
    <Dialog open={isOpen} onOpenChange={() => !isBusy && close()}>
      <DialogContent closeLabel={t("close", "关闭")} className="max-w-[440px]">
        <CreateSpaceForm isBusy={isBusy} onBusyChange={setIsBusy} />
      </DialogContent>
    </Dialog>
  );
}

interface CreateSpaceFormProps {
  isBusy: boolean;
  onBusyChange: (isBusy: boolean) => void;
}

/** Lives as long as the dialog is open, so that each opening starts empty. */
function CreateSpaceForm({ isBusy, onBusyChange }: CreateSpaceFormProps) {
  const { t } = useTranslation("space");
  const { remote, onCreated, close } = useCreateSpaceDialogStore();
  const currentDevice = useDeviceStore((state) => state.currentDevice);
  const [name, setName] = useState("");
  // Undefined is a valid choice on this device, where createSpace then makes a folder; for a
  // remote device the form is not ready without one.
  const [folder, setFolder] = useState<WorkFolder>();
  // Set by FolderField only. For a remote device it keeps its initial true, so the typed path
  // alone decides there.
  const [isFolderFree, setIsFolderFree] = useState(true);
  const [error, setError] = useState("");
  // A remote target goes before the current device. If neither is known, isHere is true, but
  // submit stops at the missing id.
  const installationId = remote?.installationId ?? currentDevice?.fingerprint;
  // only the host of a device can choose a folder there
  const isHere = installationId === currentDevice?.fingerprint;
  // An empty remote field is not wrong, only not ready, so no error shows before something is
  // typed. "site" shows the error, "/srv/site" does not.
  const isFolderWrong = !isHere && folder !== undefined && !isValidRemoteWorkingDir(folder.path);
  const isReady = Boolean(name.trim()) && isFolderFree && (isHere || (folder && !isFolderWrong));

  const submit = async (event: FormEvent) => {
    event.preventDefault();
    // Repeats the conditions of the button for any other way to submit, and narrows installationId
    // to a string for the call below.
    if (isBusy || !isReady || !installationId) return;
    // Read at the moment of sending, so it is the organisation that the workbench is in now, not
    // at the opening.
    const organizationId = accounts().organizationId();
    if (!organizationId) return setError(t("create.errors.organizationRequired", "请先选择组织"));
    setError("");
    onBusyChange(true);
    try {
      const id = await createSpace({ organizationId, installationId, name: name.trim(), folder });
      toast.success(t("create.created", { name: name.trim(), defaultValue: "工作空间「{{name}}」已创建" }));
      // A callback takes the place of the selection. Without one, a workspace on another device is
      // created but not selected.
      if (onCreated) onCreated(id);
      else if (isHere) useSpaceListStore.getState().selectSpaceBySpaceId(id);
      close();
    } catch (failure) {
      // The dialog stays open and the fields keep their values, so the user can correct them and
      // send again.
      setError((failure as Error).message);
    } finally {
      // Runs after a success too: the flag lives in the parent, which outlasts the form, and would
      // otherwise keep the next opening locked.
      onBusyChange(false);
    }
  };
  return (
    <form onSubmit={(event) => void submit(event)} className="flex flex-col gap-4">
      <DialogHeader>
        <DialogTitle>{t("create.title", "创建工作空间")}</DialogTitle>
        {!isHere && (
          <DialogDescription>
            {t("create.onDevice", {
              device: remote?.deviceName,
              defaultValue: "它将在设备「{{device}}」上运行。",
            })}
          </DialogDescription>
        )}
      </DialogHeader>
      <Field label={t("create.name", "名称")}>
        <Input
          value={name}
          maxLength={NAME_LENGTH}
          disabled={isBusy}
          onChange={({ target }) => setName(target.value)}
        />
      </Field>
      {isHere ? (
        <FolderField
          folder={folder}
          isDisabled={isBusy}
          onError={setError}
          onChange={(chosen, isFree) => {
            setFolder(chosen);
            setIsFolderFree(isFree);
            // A name already typed wins over the folder's. The updater form sees what was typed
            // while the choice was still open; a folder name of 120 characters is cut to 100.
            if (chosen) setName((typed) => typed.trim() || fileNameOf(chosen.path).slice(0, NAME_LENGTH));
          }}
        />
      ) : (
        <Field
          label={t("create.folder", "工作目录")}
          hint={t("create.folderHint", "该设备上文件夹的完整路径")}
          error={isFolderWrong && t("create.folderInvalid", "请输入完整路径，例如 /home/me/project")}
        >
          <Input
            value={folder?.path ?? ""}
            disabled={isBusy}
            spellCheck={false}
            onChange={({ target }) =>
              setFolder(target.value ? { path: target.value, type: "mixed" } : undefined)
            }
          />
        </Field>
      )}
      {error && <StatusNotice tone="danger" description={error} />}
      <DialogFooter>
        <Button disabled={isBusy} onClick={close}>
          {t("common:cancel", "取消")}
        </Button>
        <Button type="submit" variant="primary" disabled={!isReady} loading={isBusy}>
          {t("create.submit", "创建")}
        </Button>
      </DialogFooter>
    </form>
  );
}
