import type { DeviceErrorCode } from "#protocol/api/device.ts";
import { failuresOf, type CommonCode } from "../core/failure.ts";

export const deviceFailure = failuresOf<Exclude<DeviceErrorCode, CommonCode>>({
  DEVICE_NOT_FOUND: { status: 404, zh: "设备不存在", en: "This device doesn’t exist." },
  INSTALL_TOKEN_INVALID: {
    status: 400,
    zh: "安装令牌无效或已过期",
    en: "This install token isn’t valid or has expired.",
  },
  DEVICE_ONLINE: {
    status: 409,
    zh: "原执行设备仍在线，无法接管",
    en: "The device that runs this Workspace is still online and can’t be replaced.",
  },
  // that a device is away is no fault of this server, as a status from 500 on would say
  DEVICE_OFFLINE: {
    status: 409,
    zh: "负责此任务的设备不在线",
    en: "The device that runs this task is offline.",
  },
  TASK_TIMEOUT: {
    status: 409,
    zh: "设备没有及时响应，请稍后重试",
    en: "The device didn’t answer in time. Try again later.",
  },
});
