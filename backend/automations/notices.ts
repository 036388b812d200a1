import type { TrackerNoticeMetadata } from "#protocol/api/tracker.ts";
import { plainWords } from "#protocol/plainWords.ts";
import type { Backend } from "../core/backend.ts";
import { notify, withdraw } from "../notifications/notify.ts";
import type { TrackerRow } from "./records.ts";

const BODY_LENGTH = 200;

const WORDS: Record<TrackerNoticeMetadata["about"], (name: string) => { zh: string; en: string }> = {
  completed: (name) => ({ zh: `「${name}」执行完成`, en: `“${name}” is done` }),
  failed: (name) => ({ zh: `「${name}」执行失败`, en: `“${name}” failed` }),
  waiting: (name) => ({ zh: `「${name}」在等你处理`, en: `“${name}” is waiting for you` }),
  unanswered: (name) => ({
    zh: `「${name}」等了 12 小时无人处理，已停止`,
    en: `“${name}” stopped: nobody answered for 12 hours`,
  }),
  paused: (name) => ({ zh: `「${name}」连续失败，已暂停`, en: `“${name}” kept failing and is paused` }),
};

const keyOf = ({ id }: TrackerRow) => `tracker/${id}`;

/** Puts a notice about an automation into its person's bell: one for each automation, as the latest is what counts. */
export function tellPerson(
  backend: Pick<Backend, "db" | "events" | "gateway" | "now">,
  tracker: TrackerRow,
  about: TrackerNoticeMetadata["about"],
  { sessionId, body = "" }: { sessionId: string | null; body?: string | null },
): void {
  const isOver = about === "completed" || about === "failed";
  const inView = isOver ? backend.gateway.sessionsInView(tracker.user_id) : [];
  // whoever has its conversation before them, or the one that it reports to, sees how it ends
  if (inView.some((id) => id === sessionId || id === tracker.from_session_id))
    return takeBackNotice(backend, tracker);
  const metadata: TrackerNoticeMetadata = {
    about,
    tracker_id: tracker.id,
    tracker_name: tracker.name,
    session_id: sessionId,
  };
  notify(backend, tracker.user_id, {
    type: "tracker_run",
    title: WORDS[about](tracker.name),
    body: plainWords(body ?? "").slice(0, BODY_LENGTH),
    metadata,
    organizationId: tracker.organization_id,
    key: keyOf(tracker),
  });
}

/** Takes an automation's notice back once its person has answered. */
export const takeBackNotice = (backend: Pick<Backend, "db" | "events">, tracker: TrackerRow): void =>
  withdraw(backend, tracker.user_id, keyOf(tracker));
