import { onWaitingChange, waitingSessions } from "#src/chat/runtime/waitingSessions.ts";
import i18n from "#src/services/i18n.ts";

/** The window's title counts the agents that wait, for whoever sees only the task bar. Called once a window. */
export function followWaitingInTitle(): void {
  const show = () => {
    const { length } = waitingSessions();
    const name = i18n.t("common:boot.title");
    document.title = length > 0 ? `(${length}) ${name}` : name;
  };
  onWaitingChange(show);
  i18n.on("languageChanged", show);
  show();
}
