import { create } from "zustand";
import type { UpdateInfo } from "#protocol/host/desktop.ts";
import { norvane, onHostBack } from "#src/bridge/host.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { toastFailure } from "#src/ui/failureToast.ts";
import { toast } from "#src/ui/toast.tsx";

interface UpdateStore {
  /** Newer files of the program lie here than those that run; nothing while they are the same. */
  update: UpdateInfo | null;
  /** Whether the windows are being asked if all may end. */
  isRestarting: boolean;
}

const log = createLogger("Updates");

export const useUpdateStore = create<UpdateStore>()(() => ({ update: null, isRestarting: false }));

/** Called once, when the window starts. */
export function followUpdates(): void {
  const updater = norvane()?.updater;
  updater?.onUpdateEvent?.(({ data }) => {
    useUpdateStore.setState({ update: data });
    tell(data);
  });
  // a browser of the person's own still shows the pages of before
  onHostBack(({ isNew }) => isNew && useUpdateStore.getState().update && location.reload());
  lookForUpdate();
}

/** A window that opens later shows an update, too, and says nothing more. */
export function lookForUpdate(): void {
  norvane()
    ?.updater?.getState?.()
    .then(({ updateInfo }) => updateInfo && useUpdateStore.setState({ update: updateInfo }))
    .catch((error) => log.warn("nobody knows whether there is an update:", error));
}

/** Every window may still keep Norvane running. */
export async function restartForUpdate(): Promise<void> {
  useUpdateStore.setState({ isRestarting: true });
  try {
    await norvane()?.updater?.quitAndInstall?.();
  } catch (error) {
    log.error("Norvane did not start anew:", error);
    toastFailure(error, i18n.t("common:update.failed", "重启失败，请重试"));
  } finally {
    useUpdateStore.setState({ isRestarting: false });
  }
}

const TOLD_FOR_MS = 15_000;

function tell({ version }: UpdateInfo): void {
  toast({
    id: "update",
    title: version
      ? i18n.t("common:update.readyVersion", "v{{version}} 已准备就绪", { version })
      : i18n.t("common:update.ready", "更新已准备就绪"),
    description: i18n.t("common:update.hint", "重启应用即可完成安装。"),
    duration: TOLD_FOR_MS,
    action: { label: i18n.t("common:update.install", "立即安装"), onClick: () => void restartForUpdate() },
  });
}
