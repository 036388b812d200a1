import { norvane } from "#src/bridge/host.ts";

/** Saves the text among the downloads, with what the bridge and the host know. Answers where the file lies. */
export async function saveDiagnosticsFile(content: string): Promise<string> {
  const save = norvane()?.diagnostics?.saveBundle;
  if (!save) throw new Error("diagnostics.saveBundle is not available");
  const fileName = `norvane-diagnostics-${new Date().toISOString().replace(/[:.]/g, "-")}.txt`;
  const { path, error } = await save({ fileName, content });
  if (!path) throw new Error(error || "saveBundle failed");
  return path;
}
