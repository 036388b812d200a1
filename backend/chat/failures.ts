import { failuresOf } from "../core/failure.ts";

export const chatFailure = failuresOf({
  /** Names no session as gone: the page would forget the whole conversation. */
  MESSAGE_GONE: {
    status: 410,
    zh: "这条消息已不存在",
    en: "This message doesn’t exist any more.",
  },
  DEVICE_OFFLINE: {
    status: 503,
    zh: "负责此任务的设备不在线",
    en: "The device that runs this task is offline.",
  },
});
