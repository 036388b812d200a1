import { useQuery } from "@tanstack/react-query";
import { type AccountDeviceRecord, DEVICE_CONTROL_LIST } from "#protocol/api/device.ts";
import { apiService } from "#src/services/api.ts";
import { DAEMON_CONTROL_API_BASE_URL } from "#src/services/apiConfig.ts";
import { createLogger } from "#src/services/log.ts";

/** An installation on which the account is signed in. Older ones leave out what they don't know. */
export type AccountDevice = Pick<AccountDeviceRecord, "device_id" | "installation_id"> &
  Partial<AccountDeviceRecord>;

/** The list in the query cache; every device event makes it stale. */
export const ACCOUNT_DEVICES_KEY = ["account-devices"];

const log = createLogger("AccountDevices");

/** All installations on which the account is signed in, across organisations. */
async function listAccountDevices(): Promise<AccountDevice[]> {
  const startedAt = performance.now();
  const elapsedMs = () => Math.round(performance.now() - startedAt);
  log.debug("账号设备列表请求开始");
  try {
    const { items } = await apiService.call(DEVICE_CONTROL_LIST, { baseUrl: DAEMON_CONTROL_API_BASE_URL });
    log.debug("账号设备列表请求成功", { count: items.length, elapsedMs: elapsedMs() });
    return items;
  } catch (error) {
    log.warn("账号设备列表请求失败", { elapsedMs: elapsedMs(), error: (error as Error).message });
    throw error;
  }
}

export function useAccountDevicesQuery({ enabled = true }: { enabled?: boolean } = {}) {
  return useQuery({
    queryKey: ACCOUNT_DEVICES_KEY,
    queryFn: listAccountDevices,
    enabled,
    // who opens the list wants to know who is there now
    staleTime: 0,
  });
}

/** Whether a workspace can work on the device. */
export const canHostWorkspaces = ({ kind, roles, control_state }: AccountDevice): boolean =>
  (kind === "electron" || kind === "daemon") &&
  Boolean(roles?.includes("executor")) &&
  control_state === "active";
