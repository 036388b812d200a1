import { CircleAlert, FileDown, RotateCw } from "lucide-react";
import { Component, type ErrorInfo, type ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { reportError } from "#src/services/errorReporter.ts";
import { createLogger } from "#src/services/log.ts";
import { Button } from "./button.tsx";
import { cx } from "./className.ts";

export interface ErrorBoundaryProps {
  children?: ReactNode;
  /** Shown in place of the built-in notice; an empty value shows nothing. */
  fallback?: ReactNode;
  /** "region" fills the guarded area and centres the notice in it. */
  variant?: "region";
  /** Values of which a change draws the children again. */
  resetKeys?: readonly unknown[];
  onError?: (error: unknown, info: ErrorInfo) => void;
}

const log = createLogger("ErrorBoundary");

/** Keeps a failure in one region from taking the window down, and reports it. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, { hasError: boolean }> {
  override state = { hasError: false };
  /** The keys as they were, in a copy: the owner may change its list in place. */
  private seenKeys = copyOf(this.props.resetKeys);

  static getDerivedStateFromError() {
    return { hasError: true };
  }

  override componentDidUpdate(_: ErrorBoundaryProps, before: { hasError: boolean }) {
    const { seenKeys } = this;
    const { resetKeys } = this.props;
    this.seenKeys = copyOf(resetKeys);
    // a failure that came with the new keys is not cleared by them
    const isHeld = before.hasError && this.state.hasError;
    if (isHeld && seenKeys && resetKeys?.some((key, at) => !Object.is(key, seenKeys[at]))) this.retry();
  }

  override componentDidCatch(error: unknown, info: ErrorInfo) {
    log.error("Render error:", error);
    reportError(error, { componentStack: info.componentStack ?? "" }, "fatal");
    void tellErrorService(error);
    this.props.onError?.(error, info);
  }

  private readonly retry = () => this.setState({ hasError: false });

  override render() {
    const { children, fallback, variant } = this.props;
    if (!this.state.hasError) return children;
    if (fallback !== undefined) return fallback;
    return <FailureNotice fillsRegion={variant === "region"} onRetry={this.retry} />;
  }
}

const copyOf = (keys: readonly unknown[] | undefined) => keys && [...keys];

function FailureNotice({ fillsRegion, onRetry }: { fillsRegion: boolean; onRetry: () => void }) {
  const { t } = useTranslation("common");
  return (
    <div
      role="alert"
      className={cx(
        "flex w-full flex-col items-center gap-3 p-4 text-center",
        fillsRegion ? "h-full justify-center" : "my-6",
      )}
    >
      <CircleAlert size={24} strokeWidth={1.5} aria-hidden className="text-danger" />
      <div className="max-w-80 text-muted text-pretty">{t("errorBoundary.message", "这部分内容出错了")}</div>
      <div className="flex flex-wrap justify-center gap-2">
        <Button size="small" icon={<RotateCw size={13} />} onClick={onRetry}>
          {t("retry", "重试")}
        </Button>
        <Button size="small" variant="ghost" onClick={() => location.reload()}>
          {t("errorBoundary.refresh", "刷新页面")}
        </Button>
        <Button
          size="small"
          variant="ghost"
          icon={<FileDown size={13} />}
          onClick={() => void exportDiagnostics()}
        >
          {t("errorBoundary.exportLogs", "导出诊断日志")}
        </Button>
      </div>
    </div>
  );
}

async function tellErrorService(error: unknown): Promise<void> {
  try {
    const { captureRenderError } = await import("#src/services/crashReport.ts");
    await captureRenderError(error);
  } catch (failure) {
    log.warn("the error-reporting service was not told:", failure);
  }
}

/** The export for diagnostics, loaded on demand: only a failure needs it. */
async function exportDiagnostics(): Promise<void> {
  const diagnostics = await import("./diagnostics.ts");
  await diagnostics.exportDiagnostics({ reason: "crash" });
}
