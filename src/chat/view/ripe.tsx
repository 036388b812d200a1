import { type ReactNode, useState } from "react";
import { useTranslation } from "react-i18next";
import { StatusNotice } from "#src/ui/notices.tsx";

/** How soon after a question came a press was meant for what stood there before. */
const UNSEEN_MS = 500;

export interface Ripeness {
  /** Whether it has been there long enough to be seen, and so to be answered. Else the person is told. */
  checkRipe: () => boolean;
  tellTooSoon: () => void;
  /** Tells whoever pressed too soon that the press did nothing. */
  notice: ReactNode;
}

/**
 * Refuses a press on a question that has only just appeared, and says so: it may have been meant for something else.
 */
export function useRipe(): Ripeness {
  const { t } = useTranslation("chat");
  const [shownAt] = useState(() => performance.now());
  const [isTold, setTold] = useState(false);
  const tellTooSoon = () => setTold(true);
  return {
    checkRipe() {
      const isLongEnough = performance.now() - shownAt >= UNSEEN_MS;
      setTold(!isLongEnough);
      return isLongEnough;
    },
    tellTooSoon,
    notice: isTold && (
      <StatusNotice
        size="sm"
        className="mx-3 my-2"
        description={t("askUser.pressedTooSoon", "请先看一下内容，再按一次。")}
      />
    ),
  };
}
