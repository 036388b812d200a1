import i18n from "#src/services/i18n.ts";

const LABELS: Record<string, string> = { claude_code: "Claude Code", codex: "Codex" };

/** What people call the program; a file is a file, and an id without a name stands for itself. */
export function externalSourceLabel(source: string): string {
  if (source === "file") return i18n.t("common:fileDialog.files", "文件");
  if (source === "colleague") return i18n.t("import:conversations.colleague", "同事");
  return LABELS[source] ?? source;
}
