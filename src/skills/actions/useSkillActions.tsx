/*
 * Builds the menu of actions for a skill, together with the dialogs those actions go through.
 * Choosing an entry mostly just records a question and its skill in `asked`; the dialogs are drawn
 * from that state, and confirming one runs the matching request from requests.ts. Copying a skill
 * and copying its install command run at once, without a question. Failures are logged and shown
 * as a toast here, and where a dialog is waiting they are passed on to it. The caller has to
 * render `dialogs`, or the entries that ask something do nothing visible.
 */
import { ClipboardCopy, Copy, KeyRound, Share2, Tags, Trash2, UserMinus, Users } from "lucide-react";
import { type ReactNode, useState } from "react";
import { useTranslation } from "react-i18next";
import type { SkillConfig, SkillRecord } from "#protocol/api/skills.ts";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { useHasRole } from "#src/accounts/ownRole.ts";
import { messageOf } from "#src/bridge/values.ts";
import { failureText } from "#src/services/failureText.ts";
import { createLogger } from "#src/services/log.ts";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import type { MenuEntry } from "#src/ui/menuEntries.tsx";
import { toast } from "#src/ui/toast.tsx";
import { getSkillActionFlags, getSkillDisplayName, skillKeyOf } from "../catalog/records.ts";
import {
  changeSkillCategory,
  deleteSkill,
  removeFromMine,
  saveSkillAsCopy,
  shareSkill,
  type SkillPlace,
  unshareSkill,
} from "./requests.ts";
import { SkillConfigDialog } from "../keys/skillConfigDialog.tsx";
import { copyInstallCommand, installCommandOf, needsKeys } from "./needs.ts";
import { SkillCategoryDialog } from "./skillCategoryDialog.tsx";

/**
 * "category" and "keys" have dialogs of their own; the other four are keys of `questions` below. A
 * new question needs an entry there or an exclusion in isQuestion. The cast at the lookup hides a
 * missing one from the type checker, and rendering would then fail on undefined.
 */
type Question = "category" | "keys" | "share" | "unshare" | "remove" | "delete";

const log = createLogger("SkillActions");

export interface SkillActions {
  /** Asks for the keys that the skill's scripts need. */
  configure: (skill: SkillRecord) => void;
  /** What the menu of a skill offers; nothing for one that is as it is. */
  entriesFor: (skill: SkillRecord) => MenuEntry[];
  /** The dialogs for all this, which belong beside the list. */
  dialogs: ReactNode;
}

/**
 * `configs` is looked up by skillKeyOf; while it is undefined, the keys dialog gets no config.
 * `skills` goes on to the requests, which search it for originals and existing copies, so it
 * should be the full list and not a filtered one.
 */
interface SkillActionsOptions {
  organizationId: string;
  skills: readonly SkillRecord[];
  configs: Record<string, SkillConfig> | undefined;
  /** Shows what an action has made, or nothing. */
  onShow: (skillKey: string | null) => void;
}

