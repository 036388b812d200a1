import { DeviceApi } from "#src/accounts/deviceApi.ts";
import { isOnlineDeviceStatus, useDeviceStore } from "#src/accounts/deviceStore.ts";
import { inWords } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import type { WorkFolder } from "./chooseFolder.ts";
import { reloadSpaces, type SpaceRecord } from "./useSpaceStore.ts";

/** Workspaces that somebody is just bringing here. */
const onTheirWay = new Map<string, Promise<void>>();

/**
 * From now on the workspace's agents work on this device: in the folder that `find` gives, else in one of the same
 * path. False: the person has thought better of it. Fails with a sentence.
 */
export async function runHere(
  space: SpaceRecord,
  find: () => Promise<WorkFolder | undefined | false>,
): Promise<void> {
  const arrival = find().then((folder) => (folder === false ? undefined : bindHere(space, folder)));
  onTheirWay.set(space.id, arrival);
  try {
    await arrival;
  } finally {
    onTheirWay.delete(space.id);
  }
}

/** For whoever has something for its agents: settles when it is clear where they work. */
export const whenArrived = async (spaceId: string): Promise<void> =>
  onTheirWay.get(spaceId)?.catch(() => undefined);

async function bindHere(space: SpaceRecord, folder: WorkFolder | undefined): Promise<void> {
  const { currentDevice, devices } = useDeviceStore.getState();
  const last = devices.find(({ id }) => id === space.device_id);
  const isAway = last !== undefined && !isOnlineDeviceStatus(last.status);
  try {
    const { id, device_id: lastId = undefined, config_version: version } = space;
    const place = folder && { working_dir: folder.path, working_dir_type: folder.type };
    await inWords(
      DeviceApi.bindSpaceDevice(id, currentDevice!.id, version, isAway, lastId ?? undefined, place),
      i18n.t("chat:executionRecovery.failed", "接管工作空间失败，请稍后重试"),
    );
  } finally {
    await reloadSpaces(space.organization_id);
  }
}
