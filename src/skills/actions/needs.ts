import type { SkillRecord } from "#protocol/api/skills.ts";
import i18n from "#src/services/i18n.ts";
import { copyText } from "#src/ui/copy.tsx";

export const needsKeys = ({ primary_env, requires }: SkillRecord): boolean =>
  Boolean(primary_env || requires?.env?.length);

/** The command by which a skill's author installs the programs that it needs. */
export const installCommandOf = ({ install = [] }: SkillRecord): string | undefined =>
  install.find((step): step is string => typeof step === "string");

export const copyInstallCommand = (command: string): void =>
  void copyText(command, { done: i18n.t("context:skills.installCopiedTitle", "安装命令已复制") });
