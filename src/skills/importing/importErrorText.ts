import { findSkillImportProblem } from "#protocol/skills/importProblem.ts";
import i18n from "#src/services/i18n.ts";

/** Why skills could not be taken in, as people can do something about it. */
export function mapSkillImportError(error: unknown): string {
  const problem = findSkillImportProblem(error);
  return typeof problem === "string"
    ? i18n.t(`context:skills.importDialog.errors.${problem}`)
    : problem.message;
}
