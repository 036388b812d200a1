/*
 * Turns a failure to read another device's files into a translated sentence. The hook binds the
 * translator and returns a plain function, which picks the text by the code of a
 * RemoteFolderError.
 */
import { useTranslation } from "react-i18next";
import { RemoteFolderError } from "./queries.ts";

/** Why another device's files can't be shown, in the person's words. */
export function useRemoteFolderErrorText(): (error: unknown) => string {
  const { t } = useTranslation("space");
  return (error) => {
    // Other errors make this false, which matches no case; like unknown codes they end in the
    // default, with their own message first.
    switch (error instanceof RemoteFolderError && error.code) {
      case "DEVICE_RUNTIME_OFFLINE":
      case "DEVICE_RUNTIME_UNAVAILABLE":
        return t("remoteFolder.errors.deviceOffline", "执行设备不在线，无法浏览文件");
      case "TASK_TIMEOUT":
        return t("remoteFolder.errors.timeout", "执行设备响应超时，请稍后重试");
      case "PATH_DENIED":
        return t("remoteFolder.errors.pathDenied", "该路径在执行设备上不可访问");
      case "WORKING_DIR_NOT_SET":
        return t("remoteFolder.errors.workingDirNotSet", "该工作空间还没设置工作空间");
      case "PERMISSION_DENIED":
        return t("remoteFolder.errors.permissionDenied", "没有权限查看该工作空间的文件");
      default:
        return (
          (error instanceof Error && error.message) ||
          t("remoteFolder.errors.generic", "远程读取失败，请重试")
        );
    }
  };
}
