/*
 * Asks one or more questions with fixed options and sends what was chosen. The answers lie in one
 * record by question id, which useHalfAnswer holds; each question gets its own part of it and
 * hands back a whole new part. The record decides whether the card can send, and answersOf turns
 * it into what the runtime takes. When the first question allows a single choice, its options can
 * also be chosen with the digits 1 to 9, which moves the focus along if it was among the options.
 */
import { type Ref, useRef } from "react";
import { flushSync } from "react-dom";
import { useTranslation } from "react-i18next";
import type { ChoiceQuestion } from "#protocol/agent/interactions.ts";
import { submitAskUserAnswerForSession } from "#src/chat/runtime/answerQuestion.ts";
import type { PendingAskUser } from "#src/chat/runtime/types.ts";
import { Checkbox, RadioGroup } from "#src/ui/choice.tsx";
import { Input } from "#src/ui/input.tsx";
import { useShortcut } from "#src/ui/shortcuts.ts";
import { focusAfterPress } from "../focusAfterPress.ts";
import { OpenPage } from "./openPage.tsx";
import { QuestionCard } from "./questionCard.tsx";
import {
  answersOf,
  areAnswered,
  type Given,
  type GivenById,
  NOTHING,
  OWN_WORDS,
  ownWordsIn,
} from "./choiceAnswers.ts";
import { useHalfAnswer } from "../useHalfAnswer.ts";

/** One or more questions with their options, and room for an answer of one's own. */
export function ChoicePanel({ question }: { question: Extract<PendingAskUser, { kind: "choice" }> }) {
  const { t } = useTranslation("chat");
  const { questions, title, message, sessionId } = question;
  // Starts without entries, and a question without one is read as NOTHING. The words to be kept
  // are only those the person wrote; chosen options aren't among them.
  const [given, setGiven] = useHalfAnswer<GivenById>(
    question,
    () => ({}),
    (answer) => ({ answer, words: ownWordsIn(answer) }),
  );
  const [first] = questions;
  // The title wins over the first prompt. A prompt that became the heading, or that equals the
  // message, isn't repeated above its options.
  const heading = title || first?.prompt || t("askUser.fieldsTitle", "请填写以下信息");
  // Replaces the entry of one question and leaves the others. The caller has to pass the whole
  // entry, or the words written so far are lost.
  const give = ({ id }: ChoiceQuestion, answer: Given) => setGiven((before) => ({ ...before, [id]: answer }));

  // Digits can serve one question only, so it is the first, and only if it takes a single answer.
  const numbered = first && !first.allow_multiple ? first : undefined;
  // nothing but these gets the agent past a barrier
  const hasOwnWords = !question.accessBarrierMeta;
  const ids = numbered?.options.map(({ id }) => id) ?? [];
  // The answer in one's own words gets the number after the last option: with three options it is
  // 4. With nine or more options the cut leaves it without a digit, though it can still be
  // pressed.
  const keys = (numbered && hasOwnWords ? [...ids, OWN_WORDS] : ids).slice(0, 9);
  // Attached to the numbered question alone, so the searches below can't find options of another
  // one.
  const answers = useRef<HTMLDivElement>(null);
  useShortcut({
    id: "chat.chooseAnswer",
    keys: keys.map((_, place) => String(place + 1)),
    run: (event) => {
      // The key "3" gives place 2. Without an event the place is NaN, which finds no key, and the
      // next check ends the run.
      const place = Number(event?.key) - 1;
      const chosen = keys[place];
      if (!numbered || !chosen) return;
      // The choice has to be on the page before the focus moves, because the field for own words
      // is rendered only once its option is chosen. The words written earlier are carried over.
      flushSync(() => give(numbered, { ...(given[numbered.id] ?? NOTHING), chosen: [chosen] }));
      // Somebody whose focus is elsewhere keeps it; only a focus that is already among radio
      // options follows the digit.
      if (!document.activeElement?.closest("[role=radiogroup]")) return;
      const field = answers.current?.querySelector<HTMLElement>("input:not([type=radio])");
      // Relies on the radios standing in the same order as keys, which holds as both put the
      // options first and the own words last.
      const radio = answers.current?.querySelectorAll<HTMLElement>("[role=radio]")[place];
      // what they write may begin with a digit, too
      (chosen === OWN_WORDS ? field : radio)?.focus();
    },
  });

  return (
    <QuestionCard
      question={question}
      title={heading}
      canSend={areAnswered(questions, given)}
      onSend={() => void submitAskUserAnswerForSession(sessionId, answersOf(questions, given))}
    >
      {message && message !== heading && <p className="mb-2 text-muted">{message}</p>}
      {question.accessBarrierMeta?.url && (
        <OpenPage sessionId={sessionId} url={question.accessBarrierMeta.url} />
      )}
      <div className="flex flex-col gap-3">
        {questions.map((one) => (
          <Choices
            key={one.id}
            ref={one === numbered ? answers : undefined}
            question={one}
            isTitled={one.prompt !== heading && one.prompt !== message}
            hasOwnWords={hasOwnWords}
            isNumbered={one === numbered}
            given={given[one.id] ?? NOTHING}
            onGive={(answer) => give(one, answer)}
          />
        ))}
      </div>
    </QuestionCard>
  );
}

