/*
 * Sums up a skill in up to three parts: what it does, when agents take it, and the command that
 * calls it. The first two are cut from its one description.
 */
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { SkillRecord } from "#protocol/api/skills.ts";
import { getSkillCommand } from "../catalog/search.ts";
import { splitSkillDescription } from "./splitSkillDescription.ts";

/** What a skill does, when agents take it, and how people call it. */
export function SkillGuideCard({ skill }: { skill: SkillRecord }) {
  const { t } = useTranslation("context");
  // "写周报。用户要求总结时使用" gives "写周报" and "用户要求总结时使用". Where no such clause follows other text, the
  // whole description is the capability and the trigger is null. An empty description leaves just
  // the command.
  const { capability, trigger } = splitSkillDescription(skill.description);
  return (
    <dl className="flex flex-col gap-3">
      {capability && <Part title={t("skills.agentSkills.guideCapability", "它会做什么")}>{capability}</Part>}
      {trigger && <Part title={t("skills.agentSkills.guideTrigger", "什么时候会用")}>{trigger}</Part>}
      <Part title={t("skills.agentSkills.guideInvoke", "怎么叫它")}>
        <code className="font-mono text-sm">{getSkillCommand(skill)}</code>
        <p className="text-sm text-muted">
          {t("skills.agentSkills.guideInvokeHint", "对话里输入这个命令，或直接用上面的说法叫它。")}
        </p>
      </Part>
    </dl>
  );
}

const Part = ({ title, children }: { title: string; children: ReactNode }) => (
  <div>
    <dt className="text-sm text-muted">{title}</dt>
    <dd className="break-words">{children}</dd>
  </div>
);
