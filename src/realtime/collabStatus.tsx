/*
 * Shows how a collaborative document stands: as a small indicator while one works on it, and as an
 * overlay once the server has closed it. The indicator turns the status and the state of the
 * connection into one tone and one label, then renders either plain text or a button for
 * reconnecting. The overlay takes its icon, its text and the choice of a reload button from the
 * server's message. The lookup tables stand below the components, which works because they are
 * read only while rendering, after the module has loaded.
 */
import { useId } from "react";
import type { ForceCloseMessage } from "#protocol/collab.ts";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { Tooltip } from "#src/ui/tooltip.tsx";
import { CollabConnectionStatus, CollabStatus, canManualReconnect } from "./collab/status.ts";
import { CollabCloseCode } from "./collabCloseCodes.ts";

export { CollabConnectionStatus, CollabStatus, canManualReconnect } from "./collab/status.ts";

/**
 * The step between statuses and CSS classes. It lets a stuck connection borrow "destructive"
 * without being a status itself.
 */
type Tone = "muted" | "warning" | "success" | "destructive";

export interface CollabStatusIndicatorProps {
  status: CollabStatus;
  connectionStatus?: CollabConnectionStatus | undefined;
  /** The dot alone. */
  compact?: boolean;
  /**
   * Replaces single default texts; a status left out keeps its entry in LABELS. An empty string
   * counts as given, since ?? passes over only null and undefined.
   */
  labels?: Partial<Record<CollabStatus, string>>;
  stuckLabel?: string;
  onReconnect?: (() => void) | undefined;
  reconnectHint?: string;
  className?: string;
}

/** How a document stands. While it is cut off, a click tries again at once. */
export function CollabStatusIndicator({
  status,
  connectionStatus,
  compact = false,
  labels,
  stuckLabel = "Connection issue, retrying…",
  onReconnect,
  reconnectHint = "Click to reconnect",
  className,
}: CollabStatusIndicatorProps) {
  // A stuck connection overrules the status. With CONNECTING and STUCK_CONNECTING the dot is
  // "destructive" and still, and the text is stuckLabel, even if labels has its own text for
  // CONNECTING.
  const isStuck = connectionStatus === CollabConnectionStatus.STUCK_CONNECTING;
  const tone = isStuck ? "destructive" : TONES[status];
  const label = isStuck ? stuckLabel : (labels?.[status] ?? LABELS[status]);
  const isUnderWay = status === CollabStatus.CONNECTING || status === CollabStatus.SYNCING;
  const look = cx("inline-flex h-6 items-center gap-1.5 text-sm text-muted", className);
  const content = (
    <>
      <span
        aria-hidden
        data-tone={tone}
        className={cx("size-2 shrink-0 rounded-full", DOTS[tone], !isStuck && isUnderWay && "animate-pulse")}
      />
      {compact ? <span className="sr-only">{label}</span> : <span className="truncate">{label}</span>}
    </>
  );

  // A button needs both a handler and a state that allows a manual attempt; otherwise the tooltip
  // wraps a plain span.
  if (!onReconnect || !canManualReconnect(status, connectionStatus))
    return (
      <Tooltip content={label}>
        <span className={look}>{content}</span>
      </Tooltip>
    );
  // An aria-label takes the place of the button's content for screen readers, so it has to repeat
  // the label: "Offline — Click to reconnect".
  const explanation = `${label} — ${reconnectHint}`;
  return (
    <Tooltip content={explanation}>
      <button
        type="button"
        aria-label={explanation}
        onClick={onReconnect}
        className={cx(look, "-mx-1.5 rounded-control px-1.5 hover:bg-hover hover:text-foreground")}
      >
        {content}
      </button>
    </Tooltip>
  );
}

export interface ForceCloseOverlayProps {
  message: ForceCloseMessage;
  onReload?: (() => void) | undefined;
  title?: string;
  reloadLabel?: string;
  /**
   * Left out, it counts as false and the overlay shows safeHint, so a caller that may hold unsent
   * edits has to pass it.
   */
  hasUnsavedEdits?: boolean;
  unsavedHint?: string;
  safeHint?: string;
  className?: string;
}

/** Lies over an editor whose document the server closed, and says why and what became of the edits. */
export function ForceCloseOverlay({
  message,
  onReload,
  title = "Disconnected",
  reloadLabel = "Reload",
  hasUnsavedEdits = false,
  unsavedHint = "Your recent edits are saved locally. They will sync when the connection is restored.",
  safeHint = "All your data has been saved.",
  className,
}: ForceCloseOverlayProps) {
  const titleId = useId();
  // For DOCUMENT_TOO_LARGE the button stays away even when onReload is given.
  const canReload = onReload && message.code !== CollabCloseCode.DOCUMENT_TOO_LARGE;
  return (
    <div
      className={cx(
        "absolute inset-0 z-(--layer-dialog) flex animate-fade-in overflow-y-auto bg-overlay p-4 backdrop-blur-sm",
        className,
      )}
    >
      <div
        role="alertdialog"
        aria-labelledby={titleId}
        className="m-auto flex w-full max-w-80 flex-col items-center rounded-dialog border border-line bg-raised p-5 text-center shadow-floating"
      >
        <span aria-hidden className="text-[32px] leading-10">
          {ICONS[message.code] ?? "⚠️"}
        </span>
        <h2 id={titleId} className="mt-3 text-lg font-semibold">
          {title}
        </h2>
        <p className="mt-1 text-balance">{message.message}</p>
        <p className="mt-2 text-sm text-balance text-muted">{hasUnsavedEdits ? unsavedHint : safeHint}</p>
        {canReload && (
          <Button variant="primary" className="mt-4 w-full" onClick={onReload}>
            {reloadLabel}
          </Button>
        )}
      </div>
    </div>
  );
}

/**
 * Typed as a full Record, so a new status doesn't compile until it has a tone here and a text in
 * LABELS.
 */
const TONES: Record<CollabStatus, Tone> = {
  [CollabStatus.INITIAL]: "muted",
  [CollabStatus.CONNECTING]: "warning",
  [CollabStatus.SYNCING]: "warning",
  [CollabStatus.SYNCED]: "success",
  [CollabStatus.EDITS_REFUSED]: "destructive",
  [CollabStatus.DISCONNECTED]: "destructive",
  [CollabStatus.FORCE_CLOSED]: "destructive",
};

const DOTS: Record<Tone, string> = {
  muted: "bg-faint",
  warning: "bg-warning",
  success: "bg-success",
  destructive: "bg-danger",
};

const LABELS: Record<CollabStatus, string> = {
  [CollabStatus.INITIAL]: "Not connected",
  [CollabStatus.CONNECTING]: "Connecting…",
  [CollabStatus.SYNCING]: "Syncing…",
  [CollabStatus.SYNCED]: "Synced",
  [CollabStatus.EDITS_REFUSED]: "View only, your changes aren’t saved",
  [CollabStatus.DISCONNECTED]: "Offline",
  [CollabStatus.FORCE_CLOSED]: "Disconnected",
};

/**
 * Not every close code needs an entry; the overlay falls back to ⚠️.
 */
const ICONS: Record<number, string> = {
  [CollabCloseCode.DOCUMENT_NOT_FOUND]: "📄",
  [CollabCloseCode.AUTH_FAILED]: "🔒",
  [CollabCloseCode.DOCUMENT_ARCHIVED]: "📦",
  [CollabCloseCode.DOCUMENT_TOO_LARGE]: "📏",
};
