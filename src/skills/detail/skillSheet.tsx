/*
 * Puts together the side sheet of one skill: header, notices, guide, quick use, the agents that
 * carry it, and its text. The caller owns the skill, its status and the menu entries; the sheet
 * itself keeps just which dialog lies on top. The notices decide for themselves whether they have
 * anything to say, so a skill that is ready and up to date shows none of them. Updating goes
 * through useTakeVersion, which the version history uses, too.
 */
import { History } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { SkillRecord } from "#protocol/api/skills.ts";
import { formatSkillVersionLabel } from "#protocol/skills/skillSemver.ts";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { Button } from "#src/ui/button.tsx";
import { DialogHeader, DialogTitle } from "#src/ui/dialog.tsx";
import type { MenuEntry } from "#src/ui/menuEntries.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { Sheet, SheetContent } from "#src/ui/sheet.tsx";
import { copyInstallCommand, installCommandOf, needsKeys } from "../actions/needs.ts";
import { getSkillDisplayName, isBuiltInSkill, isOwnSkill, isWorkspaceSkill } from "../catalog/records.ts";
import { SkillEditorDialog } from "../editor/skillEditorDialog.tsx";
import { HomepageLink } from "../panel/homepageLink.tsx";
import { SkillRowActionsMenu } from "../panel/skillRow.tsx";
import { SkillSign } from "../panel/skillSign.tsx";
import { SkillSourceBadge } from "../panel/skillSourceBadge.tsx";
import type { SkillStatus } from "../panel/useSkillStatus.ts";
import { QuickUse } from "../quickUse/quickUse.tsx";
import { AgentSwitches } from "./agentSwitches.tsx";
import { SkillChanges } from "./skillChanges.tsx";
import { SkillDetailContent } from "./skillDetailContent.tsx";
import { SkillGuideCard } from "./skillGuideCard.tsx";
import { SkillVersionHistoryDialog } from "./skillVersionHistoryDialog.tsx";
import { useTakeVersion } from "./useTakeVersion.tsx";

interface SkillSheetProps {
  skill: SkillRecord;
  organizationId: string;
  status: SkillStatus;
  entries: readonly MenuEntry[];
  /**
   * Reached through the button in Hindrance, which shows for the readiness "needs_config" alone.
   */
  onConfigure: () => void;
  onClose: () => void;
}

/** All about one skill. */
export function SkillSheet({
  skill,
  organizationId,
  status,
  entries,
  onConfigure,
  onClose,
}: SkillSheetProps) {
  const { t } = useTranslation("context");
  const userId = useAuthStore((state) => state.user?.id);
  // One value for both dialogs, so they can't be open together. Each is mounted just while it is
  // named here, and therefore starts afresh whenever it is opened.
  const [dialog, setDialog] = useState<"editor" | "versions">();
  const close = () => setDialog(undefined);
  // False as well while nobody is signed in, and for any skill whose source isn't "user". The
  // editor still opens then, but read-only.
  const canEdit = isOwnSkill(skill, userId);
  const name = getSkillDisplayName(skill);
  // The label may be missing, hence the empty text. Where the result is empty, the header has no
  // version button, and with it no way to the history. Built-in skills don't get that button even
  // with a label.
  const version = formatSkillVersionLabel(skill.installed_version_label ?? "");
  // The sheet has no closed state of its own: it is open as long as it is mounted, and a wish to
  // close it goes to onClose, where the caller has to unmount it. QuickUse gets the same callback,
  // so using the skill closes the sheet, too.
  return (
    <Sheet open onOpenChange={(isOpen) => !isOpen && onClose()}>
      <SheetContent aria-describedby={undefined} className="w-[min(560px,100%)] overflow-y-auto">
        <DialogHeader className="flex-row! items-center gap-2! pr-8">
          <SkillSign skill={skill} />
          <DialogTitle className="min-w-0 truncate pr-0!">{name}</DialogTitle>
          <SkillSourceBadge skill={skill} userId={userId} />
          {version && !isBuiltInSkill(skill) && (
            <Button
              variant="quiet"
              size="small"
              icon={<History size={14} />}
              title={t("skills.versionHistory.currentButton", "查看版本历史")}
              onClick={() => setDialog("versions")}
            >
              {version}
            </Button>
          )}
          <span className="flex-1" />
          {skill.homepage && <HomepageLink address={skill.homepage} />}
          <SkillRowActionsMenu name={name} entries={entries} />
        </DialogHeader>
        <UpdateNotice skill={skill} organizationId={organizationId} />
        <Hindrance skill={skill} status={status} onConfigure={onConfigure} />
        {isWorkspaceSkill(skill) && needsKeys(skill) && (
          <StatusNotice
            title={t("skills.importForKey", "导入后才能使用密钥")}
            description={t(
              "skills.importForKeyHint",
              "它位于工作空间的文件夹中，脚本得不到密钥。请先导入它的文件夹，再填写密钥。",
            )}
          />
        )}
        {skill.meta?.["has_changed"] === true && (
          <SkillChanges skill={skill} organizationId={organizationId} />
        )}
        <SkillGuideCard skill={skill} />
        <QuickUse skill={skill} onUsed={onClose} />
        <section aria-label={t("skills.carriedBy", "携带它的 AI 分身")} className="border-t border-line pt-3">
          <h3 className="mb-1 font-semibold">{t("skills.carriedBy", "携带它的 AI 分身")}</h3>
          <AgentSwitches skill={skill} organizationId={organizationId} />
        </section>
        <SkillDetailContent
          skill={skill}
          organizationId={organizationId}
          canEdit={canEdit}
          onOpenEditor={() => setDialog("editor")}
        />
        {dialog === "editor" && (
          <SkillEditorDialog
            skill={skill}
            organizationId={organizationId}
            isReadOnly={!canEdit}
            onClose={close}
          />
        )}
        {dialog === "versions" && (
          <SkillVersionHistoryDialog skill={skill} organizationId={organizationId} onClose={close} />
        )}
      </SheetContent>
    </Sheet>
  );
}

