import { norvane } from "#src/bridge/host.ts";
import { saveDiagnosticsFile } from "#src/services/diagnosticsFile.ts";
import {
  getBreadcrumbsSnapshot,
  getClientContextSnapshot,
  getRecentErrorsSnapshot,
} from "#src/services/errorReporter.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger, readRendererLog } from "#src/services/log.ts";
import { describeOpenPanes } from "#src/services/paneRuntime.ts";
import { copyText } from "./copy.tsx";
import { toast } from "./toast.tsx";

/** What helps to find a fault, put together for whoever the user sends it to. Its parts are redacted already. */

interface DiagnosticsRequest {
  /** What asked for the file: "menu", "crash" or "manual". */
  reason?: string;
}

const texts = {
  busy: () => i18n.t("common:diagnostics.busy", "诊断日志正在处理中…"),
  exporting: () => i18n.t("common:diagnostics.exporting", "正在生成诊断包…"),
  exported: () => i18n.t("common:diagnostics.exported", "诊断包已导出"),
  showInFolder: () => i18n.t("common:diagnostics.showInFolder", "打开文件位置"),
  exportFailed: () => i18n.t("common:diagnostics.exportFailed", "诊断包导出失败"),
  copied: () => i18n.t("common:diagnostics.copied", "诊断信息已复制"),
  copyFailed: () => i18n.t("common:diagnostics.copyFailed", "诊断信息复制失败"),
};

const log = createLogger("Diagnostics");
/** The id of the notices, of which each takes the place of the one before. */
const id = "diagnostics";
let isBusy = false;

/** Saves the diagnostics as a file and says where. */
export async function exportDiagnostics({ reason = "manual" }: DiagnosticsRequest = {}): Promise<void> {
  await alone(texts.exportFailed, async () => {
    toast.info(texts.exporting(), { id });
    const path = await saveDiagnosticsFile(describe(reason));
    toast.success(texts.exported(), {
      id,
      description: path,
      action: { label: texts.showInFolder(), onClick: () => void norvane()?.showItemInFolder?.(path) },
    });
  });
}

export async function copyDiagnosticsToClipboard({ reason = "manual" }: DiagnosticsRequest): Promise<void> {
  await alone(texts.copyFailed, async () => {
    await copyText(describe(reason), { done: texts.copied(), failed: texts.copyFailed() });
  });
}

/** Does one task at a time; a failure is told to the user, not to the caller. */
async function alone(failureText: () => string, task: () => Promise<void>): Promise<void> {
  if (isBusy) {
    toast.info(texts.busy());
    return;
  }
  isBusy = true;
  try {
    await task();
  } catch (error) {
    log.error("failed:", error);
    toast.error(failureText(), { id, description: error instanceof Error ? error.message : String(error) });
  } finally {
    isBusy = false;
  }
}

function describe(reason: string): string {
  const about = { reason, created_at: new Date().toISOString(), ...getClientContextSnapshot() };
  const sections: [title: string, content: string][] = [
    ["Norvane", JSON.stringify(about, null, 2)],
    ["Errors not reported yet", JSON.stringify(getRecentErrorsSnapshot(), null, 2)],
    ["Open at the moment", describeOpenPanes()],
    ["What happened last", getBreadcrumbsSnapshot().map(breadcrumbLine).join("\n")],
    ["Log", readRendererLog()],
  ];
  return sections.map(([title, content]) => `== ${title} ==\n${content}\n`).join("\n");
}

const breadcrumbLine = (crumb: ReturnType<typeof getBreadcrumbsSnapshot>[number]) =>
  `${crumb.timestamp} ${crumb.category} ${crumb.message}${crumb.data ? ` ${JSON.stringify(crumb.data)}` : ""}`;
