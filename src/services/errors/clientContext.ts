import type { ClientContext } from "#protocol/api/clientErrors.ts";
import { norvane } from "#src/bridge/host.ts";

const OS_NAMES: Record<string, string> = { darwin: "macOS", win32: "Windows", linux: "Linux" };

export function readClientContext(appVersion: string): ClientContext {
  const platform = norvane()?.getPlatform?.() ?? "";
  const agent = navigator.userAgent;
  return {
    app_version: appVersion,
    electron_version: agent.match(/Chrome\/([\d.]+)/)?.[1] ?? "",
    os_name: OS_NAMES[platform] ?? platform,
    os_version: readOsVersion(platform, agent),
    arch: norvane()?.getArch?.() ?? "",
    locale: navigator.language ?? "",
  };
}

function readOsVersion(platform: string, agent: string): string {
  if (platform === "darwin") return agent.match(/Mac OS X ([\d_.]+)/)?.[1]?.replaceAll("_", ".") ?? "";
  if (platform === "win32") return agent.match(/Windows NT ([\d.]+)/)?.[1] ?? "";
  return "";
}