/** Says what keeps agents from working with a skill, and what helps. */
function Hindrance({
  skill,
  status,
  onConfigure,
}: {
  skill: SkillRecord;
  /**
   * Its text decides whether there is a notice at all, its readiness what the notice lists and
   * offers.
   */
  status: SkillStatus;
  onConfigure: () => void;
}) {
  const { t } = useTranslation("context");
  const command = installCommandOf(skill);
  if (!status.text) return null;
  // With "needs_install" the description lists the programs that the skill requires, so bins of
  // ["ffmpeg", "jq"] read "ffmpeg, jq"; the button is there if a command is known. With
  // "needs_config" it lists the names of the environment variables and leads to the settings. Any
  // other readiness shows the title alone.
  return (
    <StatusNotice
      tone="warning"
      title={status.text}
      description={
        status.readiness === "needs_install"
          ? skill.requires?.bins?.join(", ")
          : status.readiness === "needs_config" && skill.requires?.env?.join(", ")
      }
      actions={
        status.readiness === "needs_config" ? (
          <Button size="small" onClick={onConfigure}>
            {t("skills.panel.configure", "设置")}
          </Button>
        ) : (
          status.readiness === "needs_install" &&
          command && (
            <Button size="small" onClick={() => copyInstallCommand(command)}>
              {t("skills.install", "复制安装命令")}
            </Button>
          )
        )
      }
    />
  );
}

/** A new version never takes the place of the old one by itself. */
function UpdateNotice({ skill, organizationId }: { skill: SkillRecord; organizationId: string }) {
  const { t } = useTranslation("context");
  // Has to stand before the early return, as React wants the same hooks in the same order on every
  // render. The busy state belongs to this call: the history dialog has its own.
  const { take, busySeq, dialog } = useTakeVersion(skill, organizationId);
  const { installed_version_seq: used, latest_version_seq: latest, latest_version_label: label } = skill;
  // Sequence numbers are compared, not labels: 3 installed and 5 published shows the notice, 5 and
  // 5 doesn't. A missing number or a 0 means there is nothing to compare. The label is needed for
  // the title and for the message after the change.
  if (!used || !latest || !label || used >= latest) return null;
  // The conflict dialog is rendered next to the notice, since take can do no more than ask for it.
  // Once the installed number has caught up, both are gone.
  return (
    <>
      <StatusNotice
        title={t("skills.upgrade.available", "新版本 {{version}} 已发布", {
          version: formatSkillVersionLabel(label),
        })}
        actions={
          <Button
            size="small"
            loading={busySeq !== null}
            onClick={() => take({ version_seq: latest, version_label: label })}
          >
            {t("skills.upgrade.start", "更新")}
          </Button>
        }
      />
      {dialog}
    </>
  );
}
