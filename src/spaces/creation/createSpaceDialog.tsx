import { type FormEvent, useState } from "react";
import { useTranslation } from "react-i18next";
import { useDeviceStore } from "#src/accounts/deviceStore.ts";
import { accounts } from "#src/services/accountsPort.ts";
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
import { createWorkspace } from "./createWorkspace.ts";
import { isValidRemoteWorkingDir } from "./remoteWorkingDir.ts";

const NAME_LENGTH = 100;

/** Creates a workspace on one of the user's devices, in the organisation that the workbench is in. */
export default function CreateSpaceDialog() {
  const { t } = useTranslation("common");
  const { isOpen, close } = useCreateSpaceDialogStore();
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
  const { remote, close } = useCreateSpaceDialogStore();
  const currentDevice = useDeviceStore((state) => state.currentDevice);
  const [name, setName] = useState("");
  const [folder, setFolder] = useState("");
  const [error, setError] = useState("");
  const device = remote?.deviceName ?? currentDevice?.name ?? "";
  const installationId = remote?.installationId ?? currentDevice?.fingerprint;
  // only the host of a device can choose a folder there
  const isHere = installationId === currentDevice?.fingerprint;
  const isFolderWrong = folder !== "" && !isValidRemoteWorkingDir(folder);
  const isReady = Boolean(name.trim()) && (isHere || isValidRemoteWorkingDir(folder));

  const submit = async (event: FormEvent) => {
    event.preventDefault();
    if (isBusy || !isReady || !installationId) return;
    const organizationId = accounts().organizationId();
    if (!organizationId) return setError(t("create.errors.organizationRequired", "请先选择组织"));
    setError("");
    onBusyChange(true);
    try {
      const typedFolder = isHere ? undefined : folder.trim();
      await createWorkspace({ organizationId, installationId, name: name.trim(), folder: typedFolder });
      toast.success(t("create.created", { name: name.trim(), defaultValue: "工作空间「{{name}}」已创建" }));
      close();
    } catch (failure) {
      setError((failure as Error).message);
    } finally {
      onBusyChange(false);
    }
  };
  return (
    <form onSubmit={(event) => void submit(event)} className="flex flex-col gap-4">
      <DialogHeader>
        <DialogTitle>{t("create.title", "创建工作空间")}</DialogTitle>
        <DialogDescription>
          {t("create.onDevice", { device, defaultValue: "它将在设备「{{device}}」上运行。" })}
        </DialogDescription>
      </DialogHeader>
      <Field label={t("create.name", "名称")}>
        <Input
          value={name}
          maxLength={NAME_LENGTH}
          disabled={isBusy}
          onChange={({ target }) => setName(target.value)}
        />
      </Field>
      {!isHere && (
        <Field
          label={t("create.folder", "工作目录")}
          hint={t("create.folderHint", "该设备上文件夹的完整路径")}
          error={isFolderWrong && t("create.folderInvalid", "请输入完整路径，例如 /home/me/project")}
        >
          <Input
            value={folder}
            disabled={isBusy}
            spellCheck={false}
            onChange={({ target }) => setFolder(target.value)}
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
