/*
 * Takes another version of a skill for the person and settles what becomes of their own changes. A
 * first request goes out without a resolution. If it comes back as a conflict, the version is
 * remembered and a dialog asks what to do; the answer either ends the matter or sends the request
 * again with the resolution. Callers get a function, the number of the version under way, and the
 * dialog, which they must render or the question stays unseen.
 */
import { type ReactNode, useState } from "react";
import { useTranslation } from "react-i18next";
import type { SkillRecord, SkillVersion } from "#protocol/api/skills.ts";
import { formatSkillVersionLabel } from "#protocol/skills/skillSemver.ts";
import { failureText } from "#src/services/failureText.ts";
import { createLogger } from "#src/services/log.ts";
import { RadioGroup } from "#src/ui/choice.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { toast } from "#src/ui/toast.tsx";
import { type ChangesResolution, takeVersion } from "../actions/requests.ts";

/**
 * Two fields are enough, so the update notice can pass the latest number and label without having
 * the whole record.
 */
export type KnownVersion = Pick<SkillVersion, "version_seq" | "version_label">;

/**
 * Falls back to the label as it was written where the formatter returns an empty text. An empty
 * result makes the history leave the version out.
 */
export const labelOf = ({ version_label }: KnownVersion): string =>
  formatSkillVersionLabel(version_label) || version_label.trim();

const log = createLogger("SkillVersions");

/** Changes the version that the person's agents work with. What they have changed here isn't lost without a word. */
export function useTakeVersion(skill: SkillRecord, organizationId: string) {
  const { t } = useTranslation("context");
  const [busySeq, setBusySeq] = useState<number | null>(null);
  // The version that met a conflict; while it is set, the dialog exists.
  const [conflict, setConflict] = useState<KnownVersion | null>(null);

  // Resolves to false when the request failed and never rejects for that, as the failure is logged
  // and shown here. True covers a conflict, too, so it doesn't prove that the version has changed.
  const take = async (
    version: KnownVersion,
    resolution?: Exclude<ChangesResolution, "keep_local">,
  ): Promise<boolean> => {
    setBusySeq(version.version_seq);
    try {
      const status = await takeVersion(skill, version.version_seq, { organizationId }, resolution);
      if (status === "conflict") setConflict(version);
      else toast.success(t("skills.versionHistory.activated", { version: labelOf(version) }));
      return true;
    } catch (error) {
      log.error("another version was not taken:", error);
      toast.error(failureText(error, t("skills.versionHistory.activateFailed", "版本切换失败")));
      return false;
    } finally {
      // Runs after a conflict as well, so the buttons are free again while the dialog waits for an
      // answer.
      setBusySeq(null);
    }
  };

  const dialog: ReactNode = conflict && (
    <SkillUpgradeConflictDialog
      version={labelOf(conflict)}
      onClose={() => setConflict(null)}
      onResolve={async (resolution) => {
        // Keeping the local copy sends nothing, as the refused request is simply left at that. For
        // the other answers a false from take becomes an error, because ConfirmDialog learns of a
        // failure through the rejected promise.
        if (resolution !== "keep_local" && !(await take(conflict, resolution)))
          throw new Error("the version was not taken");
      }}
    />
  );
  // The resolution is dropped from the outer function, so that just the dialog can send one.
  // Callers needn't await or catch anything.
  return { take: (version: KnownVersion) => void take(version), busySeq, dialog };
}

interface SkillUpgradeConflictDialogProps {
  version: string;
  /** Does what the person has decided. Failing leaves the dialog open. */
  onResolve: (resolution: ChangesResolution) => Promise<void>;
  onClose: () => void;
}

function SkillUpgradeConflictDialog({ version, onResolve, onClose }: SkillUpgradeConflictDialogProps) {
  const { t } = useTranslation("context");
  // Starts with the answer that changes nothing, so confirming without a choice discards no work.
  // The dialog is mounted anew for a new conflict, and an earlier choice doesn't carry over.
  const [resolution, setResolution] = useState<ChangesResolution>("keep_local");
  return (
    <ConfirmDialog
      open
      onOpenChange={onClose}
      title={t("skills.upgrade.conflictTitle", "更新与你的修改有冲突")}
      description={t("skills.upgrade.conflictBody", { version })}
      confirmText={t("skills.upgrade.confirm", "确定")}
      onConfirm={() => onResolve(resolution)}
    >
      <RadioGroup<ChangesResolution>
        aria-label={t("skills.upgrade.conflictTitle", "更新与你的修改有冲突")}
        look="rows"
        value={resolution}
        onValueChange={setResolution}
        options={[
          { value: "keep_local", label: t("skills.upgrade.keepLocal", "保留我的副本") },
          {
            value: "accept_new",
            label: (
              <span className="text-danger">{t("skills.upgrade.acceptNew", "使用新版本，放弃我的修改")}</span>
            ),
          },
          { value: "fork_as_copy", label: t("skills.upgrade.forkAsCopy", "将我的修改存为副本，再更新") },
        ]}
      />
    </ConfirmDialog>
  );
}