/**
 * State stays with the caller: given is the entry of this question alone, and onGive expects a
 * complete new entry.
 */
interface ChoicesProps {
  ref?: Ref<HTMLDivElement> | undefined;
  question: ChoiceQuestion;
  isTitled: boolean;
  isNumbered: boolean;
  hasOwnWords: boolean;
  given: Given;
  onGive: (given: Given) => void;
}

function Choices({ ref, question, isTitled, isNumbered, hasOwnWords, given, onGive }: ChoicesProps) {
  const { t } = useTranslation("chat");
  const { prompt, allow_multiple: isMultiple, options } = question;
  // An option like the others to the controls below; its reserved id is what answersOf later turns
  // into free text.
  const own = { id: OWN_WORDS, label: t("askUser.ownWords", "其他…"), description: undefined };
  const all = hasOwnWords ? [...options, own] : options;
  // Options without any description are short enough to stand beside each other; a single
  // description puts all of them into a column. This matters only where several can be chosen.
  const isShort = options.every(({ description }) => !description);
  // A single choice is stored as a list of one, so both kinds share the same shape. Several
  // choices stand in the order they were ticked. Either way the written words stay in the entry,
  // and the field shows them again when its option is chosen once more.
  return (
    <div ref={ref} role="group" aria-label={prompt}>
      {(isTitled || isMultiple) && (
        <p className="mb-1.5">
          {isTitled && <span className="mr-2 font-semibold">{prompt}</span>}
          {isMultiple && <span className="text-muted">{t("askUser.severalPossible", "可多选")}</span>}
        </p>
      )}
      {isMultiple ? (
        <div className={isShort ? "flex flex-wrap gap-x-5 gap-y-2" : "flex flex-col gap-2"}>
          {all.map(({ id, label, description }) => (
            <Checkbox
              key={id}
              description={description}
              checked={given.chosen.includes(id)}
              onCheckedChange={(isOn) =>
                onGive({
                  ...given,
                  chosen: isOn ? [...given.chosen, id] : given.chosen.filter((other) => other !== id),
                })
              }
            >
              {label}
            </Checkbox>
          ))}
        </div>
      ) : (
        <RadioGroup
          look="rows"
          className="-mx-1.5"
          aria-label={prompt}
          value={given.chosen[0]}
          onValueChange={(id) => onGive({ ...given, chosen: [id] })}
          options={all.map(({ id, label, description }, place) => ({
            value: id,
            label,
            description,
            aside: isNumbered && place < 9 && String(place + 1),
          }))}
        />
      )}
      {given.chosen.includes(OWN_WORDS) && (
        <Input
          ref={focusAfterPress}
          boxClassName="mt-1.5 ml-6 w-[calc(100%-1.5rem)]"
          value={given.words}
          aria-label={t("askUser.ownWordsField", "你的回答")}
          placeholder={t("askUser.ownWordsField", "你的回答")}
          onChange={({ target }) => onGive({ ...given, words: target.value })}
        />
      )}
    </div>
  );
}
