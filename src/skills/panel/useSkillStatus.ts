/*
 * Works out for each skill whether it could run here and which short text says what is in the way.
 * One query asks the host which of the programs required by the listed skills are missing; the
 * function it returns joins that answer with a skill's config and the platform.
 */
import { useQuery } from "@tanstack/react-query";
import { useTranslation } from "react-i18next";
import type { SkillConfig, SkillRecord } from "#protocol/api/skills.ts";
import { getSkillReadiness, type SkillReadiness } from "#protocol/skills/readiness.ts";
import { norvane } from "#src/bridge/host.ts";
import { skillQueryKeys } from "../catalog/keys.ts";
import { skillKeyOf } from "../catalog/records.ts";

export interface SkillStatus {
  readiness: SkillReadiness;
  /** What stands in the way; nothing for a skill that works. */
  text: string | undefined;
}

/** Whether agents could work with a skill on this computer. */
export function useSkillStatus(
  configs: Record<string, SkillConfig> | undefined,
  skills: readonly SkillRecord[],
) {
  const { t } = useTranslation("context");
  const texts: Record<SkillReadiness, string | undefined> = {
    ready: undefined,
    needs_config: t("skills.readiness.needsConfig", "需要密钥"),
    needs_install: t("skills.readiness.needsInstall", "需要安装程序"),
    incompatible: t("skills.readiness.incompatible", "不支持此系统"),
  };
  // Without duplicates and sorted, as the names are part of the query key: ["git", "node"] and
  // ["node", "git", "git"] share one answer.
  const names = [...new Set(skills.flatMap(({ requires }) => requires?.bins ?? []))].sort();
  const { data: missing } = useQuery({
    queryKey: skillQueryKeys.missingPrograms(names),
    // A query function may not resolve to undefined, so a host that can't answer gives null, which
    // stands for not known.
    queryFn: async () => (await norvane()?.skill?.missingPrograms?.({ names })) ?? null,
    enabled: names.length > 0,
    // people install them elsewhere, and come back
    staleTime: 0,
  });
  // An empty list is truthy and means that nothing is missing, so each program counts as there.
  // Null or undefined gives no test at all.
  const hasProgram = missing ? (name: string) => !missing.includes(name) : undefined;
  return (skill: SkillRecord): SkillStatus => {
    // what isn't known yet is missing nowhere
    const readiness = configs
      ? getSkillReadiness(skill, configs[skillKeyOf(skill)], norvane()?.getPlatform?.(), hasProgram)
      : "ready";
    // A changed skill shows this text before any other, but readiness stays as worked out: one
    // that is "ready" still gets a text.
    const hasChanged = skill.meta?.["has_changed"] === true;
    return {
      readiness,
      text: hasChanged ? t("skills.workspaceChanged", "已变更，请重新开启") : texts[readiness],
    };
  };
}
