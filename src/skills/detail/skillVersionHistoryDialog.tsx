/*
 * Lists the versions of a skill and lets the person change to another one. The versions come from
 * a query, while the change, its busy state and the question after a conflict come from
 * useTakeVersion. That question is rendered within this dialog, so it goes away when the history
 * closes.
 */
import { useTranslation } from "react-i18next";
import type { SkillRecord } from "#protocol/api/skills.ts";
import { Badge } from "#src/ui/badge.tsx";
import { Button } from "#src/ui/button.tsx";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogScrollBody,
  DialogTitle,
} from "#src/ui/dialog.tsx";
import { TimelineEntry } from "#src/ui/timeline.tsx";
import { useSkillVersionsQuery } from "../catalog/queries.ts";
import { getSkillDisplayName } from "../catalog/records.ts";
import { labelOf, useTakeVersion } from "./useTakeVersion.tsx";

interface SkillVersionHistoryDialogProps {
  skill: SkillRecord;
  organizationId: string;
  onClose: () => void;
}

/** What a skill was. Each person chooses for themselves which version their agents work with. */
export function SkillVersionHistoryDialog({
  skill,
  organizationId,
  onClose,
}: SkillVersionHistoryDialogProps) {
  const { t } = useTranslation("context");
  const { data: versions, isError, refetch } = useSkillVersionsQuery(skill.skill_id);
  // The number in busySeq serves two ends: while it is set the buttons of the other versions are
  // disabled as well, so a second change can't start from this list, and the row whose number it
  // is reads as switching.
  const { take, busySeq, dialog } = useTakeVersion(skill, organizationId);
  // Without an installed number the newest version counts as the one in use: nothing installed and
  // 7 as the latest marks 7. That row gets the badge and no button.
  const current = skill.installed_version_seq ?? skill.latest_version_seq;
  // Versions without a label are left out, even the current one. The result stays undefined until
  // the query has answered, which is how the view below tells loading from an empty list. The view
  // asks for an error first, as a failed first load leaves this undefined, too, and would
  // otherwise read as loading.
  const named = versions?.filter((version) => labelOf(version));
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent className="flex flex-col overflow-hidden">
        <DialogHeader>
          <DialogTitle>{t("skills.versionHistory.title", "版本历史")}</DialogTitle>
          <DialogDescription>{getSkillDisplayName(skill)}</DialogDescription>
        </DialogHeader>
        <DialogScrollBody>
          {isError ? (
            <p className="text-muted">
              {t("skills.versionHistory.loadFailed", "版本加载失败")}{" "}
              <Button variant="link" onClick={() => void refetch()}>
                {t("skills.panel.retry", "重试")}
              </Button>
            </p>
          ) : !named ? (
            <p className="text-muted">{t("skills.versionHistory.loading", "正在加载版本…")}</p>
          ) : named.length === 0 ? (
            <p className="text-muted">{t("skills.versionHistory.empty", "暂无版本")}</p>
          ) : (
            <ol>
              {named.map((version) => {
                const { version_seq: seq, change_note, published_at, review_status } = version;
                // The number is the key and not the label, as nothing here keeps two versions from
                // having the same label. A draft is marked but can be taken like the others.
                return (
                  <TimelineEntry
                    key={seq}
                    title={labelOf(version)}
                    time={published_at}
                    badge={
                      <>
                        {seq === current && <Badge>{t("skills.versionHistory.current", "使用中")}</Badge>}
                        {review_status === "draft" && (
                          <Badge>{t("skills.versionHistory.onlyMine", "仅自己可见")}</Badge>
                        )}
                      </>
                    }
                  >
                    <div className="flex items-start gap-2">
                      <span className="min-w-0 flex-1 break-words">
                        {change_note || t("skills.versionHistory.noChangeNote", "没有更新说明")}
                      </span>
                      {seq !== current && (
                        <Button size="small" disabled={busySeq !== null} onClick={() => take(version)}>
                          {busySeq === seq
                            ? t("skills.versionHistory.activating", "切换中…")
                            : t("skills.versionHistory.activate", "使用此版本")}
                        </Button>
                      )}
                    </div>
                  </TimelineEntry>
                );
              })}
            </ol>
          )}
        </DialogScrollBody>
        {dialog}
      </DialogContent>
    </Dialog>
  );
}
