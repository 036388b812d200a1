import { findSkillImportProblem } from "#protocol/skills/importProblem.ts";
import { errorCodeOf, failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";

/** Why skills could not be taken in, as people can do something about it. */
export function mapSkillImportError(error: unknown): string {
  const problem = findSkillImportProblem(error);
  if (typeof problem === "object") return problem.message;
  const words = i18n.t(`context:skills.importDialog.errors.${problem}`);
  const isNamed = problem === "generic" && errorCodeOf(error) !== "INTERNAL_ERROR";
  return isNamed ? failureText(error, words) : words;
}
