/*
 * Shows a button over the terminal while it is scrolled away from the bottom; pressing it scrolls
 * down and gives the terminal the keyboard.
 */
import { ArrowDown } from "lucide-react";
import { useSyncExternalStore } from "react";
import { useTranslation } from "react-i18next";
import { IconButton } from "#src/ui/button.tsx";
import {
  focusTerminal,
  isTerminalAtBottom,
  scrollTerminalToBottom,
  subscribeTerminalAtBottom,
} from "../screen/terminalCache.ts";

export function ScrollToBottomButton({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation("terminal");
  // Both functions close over sessionId, so a changed id makes React subscribe to the new terminal
  // and read its position.
  const isAtBottom = useSyncExternalStore(
    (listener) => subscribeTerminalAtBottom(sessionId, listener),
    () => isTerminalAtBottom(sessionId),
  );
  if (isAtBottom) return null;
  return (
    <IconButton
      variant="secondary"
      label={t("scrollToBottom", "滚动到底部")}
      onClick={() => {
        scrollTerminalToBottom(sessionId);
        // the button goes, and would take the keyboard along
        focusTerminal(sessionId);
      }}
      className="absolute right-5 bottom-3 z-(--layer-panel) rounded-full bg-raised shadow-floating"
    >
      <ArrowDown size={16} />
    </IconButton>
  );
}
