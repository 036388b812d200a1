/*
 * Watches the folder health of one workspace and draws a notice for two of its states: the folder
 * can't be reached, or the workspace runs on another device. Each notice carries the action that
 * ends its state, choosing a folder or moving the work to this device. Both actions run through
 * one wrapper that holds the busy state and shows failures as a toast.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { DeviceApi } from "#src/accounts/deviceApi.ts";
import { useDeviceStore } from "#src/accounts/deviceStore.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { shortenPath } from "#src/services/paths.ts";
import { Button } from "#src/ui/button.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { toast } from "#src/ui/toast.tsx";
import { relocateSpace } from "./changeSpace.ts";
import { reloadSpaces, type SpaceRecord, useSpaceStore } from "./useSpaceStore.ts";
import { useWorkspaceRootHealth } from "./workingDirHealth.ts";

const PATH_LENGTH = 60;

/** Says why agents can't work in a space, and offers the way out. Draws nothing while all is well. */
export function WorkingDirNotice({ spaceId }: { spaceId: string }) {
  const space = useSpaceStore(({ spaces }) => spaces.find(({ id }) => id === spaceId));
  // The key gives each space a fresh Notice, so a busy state never carries over to the next one.
  // Spaces of other types draw nothing.
  return space?.type === "workspace" ? <Notice key={space.id} space={space} /> : null;
}

function Notice({ space }: { space: SpaceRecord }) {
  const { t } = useTranslation(["space", "chat"]);
  const { status, retry } = useWorkspaceRootHealth(space);
  const { devices, currentDevice } = useDeviceStore();
  const [isBusy, setIsBusy] = useState(false);

  // The work reports failure by throwing an Error whose message people can read. The finally frees
  // the buttons after success and failure alike.
  const mend = async (work: () => Promise<void>) => {
    setIsBusy(true);
    try {
      await work();
    } catch (error) {
      toast.error((error as Error).message);
    } finally {
      setIsBusy(false);
    }
  };
  const relocate = async () => {
    // A falsy answer means that no folder was saved, so nothing is announced.
    if (await relocateSpace(space.id)) toast.success(t("workingDir.saved", "工作目录已保存"));
  };

  if (status === "unreachable")
    return (
      <StatusNotice
        tone="warning"
        title={t("workingDir.bannerTitle", "Agent 工作目录不可访问")}
        description={
          <>
            <div title={space.working_dir}>{shortenPath(space.working_dir ?? "", PATH_LENGTH)}</div>
            {t("workingDir.bannerHint", "可能被移动、改名或删除，或外置盘未挂载。")}
          </>
        }
        actions={
          <>
            <Button variant="ghost" disabled={isBusy} onClick={retry}>
              {t("workingDir.retryAction", "重试")}
            </Button>
            <Button loading={isBusy} onClick={() => void mend(relocate)}>
              {t("workingDir.relocateAction", "重新选择...")}
            </Button>
          </>
        }
      />
    );
  if (status === "elsewhere") {
    // If the device isn't in the list, there is no name and the notice goes without its
    // description.
    const device = devices.find(({ id }) => id === space.device_id)?.name;
    return (
      <StatusNotice
        title={t("workingDir.elsewhereTitle", "这个工作空间不在本机运行")}
        description={
          device && t("workingDir.elsewhereHint", { device, defaultValue: "它的文件在「{{device}}」上。" })
        }
        actions={
          <Button loading={isBusy} onClick={() => void mend(() => takeOver(space, currentDevice!.id))}>
            {t("chat:executionRecovery.action", "改用此设备运行")}
          </Button>
        }
      />
    );
  }
  // Covers "checking" as well as "ok", so no warning flashes up while the folder is still being
  // looked at.
  return null;
}

/** From now on it works on this device. Whether its folder is here, too, shows afterwards. */
async function takeOver(space: SpaceRecord, deviceId: string): Promise<void> {
  // The failure is thrown again with a readable text, since mend shows the message as it is. The
  // spaces are reloaded in both cases, and the button stays busy until that is done.
  try {
    await DeviceApi.bindSpaceDevice(space.id, deviceId, space.config_version);
  } catch (error) {
    throw new Error(failureText(error, i18n.t("space:device.bindFailed", "执行设备绑定失败")), {
      cause: error,
    });
  } finally {
    await reloadSpaces(space.organization_id);
  }
}
