/*
 * Shows one expert in a sheet: name, tags, summary, a sample question, a start button and the
 * method behind it. The sheet holds no state of its own; it is open as long as it is mounted, and
 * asks the parent to remove it through onClose. The hint about a new task and the method appear
 * only for an expert with a skill key.
 */
import { useTranslation } from "react-i18next";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { Badge } from "#src/ui/badge.tsx";
import { Button } from "#src/ui/button.tsx";
import { DialogHeader, DialogTitle } from "#src/ui/dialog.tsx";
import { Sheet, SheetContent } from "#src/ui/sheet.tsx";
import { SkillText } from "../detail/skillText.tsx";
import type { ExpertEntry } from "./catalog.ts";
import { ExpertAvatar } from "./expertAvatar.tsx";

interface ExpertSheetProps {
  expert: ExpertEntry;
  /**
   * The library panel sets this while any expert is starting, not just the one shown.
   */
  isStarting: boolean;
  onStart: () => void;
  onClose: () => void;
}

/** What an expert does, and the very text by which the agent then works. */
export function ExpertSheet({ expert, isStarting, onStart, onClose }: ExpertSheetProps) {
  const { t } = useTranslation("context");
  const { category, name, summary, tags, starter, skillKey } = expert;
  return (
    <Sheet open onOpenChange={(isOpen) => !isOpen && onClose()}>
      <SheetContent aria-describedby={undefined} className="w-[min(560px,100%)] overflow-y-auto">
        <DialogHeader className="flex-row! items-center gap-3! pr-8">
          <ExpertAvatar category={category} size="lg" />
          <div className="min-w-0 flex-1">
            <DialogTitle className="truncate pr-0!">{name}</DialogTitle>
            <span className="flex gap-1">
              {tags.map((tag) => (
                <Badge key={tag}>{tag}</Badge>
              ))}
            </span>
          </div>
        </DialogHeader>
        <p>{summary}</p>
        <div>
          <h3 className="text-sm text-muted">{t("experts.asksFor", "可以这样问")}</h3>
          <p>{starter}</p>
        </div>
        <div className="flex items-center gap-3">
          <Button variant="primary" loading={isStarting} onClick={onStart}>
            {t("experts.start", "开始")}
          </Button>
          {skillKey && (
            <p className="text-sm text-muted">
              {t("experts.startHint", "会打开一个新任务。你的 AI 分身会先读这套方法，再以专家身份回答。")}
            </p>
          )}
        </div>
        {skillKey && <Method skillKey={skillKey} />}
      </SheetContent>
    </Sheet>
  );
}

/**
 * A component of its own so that the organization is read from the store only when there is a
 * skill key; a hook couldn't be called conditionally in the sheet.
 */
function Method({ skillKey }: { skillKey: string }) {
  const { t } = useTranslation("context");
  // Selects the resolved id, so a store change that leaves the id the same doesn't render this
  // again.
  const organizationId = useOrganizationStore((state) => state.getEffectiveOrganizationId());
  const title = t("experts.howItWorks", "它的工作方法");
  return (
    <section aria-label={title} className="border-t border-line pt-3">
      <h3 className="mb-2 font-semibold">{title}</h3>
      <SkillText withoutTitle skill={{ skill_key: skillKey }} organizationId={organizationId ?? ""} />
    </section>
  );
}
