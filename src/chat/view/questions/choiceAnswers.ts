import type { ChoiceQuestion } from "#protocol/agent/interactions.ts";
import type { ChoiceAnswer } from "#src/chat/runtime/answerQuestion.ts";

/** The option that stands for an answer in the person's own words. */
export const OWN_WORDS = "__other__";

export interface Given {
  chosen: readonly string[];
  /** The person's own words, kept also while another option is chosen. */
  words: string;
}

export const NOTHING: Given = { chosen: [], words: "" };

/** Answers by the ids of their questions. */
export type GivenById = Readonly<Record<string, Given>>;

/**
 * Whether questions are answered. Of several possible choices none may be meant, but somebody who has chosen nothing at
 * all hasn't answered.
 */
export function areAnswered(questions: readonly ChoiceQuestion[], given: GivenById): boolean {
  const answers = questions.map((question) => ({ question, own: given[question.id] ?? NOTHING }));
  return (
    answers.some(({ own }) => own.chosen.length > 0) &&
    answers.every(
      ({ question, own: { chosen, words } }) =>
        (question.allow_multiple || chosen.length > 0) &&
        (!chosen.includes(OWN_WORDS) || words.trim() !== ""),
    )
  );
}

export function answersOf(questions: readonly ChoiceQuestion[], given: GivenById): ChoiceAnswer[] {
  return questions.map(({ id }) => {
    const { chosen, words } = given[id] ?? NOTHING;
    return {
      question_id: id,
      selected_options: chosen.filter((option) => option !== OWN_WORDS),
      ...(chosen.includes(OWN_WORDS) && { free_text: words.trim() }),
    };
  });
}

export const ownWordsIn = (given: GivenById): string =>
  Object.values(given)
    .flatMap(({ words }) => words.trim() || [])
    .join("\n");
