import { useTranslation } from "react-i18next";
import type { ToolCardProps } from "#src/chat/runtime/toolCards.tsx";
import { readAnswers } from "./readAnswers.ts";

/** What the agent asked, and what the person said. */
export function AnswersView({ call: { phase, input, data } }: ToolCardProps) {
  const { t } = useTranslation("chat");
  return (
    <dl className="ml-6 flex flex-col gap-1.5">
      {readAnswers(input, data).map(([question, answer], place) => (
        <div key={place}>
          <dt className="text-muted">{question}</dt>
          <dd className="[overflow-wrap:anywhere] whitespace-pre-wrap">
            {answer || (phase === "done" && t("askUser.skipped", "未回答"))}
          </dd>
        </div>
      ))}
    </dl>
  );
}
