import type { Backend } from "../core/backend.ts";
import { inSlices } from "../core/slices.ts";
import { isoTime, MINUTE } from "../core/time.ts";
import { activeRun, findTracker, tellChange, type TrackerRow, triggerOf } from "./records.ts";
import type { AutomationRuns } from "./runs.ts";
import { firstTime, takeDue } from "#protocol/automations/schedule.ts";

/** A machine that slept has lost the time of a timer: so nobody waits for one longer. */
const LOOKS_EVERY = MINUTE;

/** Begins what is due. */
export function startClock(backend: Backend, runs: AutomationRuns) {
  const { db, now } = backend;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let lastLook = Infinity;
  let isEnded = false;
  lookAgainSoon();

  return {
    look,
    /** Tells that something has been put on the clock, or taken from it. */
    changed: setTimer,
    end() {
      isEnded = true;
      clearTimeout(timer);
    },
  };

  async function look(): Promise<void> {
    // what was planned by a clock that ran ahead would wait for days
    if (now() < lastLook) await inSlices(planAnew());
    lastLook = now();
    const due = db.all<{ id: string }>`SELECT id FROM trackers
      WHERE status = 'active' AND next_run_at <= ${isoTime(now())} ORDER BY next_run_at`;
    if (due.length > 0) await inSlices(beginAll(due));
    if (isEnded) return;
    runs.look();
    setTimer();
  }

  function lookAgainSoon() {
    void look().catch((error) => {
      console.error("[backend] automations:", error);
      setTimer();
    });
  }

  function setTimer() {
    clearTimeout(timer);
    if (isEnded) return;
    const next = db.get<{ at: string | null }>`SELECT min(next_run_at) AS at FROM trackers
      WHERE status = 'active' AND next_run_at IS NOT NULL`?.at;
    const wait = next ? Math.max(0, Date.parse(next) - now()) : LOOKS_EVERY;
    timer = setTimeout(lookAgainSoon, Math.min(wait, LOOKS_EVERY));
    timer.unref();
  }

  function* beginAll(due: { id: string }[]) {
    for (const { id } of due) {
      if (isEnded) return;
      yield db.transaction(() => begin(id));
    }
  }

  function begin(id: string) {
    const tracker = findTracker(backend, id);
    if (tracker?.status !== "active" || !tracker.next_run_at || tracker.next_run_at > isoTime(now())) return;
    const due = takeDue(triggerOf(tracker), {
      dueAt: Date.parse(tracker.next_run_at),
      now: now(),
      isBusy: activeRun(backend, id) !== undefined,
    });
    // what comes once is over then
    const status = due.next === null ? "disabled" : "active";
    db.run`UPDATE trackers SET status = ${status}, next_run_at = ${due.next && isoTime(due.next)},
      missed_count = missed_count + ${due.missed},
      last_missed_at = coalesce(${due.lastMissed && isoTime(due.lastMissed)}, last_missed_at) WHERE id = ${id}`;
    if (due.begins) runs.begin(tracker, { dueAt: tracker.next_run_at });
    else tellChange(backend, tracker, "updated");
  }

  function* planAnew() {
    const all = db.all<TrackerRow>`SELECT * FROM trackers WHERE status = 'active' AND next_run_at IS NOT NULL`;
    for (const tracker of all) {
      const first = firstTime(triggerOf(tracker), now());
      const isEarlier = first !== null && isoTime(first) < tracker.next_run_at!;
      if (isEarlier)
        yield db.run`UPDATE trackers SET next_run_at = ${isoTime(first)} WHERE id = ${tracker.id}`;
    }
  }
}
