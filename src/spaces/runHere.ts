import type { WorkFolder } from "#protocol/api/workspace.ts";
import { CHAT } from "#protocol/api/chat.ts";
import { shorten } from "#protocol/shorten.ts";
import { DeviceApi } from "#src/accounts/deviceApi.ts";
import { isOnlineDeviceStatus, useDeviceStore } from "#src/accounts/deviceStore.ts";
import { apiService } from "#src/services/api.ts";
import { inWords } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { notify } from "#src/ui/notify.ts";
import { reloadSpaces, type SpaceRecord } from "./useSpaceStore.ts";

/** How often is asked whether there is still something to end. */
const LOOK_MS = 2_000;

/** Workspaces that somebody is just bringing here. */
const onTheirWay = new Map<string, Promise<void>>();

/**
 * Has the workspace's agents work on this device from now on: in the folder that `find` gives, else in one of the same
 * path. False: the person has thought better of it. Fails with a sentence.
 */
export async function runHere(
  space: SpaceRecord,
  find: () => Promise<WorkFolder | undefined | false>,
): Promise<void> {
  const arrival = find().then(async (folder) => {
    if (folder !== false && (await endLeftWork(space))) await bindHere(space, folder);
  });
  onTheirWay.set(space.id, arrival);
  try {
    await arrival;
  } finally {
    onTheirWay.delete(space.id);
  }
}

/** Settles when it is clear where a workspace's agents work, for whoever has something for them. */
export const whenArrived = async (spaceId: string): Promise<void> =>
  onTheirWay.get(spaceId)?.catch(() => undefined);

/** Commands and subagents go on in the folder there, which nobody would look at any more. */
async function endLeftWork({ id, device_id: deviceId }: SpaceRecord): Promise<boolean> {
  // a device that is away ends nothing
  const { names } = await apiService.call(CHAT.LEFT_WORK(id)).catch(() => ({ names: [] }));
  if (names.length === 0) return true;
  const device = useDeviceStore.getState().devices.find((one) => one.id === deviceId)?.name ?? "";
  const question = {
    title: i18n.t("chat:executionRecovery.leftWorkTitle", {
      device,
      defaultValue: "结束还在「{{device}}」上运行的任务？",
    }),
    description: names.map((name) => shorten(name, 100)).join("\n"),
    confirmLabel: i18n.t("chat:executionRecovery.endLeftWork", "结束并在此运行"),
  };
  const { promise: hasEnded, resolve } = Promise.withResolvers<boolean>();
  const timer = setInterval(() => {
    const left = apiService.call(CHAT.LEFT_WORK(id));
    void left.then((now) => now.names.length === 0 && resolve(true)).catch(() => undefined);
  }, LOOK_MS);
  const isWanted = await notify.confirm(question, hasEnded).finally(() => clearInterval(timer));
  if (isWanted) await apiService.call(CHAT.END_LEFT_WORK(id), { method: "DELETE" });
  return isWanted;
}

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
