import i18n from "#src/services/i18n.ts";

const LABELS: Record<string, string> = { claude_code: "Claude Code", codex: "Codex" };

/** What people call the program; a file is a file, and an id without a name stands for itself. */
export const externalSourceLabel = (source: string): string =>
  source === "file" ? i18n.t("common:fileDialog.files", "文件") : (LABELS[source] ?? source);
