/*
 * Lays automations out in one column for each of four states, every card with its sign, note, next
 * run and actions. It holds no state: a click opens the automation through the store, and a card
 * changes its column when the list passed in carries another status.
 */
import { useTranslation } from "react-i18next";
import type { TrackerRecord, TrackerStatus } from "#protocol/api/tracker.ts";
import { cx } from "#src/ui/className.ts";
import { NextRun, TrackerNote, TrackerSign } from "./trackerRow.tsx";
import { TrackerTaskRowActions } from "./trackerTaskRowActions.tsx";
import { openAutomations } from "../model/useTrackerStore.ts";

/**
 * Sets the order of the columns. Archived has no entry, so an archived automation appears nowhere
 * on this board. The grid below is fixed at four columns, so a fifth entry would wrap into a
 * second row.
 */
const COLUMNS = [
  { status: "draft", title: "kanban.colDraft", tone: "bg-hover" },
  { status: "active", title: "kanban.colActive", tone: "bg-success/12 text-success" },
  { status: "paused", title: "kanban.colPaused", tone: "bg-warning-mark/12 text-warning" },
  { status: "disabled", title: "kanban.colDisabled", tone: "bg-hover text-muted" },
] as const satisfies { status: TrackerStatus; title: string; tone: string }[];

/** The automations by state, side by side. */
export function TrackerKanban({ trackers }: { trackers: readonly TrackerRecord[] }) {
  const { t } = useTranslation("kivtracker");
  return (
    <div className="grid min-w-[760px] grid-cols-4 items-start gap-3">
      {COLUMNS.map(({ status, title, tone }) => {
        // Keeps the order of the list passed in. An empty column still stands, with a count of 0
        // and a short note, so the others don't shift.
        const listed = trackers.filter((tracker) => tracker.status === status);
        return (
          <section key={status} aria-label={t(title)} className="flex min-w-0 flex-col gap-2">
            <h2 className="flex items-center gap-2">
              <span className={cx("rounded-control px-2 py-0.5", tone)}>{t(title)}</span>
              <span className="text-muted tabular-nums">{listed.length}</span>
            </h2>
            {listed.length === 0 && <p className="text-sm text-faint">{t("kanban.colEmpty", "空")}</p>}
            {listed.map((tracker) => (
              <TrackerCard key={tracker.id} tracker={tracker} />
            ))}
          </section>
        );
      })}
    </div>
  );
}

/**
 * The actions stand beside the button that opens the automation, not in it, because HTML allows no
 * interactive content inside a button. The button's label replaces its inner text as the name that
 * assistive technology reads.
 */
function TrackerCard({ tracker }: { tracker: TrackerRecord }) {
  const { t } = useTranslation("kivtracker");
  return (
    <article className="rounded-card border border-line hover:border-muted/50">
      <button
        type="button"
        aria-label={t("panel.openTaskDetail", "打开自动化任务「{{name}}」", { name: tracker.name })}
        onClick={() => openAutomations(tracker.id)}
        className="flex w-full flex-col gap-1 px-3 pt-2.5 text-left -outline-offset-2"
      >
        <span className="flex w-full items-center gap-2">
          <TrackerSign tracker={tracker} />
          <span className="truncate font-semibold">{tracker.name}</span>
        </span>
        <span className="line-clamp-2 text-sm text-muted">
          <TrackerNote tracker={tracker} showsWorkspace />
        </span>
      </button>
      <div className="flex items-center gap-2 py-1.5 pr-1.5 pl-3 text-sm">
        <NextRun tracker={tracker} />
        <TrackerTaskRowActions task={tracker} className="ml-auto" />
      </div>
    </article>
  );
}
