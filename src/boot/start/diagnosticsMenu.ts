import { norvane } from "#src/bridge/host.ts";

/** The host's menu entries "export diagnostics" and "copy diagnostics". */
export function followDiagnosticsMenu(): void {
  const diagnostics = norvane()?.diagnostics;
  const load = () => import("#src/ui/diagnostics.ts");
  try {
    diagnostics?.onTriggerExport?.(async () => (await load()).exportDiagnostics({ reason: "menu" }));
    diagnostics?.onTriggerCopy?.(async () => (await load()).copyDiagnosticsToClipboard({ reason: "menu" }));
  } catch {
    // a host without the menu
  }
}
