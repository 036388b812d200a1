import { useTranslation } from "react-i18next";
import { formatKeys } from "#src/ui/keys.tsx";
import { ANSWER_KEYS } from "./constants.ts";

/** Says on a card that waits for the person which keys lead to it. */
export function AnswerKeys() {
  const { t } = useTranslation("chat");
  return (
    <span className="hidden shrink-0 text-xs leading-5 font-normal text-faint @xs/waiting:inline">
      {t("askUser.keysToAnswer", "按 {{keys}} 回答", { keys: formatKeys(ANSWER_KEYS) })}
    </span>
  );
}