/** What people do with a skill as a whole, the same wherever it is listed. */
export function useSkillActions({
  organizationId,
  skills,
  configs,
  onShow,
}: SkillActionsOptions): SkillActions {
  const { t } = useTranslation("context");
  const userId = useAuthStore((state) => state.user?.id) ?? "";
  const isAlone = useOrganizationStore((state) => state.isPersonalContext());
  // what was asked stays while its dialog closes
  const [asked, setAsked] = useState<{ question: Question; skill: SkillRecord; isOpen: boolean }>();
  const [isCopying, setIsCopying] = useState(false);
  // Made anew on each render, so an action works with the skills that were listed when its handler
  // was made.
  const place: SkillPlace = { organizationId, userId, skills };

  /** Says what went wrong, and goes on failing: the dialog stays. */
  const attempt = async (action: () => Promise<unknown>, whatFailed: string) => {
    try {
      await action();
    } catch (error) {
      log.error(whatFailed, error);
      toast.error(failureText(error, whatFailed));
      throw error;
    }
  };

  // Handles its own errors instead of using attempt, because it also shows the result. It rejects
  // like attempt does, so that the confirm dialog learns of the failure.
  const share = async (skill: SkillRecord) => {
    try {
      const { skill: shared, skippedFileCount } = await shareSkill(skill, place);
      // The key is that of the organization's copy, not of the skill that was shared.
      onShow(skillKeyOf(shared));
      // Skipped files don't make sharing fail: with one skipped file the person sees a warning and
      // then the success toast, with none just the success.
      if (skippedFileCount > 0)
        toast.warning(t("skills.editorDialog.skippedFilesNote", { count: skippedFileCount }));
      toast.success(t("skills.makeTeamVisibleSuccess", { name: getSkillDisplayName(skill) }));
    } catch (error) {
      log.error("共享给组织失败", { detail: messageOf(error) });
      const whatFailed = t("skills.makeTeamVisibleFailed", "设置组织可见失败");
      toast.error(failureText(error, whatFailed));
      throw error;
    }
  };

  // Runs straight from the menu with no dialog to keep open, so a failure ends in the toast and
  // isn't thrown again. That is also why isCopying is reset after the catch on both paths. The
  // copy that comes back may be one made earlier, since saveSkillAsCopy looks for that first.
  const copy = async (skill: SkillRecord) => {
    if (isCopying) return;
    setIsCopying(true);
    try {
      const made = await saveSkillAsCopy(skill, place);
      toast.success(t("skills.saveAsCopySuccess", { name: getSkillDisplayName(made) }));
      onShow(skillKeyOf(made));
    } catch (error) {
      log.error("Skill 另存为副本失败", { sourceSkillId: skill.skill_id, error });
      toast.error(failureText(error, t("skills.saveAsCopyFailed", "副本保存失败")));
    }
    setIsCopying(false);
  };

  // Called here and not in entriesFor, which runs once per skill and so mustn't call hooks.
  const runsOrganization = useHasRole("admin");
  const entriesFor = (skill: SkillRecord): MenuEntry[] => {
    const flags = getSkillActionFlags(skill, userId, isAlone, runsOrganization);
    // Returns a handler and doesn't ask yet. Asking replaces whatever was asked before, so one
    // question is open at a time.
    const ask = (question: Question) => () => setAsked({ question, skill, isOpen: true });
    // The install command is offered just for a skill that needs no keys; one that needs both gets
    // the API key entry alone.
    const command = installCommandOf(skill);
    const entries: MenuEntry[] = [
      needsKeys(skill)
        ? { label: t("skills.configApiKey", "API Key"), icon: <KeyRound />, onSelect: ask("keys") }
        : command !== undefined && {
            label: t("skills.install", "复制安装命令"),
            icon: <ClipboardCopy />,
            onSelect: () => copyInstallCommand(command),
          },
      flags.canShowChangeCategory && {
        label: t("skills.categoryDialog.menuItem", "更改分类"),
        icon: <Tags />,
        onSelect: ask("category"),
      },
      flags.canShowSaveAsCopy && {
        label: t("skills.saveAsCopy", "另存为副本"),
        icon: <Copy />,
        onSelect: () => void copy(skill),
      },
      flags.canShowMakeTeamVisible && {
        label: t("skills.makeTeamVisible", "共享给组织"),
        icon: <Share2 />,
        onSelect: ask("share"),
      },
      flags.canShowRemoveFromOrg && {
        label: t("skills.removeFromOrg", "从组织中移除"),
        icon: <Users />,
        onSelect: ask("unshare"),
      },
      "separator",
      flags.canShowRemoveFromMine && {
        label: t("skills.removeFromMine", "从我的 Skill 中移除"),
        icon: <UserMinus />,
        danger: true,
        onSelect: ask("remove"),
      },
      flags.canShowDelete && {
        label: t("skills.discardDraft", "删除 Skill"),
        icon: <Trash2 />,
        danger: true,
        onSelect: ask("delete"),
      },
    ];
    // An entry whose condition isn't met is `false` and drops out here. The separator has no
    // condition and stays.
    return entries.filter((entry) => entry !== false);
  };

  // The texts below are built on each render, also before anything was asked, so the name needs a
  // fallback.
  const name = asked ? getSkillDisplayName(asked.skill) : "";
  // Each key is a Question, and each onConfirm takes the skill and rejects on failure. The other
  // fields are spread into ConfirmDialog as props, so they have to carry its prop names.
  const questions = {
    share: {
      title: t("skills.shareConfirm.title", "共享「{{name}}」？", { name }),
      description: t(
        "skills.shareConfirm.description",
        "组织成员会得到它现在的样子，并各自决定是否开启。之后的修改不会自动共享。",
      ),
      confirmText: t("skills.shareConfirm.confirm", "共享"),
      onConfirm: share,
    },
    unshare: {
      title: t("skills.unshareConfirm.title", "从组织中移除「{{name}}」？", { name }),
      description: t("skills.unshareConfirm.description", "其他成员的 Agent 将不能再使用它。"),
      confirmText: t("skills.unshareConfirm.confirm", "移除"),
      variant: "destructive" as const,
      onConfirm: (skill: SkillRecord) =>
        attempt(() => unshareSkill(skill, place), t("skills.unshareConfirm.failed", "未能从组织中移除")),
    },
    remove: {
      title: t("skills.removeConfirm.title", "移除「{{name}}」？", { name }),
      description: t("skills.removeConfirm.description", "你可以随时从公共市场重新添加。"),
      confirmText: t("skills.removeConfirm.confirm", "移除"),
      variant: "destructive" as const,
      onConfirm: (skill: SkillRecord) =>
        attempt(() => removeFromMine(skill, place), t("skills.removeConfirm.failed", "移除失败")),
    },
    delete: {
      title: t("skills.deleteConfirm.title", "删除「{{name}}」？", { name }),
      description: t("skills.deleteConfirm.description", "它的文件和所有版本都会被删除，且无法恢复。"),
      confirmText: t("skills.deleteConfirm.confirm", "删除"),
      variant: "destructive" as const,
      onConfirm: (skill: SkillRecord) =>
        attempt(() => deleteSkill(skill, place), t("skills.deleteConfirm.failed", "删除失败")),
    },
  };
  // Stays true after closing, because it looks at the question and not at isOpen. The confirm
  // dialog therefore keeps its words while it goes away.
  const isQuestion = asked && asked.question !== "category" && asked.question !== "keys";
  // ConfirmDialog is always mounted and needs texts even when nothing is asked, so the share texts
  // stand in while it is shut. onConfirm is taken out of the spread because it expects a skill,
  // which the dialog doesn't pass.
  const { onConfirm, ...question } = isQuestion
    ? questions[asked.question as keyof typeof questions]
    : questions.share;
  // Only isOpen changes. Before anything was asked there is nothing to close, and the state stays
  // undefined. ConfirmDialog also calls this for onOpenChange, whatever value it reports.
  const close = () => setAsked((last) => last && { ...last, isOpen: false });
  return {
    // Opens the same dialog as the menu's API key entry, but without asking needsKeys first.
    configure: (skill) => setAsked({ question: "keys", skill, isOpen: true }),
    entriesFor,
    dialogs: (
      <>
        {asked?.isOpen && asked.question === "category" && (
          <SkillCategoryDialog
            skill={asked.skill}
            onClose={close}
            onSave={async (category) => {
              const whatFailed = t("skills.categoryDialog.failed", "分类更改失败");
              // attempt has logged the failure and shown it by now, so the rejection becomes
              // false, which keeps the category dialog open with its choice. True lets it close.
              return attempt(() => changeSkillCategory(asked.skill, category, place), whatFailed).then(
                () => true,
                () => false,
              );
            }}
          />
        )}
        {asked?.isOpen && asked.question === "keys" && (
          <SkillConfigDialog
            skill={asked.skill}
            organizationId={organizationId}
            config={configs?.[skillKeyOf(asked.skill)]}
            onClose={close}
            onLeave={() => onShow(null)}
          />
        )}
        <ConfirmDialog
          {...question}
          open={Boolean(isQuestion && asked.isOpen)}
          onOpenChange={close}
          onConfirm={() => asked && onConfirm(asked.skill)}
        />
      </>
    ),
  };
}
