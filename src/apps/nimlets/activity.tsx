/*
 * Lists the tables and automations that one installed Nimlet may use, each with a button to
 * withdraw it, and below them its recorded events. The rights come from the instance passed in and
 * the events from a query of their own, so the first section can stand while the second still
 * loads. Withdrawing sends a changed set of rights through changeInstance.
 */
import { useTranslation } from "react-i18next";
import type { ExtensionEvent, InstalledNimlet, NimletRights } from "#protocol/api/nimlet.ts";
import { failureText } from "#src/services/failureText.ts";
import { Age } from "#src/ui/age.tsx";
import { Button } from "#src/ui/button.tsx";
import { toast } from "#src/ui/toast.tsx";
import { changeInstance, useNimletEvents } from "./instances.ts";

/** What a Nimlet may touch, to be taken back, and what it did. */
export function NimletActivity({ instance }: { instance: InstalledNimlet }) {
  const { t } = useTranslation("nimlets");
  const { id, nimlet, allowed } = instance;
  // Undefined until the events have arrived. Then neither rows nor the "nothing yet" line appear,
  // so that loading isn't taken for an empty history.
  const { data } = useNimletEvents(nimlet.organization_id, id);
  // Flattens the two maps of id to name into one list, tables first. One table and two automations
  // give three rows, each still knowing its kind, which takeBack needs to find the right map.
  const rights = (["tables", "automations"] as const).flatMap((kind) =>
    Object.entries(allowed[kind]).map(([thing, name]) => ({ kind, thing, name })),
  );
  // Builds the whole set of rights anew: the other kind is carried over and the one id left out. A
  // failure ends in a toast, so the click handler needn't wait for the promise.
  const takeBack = (kind: keyof NimletRights, thing: string) =>
    changeInstance(id, {
      allowed: {
        ...allowed,
        [kind]: Object.fromEntries(Object.entries(allowed[kind]).filter(([each]) => each !== thing)),
      },
    }).catch((error) => toast.error(failureText(error, t("toast.saveFailed", "保存失败"))));
  // Typed by event type, so that a new type doesn't compile until it has words here.
  const types: Record<ExtensionEvent["event_type"], string> = {
    page: t("activity.page", "在网页中运行"),
    agent: t("activity.agent", "向 AI 分身提问"),
    notice: t("activity.notice", "显示了提示"),
    automation: t("activity.automation", "启动了自动化"),
    records: t("activity.records", "写入了表格"),
  };
  return (
    <div className="flex flex-col gap-3 p-3 text-sm">
      {rights.length > 0 && (
        <section aria-label={t("activity.allowed", "已允许")}>
          <h3 className="font-semibold">{t("activity.allowed", "已允许")}</h3>
          <ul>
            {rights.map(({ kind, thing, name }) => (
              <li key={thing} className="flex items-center gap-2">
                <span className="min-w-0 flex-1 truncate">{name}</span>
                <Button
                  size="small"
                  variant="quiet"
                  aria-description={name}
                  onClick={() => void takeBack(kind, thing)}
                >
                  {t("activity.takeBack", "收回")}
                </Button>
              </li>
            ))}
          </ul>
        </section>
      )}
      <section aria-label={t("activity.title", "它做过什么")}>
        <h3 className="font-semibold">{t("activity.title", "它做过什么")}</h3>
        {data?.events.length === 0 && <p className="text-muted">{t("activity.nothing", "还没有")}</p>}
        <ul>
          {data?.events.map((event) => (
            <li key={event.id} className="flex gap-2 py-0.5">
              <span className="min-w-0 flex-1 truncate">
                {types[event.event_type]} <span className="text-muted">{event.detail}</span>
              </span>
              {event.status !== "done" && (
                <span className="shrink-0 text-warning">
                  {event.status === "refused"
                    ? t("activity.refused", "已拒绝")
                    : t("activity.failed", "失败")}
                </span>
              )}
              <Age time={event.created_at} />
            </li>
          ))}
        </ul>
      </section>
    </div>
  );
}
