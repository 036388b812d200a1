import { norvane } from "#src/bridge/host.ts";

let isFollowing = false;

/** The host's menu entries "export diagnostics" and "copy diagnostics"; they work on the failed screen, too. */
export function followDiagnosticsMenu(): void {
  if (isFollowing) return;
  isFollowing = true;
  const diagnostics = norvane()?.diagnostics;
  const load = () => import("#src/ui/diagnostics.ts");
  try {
    diagnostics?.onTriggerExport?.(async () => (await load()).exportDiagnostics({ reason: "menu" }));
    diagnostics?.onTriggerCopy?.(async () => (await load()).copyDiagnosticsToClipboard({ reason: "menu" }));
  } catch {
    // a host without the menu
  }
}
