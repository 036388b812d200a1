/*
 * Shows the state of the connection as a button that opens a popover with the details. One notice
 * from the hook decides everything here: its kind chooses between a hidden dot and visible words,
 * its tone the colours, and an actionable one adds a second button beside the first.
 */
import { useTranslation } from "react-i18next";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { Popover, PopoverContent, PopoverTrigger } from "#src/ui/popover.tsx";
import { Spoken } from "#src/ui/spoken.tsx";
import { type NoticeTone, summaryOf } from "./connectionStatus/connectionNotice.ts";
import { DetailsPanel } from "./connectionStatus/detailsPanel.tsx";
import { StatusDot } from "./connectionStatus/statusDot.tsx";
import { useConnectionNotice } from "./connectionStatus/useConnectionNotice.ts";

/** Nothing while all is well, but a dot for whoever looks for it there; otherwise what is wrong, in words. Either opens the details. */
export function ConnectionStatusIndicator() {
  const { t } = useTranslation("common");
  const notice = useConnectionNotice();
  // Connecting is quiet too, so a window that is just starting shows no words; only the tone of
  // the dot differs from connected.
  const isQuiet = notice.kind === "connected" || notice.kind === "connecting";
  const message = isQuiet ? "" : notice.message;
  const summary = summaryOf(notice, t);
  // The action stands outside the popover's trigger, so pressing it doesn't open the details. A
  // notice in words may grow to half the window less 402px: 298px in a window of 1400px, but 11rem
  // as soon as that is more.
  return (
    <div className="flex min-w-0 items-center gap-1.5">
      <Popover>
        <PopoverTrigger>
          <button
            type="button"
            aria-label={t("ws.indicatorLabel", "连接状态：{{summary}}", { summary })}
            title={summary}
            className={cx(
              "flex h-7 items-center justify-center gap-2 rounded-control text-sm transition-colors",
              isQuiet
                ? "w-7 opacity-0 hover:bg-hover hover:opacity-100 focus-visible:opacity-100 data-[state=open]:opacity-100"
                : cx(BESIDE_SEARCH, LOOKS[notice.tone]),
            )}
          >
            {isQuiet ? (
              <StatusDot
                tone={notice.kind === "connected" ? "success" : "muted"}
                className="size-1.5 opacity-70"
              />
            ) : (
              <StatusDot tone={notice.tone} pulse={notice.pulse} />
            )}
            {message && <span className="truncate">{message}</span>}
          </button>
        </PopoverTrigger>
        <PopoverContent align="end" className="w-92">
          <DetailsPanel notice={notice} />
        </PopoverContent>
      </Popover>
      {notice.kind === "actionable" && (
        <Button size="small" loading={notice.actionDisabled} onClick={notice.onAction} className="shrink-0">
          {notice.actionLabel}
        </Button>
      )}
      <Spoken words={message ?? ""} />
    </div>
  );
}

/**
 * The width of the notice: as much as the window's search leaves it, which stays in the middle; the first words can
 * always be read.
 */
const BESIDE_SEARCH = "max-w-[max(11rem,50vw-402px)] min-w-0 px-2";

/**
 * Keyed by the type of the tones, so a new tone doesn't compile until it has its look here.
 */
const LOOKS: Record<NoticeTone, string> = {
  warning: "bg-warning/10 hover:bg-warning/16",
  destructive: "bg-danger/10 hover:bg-danger/16",
};
