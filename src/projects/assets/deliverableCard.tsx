/*
 * Draws one deliverable as a card: title and age, the conclusion as Markdown cut to six lines, the
 * assets as buttons, and a footer of actions. The footer leads to the task, to the chat session of
 * the run, or hands the assets to the chat through takeResults. Parts without data are left out,
 * except that a missing title or conclusion is replaced by a text saying so.
 */
import { useTranslation } from "react-i18next";
import type { ProjectDeliverable } from "#protocol/api/projectTask.ts";
import { openProjectTask } from "#src/spaces/useProjectStore.ts";
import { Age } from "#src/ui/age.tsx";
import { Button } from "#src/ui/button.tsx";
import { Markdown } from "#src/ui/markdown.tsx";
import { Card } from "#src/ui/page.tsx";
import { openRun } from "../tasks/startRun.ts";
import { ItemButton } from "./itemButton.tsx";
import { canTake, takeResults } from "./takeResults.ts";

interface DeliverableCardProps {
  projectId: string;
  deliverable: ProjectDeliverable;
}

/** What one run of a task has made, with its conclusion. */
export function DeliverableCard({ projectId, deliverable }: DeliverableCardProps) {
  const { t } = useTranslation("project");
  // The session id may be absent; the button that opens the run is then not shown.
  const { task_id, task_title, summary, assets, updated_at, chat_session_id: sessionId } = deliverable;
  // The button for adding to the chat appears as soon as one asset passes canTake. It still hands
  // over the whole list, because takeResults applies the same filter itself; two documents and a
  // file thus show the button, and the file is skipped.
  return (
    <Card>
      <article aria-label={task_title} className="flex flex-col gap-3 px-4 py-3">
        <header className="flex items-baseline gap-2">
          <h3 className="min-w-0 flex-1 truncate font-semibold">
            {task_title || t("deliverable.untitled", "未命名交付结果")}
          </h3>
          <Age time={updated_at} />
        </header>
        {summary ? (
          <div className="line-clamp-6">
            <Markdown text={summary} />
          </div>
        ) : (
          <p className="text-muted">{t("deliverable.noSummary", "这次交付尚未写入结论。")}</p>
        )}
        {assets.length > 0 && (
          <ul
            aria-label={t("deliverable.assets", "相关资产 · {{count}}", { count: assets.length })}
            className="flex flex-wrap gap-2"
          >
            {assets.map((item) => (
              <li key={item.id} className="max-w-full">
                <ItemButton projectId={projectId} item={item} />
              </li>
            ))}
          </ul>
        )}
        <footer className="-ml-3 flex gap-1">
          <Button variant="quiet" onClick={() => openProjectTask(projectId, task_id)}>
            {t("deliverable.task", "查看任务")}
          </Button>
          {assets.some(canTake) && (
            <Button variant="quiet" onClick={() => takeResults(projectId, task_title, assets)}>
              {t("context:tab.menu.addToChat", "添加到对话")}
            </Button>
          )}
          {sessionId && (
            <Button variant="quiet" onClick={() => void openRun(projectId, sessionId)}>
              {t("deliverable.session", "查看执行会话")}
            </Button>
          )}
        </footer>
      </article>
    </Card>
  );
}
