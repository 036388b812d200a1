import { useEffect, useLayoutEffect, useRef } from "react";
import { useTranslation } from "react-i18next";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { useInPause } from "#src/ui/dialog.tsx";
import { ToastHost } from "#src/ui/toast.tsx";
import { answer, useQuestions } from "./messages.ts";
import { showAround, showEverywhere, showNowhere, takeFocus } from "./region.ts";

export function Overlay() {
  const { t } = useTranslation("common");
  const question = useQuestions(({ questions }) => questions[0]);
  const toasts = useRef<HTMLDivElement>(null);
  // until then the keyboard stays below
  const isAsking = useInPause(question !== undefined);

  useEffect(() => (isAsking ? takeFocus() : undefined), [isAsking]);

  useLayoutEffect(() => {
    if (isAsking) return showEverywhere();
    const viewport = toasts.current?.firstElementChild;
    const follow = () => {
      const area = viewport?.getBoundingClientRect();
      if (area && area.height > 0) showAround(area);
      else showNowhere();
    };
    const sizes = new ResizeObserver(follow);
    if (viewport) sizes.observe(viewport);
    window.addEventListener("resize", follow);
    follow();
    return () => {
      sizes.disconnect();
      window.removeEventListener("resize", follow);
    };
  }, [isAsking]);

  return (
    <>
      <div ref={toasts}>
        <ToastHost overlay />
      </div>
      {question && (
        <ConfirmDialog
          key={question.requestId}
          open={isAsking}
          title={question.title}
          description={question.description ?? ""}
          confirmText={question.confirmLabel ?? t("overlay.confirm", "确认")}
          cancelText={question.cancelLabel}
          variant={question.destructive ? "destructive" : "default"}
          onConfirm={() => answer(question.requestId, true)}
          onOpenChange={(open) => !open && answer(question.requestId, false)}
        />
      )}
    </>
  );
}
