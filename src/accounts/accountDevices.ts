import { useQuery } from "@tanstack/react-query";
import { type AccountDeviceRecord, DEVICE_CONTROL_LIST } from "#protocol/api/device.ts";
import { DAEMON_CONTROL_API_BASE_URL, joinApiUrl } from "#src/services/apiConfig.ts";
import { authenticatedRequest, unwrapApiResponse } from "#src/services/authenticatedRequest.ts";
import { createLogger } from "#src/services/log.ts";

/** An installation on which the account is signed in. Older ones leave out what they don't know. */
export type AccountDevice = Pick<AccountDeviceRecord, "device_id" | "installation_id"> &
  Partial<AccountDeviceRecord>;

/** The list in the query cache; every device event makes it stale. */
export const ACCOUNT_DEVICES_KEY = ["account-devices"];

const log = createLogger("AccountDevices");

/** All installations on which the account is signed in, across organisations. */
export async function listAccountDevices(): Promise<AccountDevice[]> {
  const startedAt = performance.now();
  const elapsedMs = () => Math.round(performance.now() - startedAt);
  log.debug("账号设备列表请求开始");
  try {
    const url = joinApiUrl(DAEMON_CONTROL_API_BASE_URL, DEVICE_CONTROL_LIST);
    const answer = await authenticatedRequest({ url, method: "GET" });
    const data = unwrapApiResponse<{ items?: unknown } | null>(answer, "Failed to load account devices");
    if (!Array.isArray(data?.items)) throw new Error("Daemon Control returned an invalid device list");
    log.debug("账号设备列表请求成功", { count: data.items.length, elapsedMs: elapsedMs() });
    return data.items;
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
