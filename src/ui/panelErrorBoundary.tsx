import { RotateCw } from "lucide-react";
import { Component, type ErrorInfo, type ReactNode } from "react";
import { reportError } from "#src/services/errorReporter.ts";
import { createLogger } from "#src/services/log.ts";
import { Button } from "./button.tsx";
import { CrashNotice } from "./errors/crashNotice.tsx";
import { useKitTexts } from "./kitTexts.ts";

export interface PanelErrorBoundaryProps {
  /** Names the pane in the log and in `onError`. */
  name: string;
  /** The panel's name for the person; without it `name`. */
  displayName?: string;
  maxRetries?: number;
  className?: string;
  onError?: (error: unknown, info: { name: string; componentStack?: string }) => void;
  children?: ReactNode;
}

interface PanelState {
  hasError: boolean;
  error: unknown;
  retryCount: number;
}

/** Keeps a failure in one pane of an editor from taking the others down, and offers a few new attempts. */
export class PanelErrorBoundary extends Component<PanelErrorBoundaryProps, PanelState> {
  override state: PanelState = { hasError: false, error: undefined, retryCount: 0 };

  static getDerivedStateFromError(error: unknown): Partial<PanelState> {
    return { hasError: true, error };
  }

  override componentDidCatch(error: unknown, info: ErrorInfo) {
    const { name, onError } = this.props;
    const componentStack = info.componentStack || undefined;
    createLogger(`PanelErrorBoundary:${name}`).error("Panel crashed:", error, componentStack);
    reportError(error, { panel: name, componentStack });
    onError?.(error, { name, componentStack });
  }

  private readonly retry = () =>
    this.setState(({ retryCount }) => ({ hasError: false, error: undefined, retryCount: retryCount + 1 }));

  override render() {
    const { name, displayName, maxRetries = 3, className, children } = this.props;
    const { hasError, error, retryCount } = this.state;
    if (!hasError) return children;
    return (
      <PanelNotice
        name={displayName ?? name}
        error={error}
        onRetry={retryCount < maxRetries ? this.retry : undefined}
        className={className}
      />
    );
  }
}

function PanelNotice({
  name,
  error,
  onRetry,
  className,
}: {
  name: string;
  error: unknown;
  onRetry?: () => void;
  className?: string;
}) {
  const t = useKitTexts();
  return (
    <CrashNotice
      title={t("panelError.title", { name })}
      error={error}
      className={className}
      action={
        onRetry && (
          <Button size="small" icon={<RotateCw size={13} />} onClick={onRetry}>
            {t("panelError.retry")}
          </Button>
        )
      }
    >
      <div className="max-w-72 text-sm text-muted text-pretty">
        {t(onRetry ? "panelError.description" : "panelError.locked")}
      </div>
    </CrashNotice>
  );
}

interface SaveResult {
  saved: boolean;
}

export interface ModuleErrorBoundaryProps {
  moduleName: string;
  /** Saves what can be saved. */
  onCrash?: (error: unknown, info: { moduleName: string; componentStack?: string }) => Promise<SaveResult>;
  onReload?: () => void;
  className?: string;
  children?: ReactNode;
}

interface ModuleState {
  hasError: boolean;
  error: unknown;
  componentStack: string;
  saveResult: SaveResult | undefined;
  isSaving: boolean;
}

/** Guards a whole editor: its owner saves the person's work, then offers to load the editor again. */
export class ModuleErrorBoundary extends Component<ModuleErrorBoundaryProps, ModuleState> {
  override state: ModuleState = {
    hasError: false,
    error: undefined,
    componentStack: "",
    saveResult: undefined,
    isSaving: false,
  };

  private readonly log = createLogger(`ModuleErrorBoundary:${this.props.moduleName}`);

  static getDerivedStateFromError(error: unknown): Partial<ModuleState> {
    return { hasError: true, error, isSaving: true };
  }

  override componentDidCatch(error: unknown, info: ErrorInfo) {
    const componentStack = info.componentStack ?? "";
    this.setState({ componentStack });
    this.log.error("Module crashed:", error, componentStack);
    reportError(error, { module: this.props.moduleName, componentStack });
    void this.saveWork(error, componentStack || undefined);
  }

  private async saveWork(error: unknown, componentStack: string | undefined) {
    const { moduleName, onCrash } = this.props;
    let saveResult: SaveResult | undefined;
    try {
      saveResult = await onCrash?.(error, { moduleName, componentStack });
    } catch (failure) {
      this.log.error("saving failed:", failure);
      saveResult = { saved: false };
    }
    this.setState({ saveResult, isSaving: false });
  }

  override render() {
    const { moduleName, onReload, className, children } = this.props;
    const { hasError, ...state } = this.state;
    if (!hasError) return children;
    return <ModuleNotice {...state} name={moduleName} onReload={onReload} className={className} />;
  }
}

interface ModuleNoticeProps extends Pick<ModuleState, "error" | "saveResult" | "isSaving"> {
  name: string;
  onReload?: () => void;
  className?: string;
}

function ModuleNotice({ name, error, saveResult, isSaving, onReload, className }: ModuleNoticeProps) {
  const t = useKitTexts();
  return (
    <CrashNotice
      severe
      title={t("moduleError.title", { name })}
      error={error}
      className={className}
      action={
        !isSaving &&
        onReload && (
          <Button icon={<RotateCw size={14} />} onClick={onReload}>
            {t("moduleError.reload")}
          </Button>
        )
      }
    >
      {isSaving && <div className="text-muted">{t("moduleError.saving")}</div>}
      {!isSaving && saveResult && (
        <div className={saveResult.saved ? "text-muted" : "text-danger"}>
          {t(saveResult.saved ? "moduleError.saved" : "moduleError.saveFailed")}
        </div>
      )}
    </CrashNotice>
  );
}
