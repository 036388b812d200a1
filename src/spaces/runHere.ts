import { DeviceApi } from "#src/accounts/deviceApi.ts";
import { isOnlineDeviceStatus, useDeviceStore } from "#src/accounts/deviceStore.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { updateSpace } from "./changeSpace.ts";
import type { WorkFolder } from "./chooseFolder.ts";
import { reloadSpaces, type SpaceRecord } from "./useSpaceStore.ts";

/** From now on the workspace's agents work on this device, also in another folder. Fails with a sentence. */
export async function runHere(space: SpaceRecord, folder?: WorkFolder): Promise<void> {
  const { currentDevice, devices } = useDeviceStore.getState();
  const last = devices.find(({ id }) => id === space.device_id);
  const isAway = last !== undefined && !isOnlineDeviceStatus(last.status);
  try {
    const { id, device_id: lastId = undefined, config_version: version } = space;
    await DeviceApi.bindSpaceDevice(id, currentDevice!.id, version, isAway, lastId ?? undefined);
    if (folder) await updateSpace(id, { working_dir: folder.path, working_dir_type: folder.type });
  } catch (error) {
    const whatFailed = i18n.t("chat:executionRecovery.failed", "接管工作空间失败，请稍后重试");
    throw new Error(failureText(error, whatFailed), { cause: error });
  } finally {
    await reloadSpaces(space.organization_id);
  }
}
