/*
 * Loads a form by its share id through the caller's `ask` and draws what the answer calls for: a
 * spinner, a notice, a password gate or the form to fill in. The outcome of the load and the right
 * to fill are kept apart: `form` holds the first, `opened` the meta together with the password
 * that obtained it. Both the first read and the gate can set `opened`, and the source given to the
 * filler is rebuilt from its password.
 */
import { useEffect, useEffectEvent, useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import type { FormMeta, SharedForm as Shared } from "#protocol/api/form.ts";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { FormFiller } from "./form/formFiller.tsx";
import { FormPasswordGate } from "./form/formPasswordGate.tsx";
import {
  type AskForm,
  readSharedForm,
  sharedFormSource,
  verifyFormPassword,
} from "./form/sharedFormSource.ts";

/**
 * The strings stand for outcomes without a form, so `typeof form === "object"` is enough to tell
 * that one was found.
 */
type State = "loading" | "gone" | "failed" | Shared;

export { askFromBrowser } from "./form/askFromBrowser.ts";

interface SharedFormProps {
  shareId: string;
  ask: AskForm;
  onTitle?: (title: string) => void;
}

/** A form as somebody sees it who has nothing but its address. */
export function SharedForm({ shareId, ask, onTitle }: SharedFormProps) {
  const { t } = useTranslation("view");
  const [form, setForm] = useState<State>("loading");
  const [opened, setOpened] = useState<{ meta: FormMeta; password: string }>();
  const [attempt, setAttempt] = useState(0);
  useEffect(() => {
    readSharedForm(ask, shareId).then(
      (found) => {
        setForm(found ?? "gone");
        // An answer that already carries its meta needs no password and opens at once. Without
        // meta `opened` stays as it is, and `draw` goes on to the login notice or the gate.
        if (found?.form_meta) setOpened({ meta: found.form_meta, password: "" });
      },
      () => setForm("failed"),
    );
  }, [ask, shareId, attempt]);
  const password = opened?.password ?? "";
  const source = useMemo(() => sharedFormSource(ask, shareId, password), [ask, shareId, password]);
  const title = typeof form === "object" ? form.title : "";
  // As an effect event it calls the latest `onTitle` without making that callback a dependency, so
  // a new function from the parent doesn't report the same title again. An empty title isn't
  // reported.
  const tellTitle = useEffectEvent(() => title && onTitle?.(title));
  useEffect(() => void tellTitle(), [title]);

  return (
    <div className="flex min-h-dvh flex-col text-base text-foreground sm:py-8">
      <main className="mx-auto flex w-full max-w-160 flex-1 flex-col bg-surface px-4 py-6 sm:flex-none sm:rounded-sheet sm:border sm:border-line sm:px-8">
        {draw()}
      </main>
    </div>
  );

  // Fetches the meta afresh on the path it first came by: the password check if one was typed,
  // otherwise the plain read. If the answer brings no meta, the old one stays; a failed request
  // rejects to whoever called.
  async function renew() {
    const { form_meta: meta } = password
      ? await verifyFormPassword(ask, shareId, password)
      : ((await readSharedForm(ask, shareId)) ?? {});
    if (meta) setOpened({ meta, password });
  }

  function draw() {
    if (form === "loading") return <Spinner size={20} late className="m-auto text-muted" />;
    if (form === "gone")
      return (
        <EmptyState
          className="m-auto"
          size="lg"
          icon="file"
          title={t("form.notFound", "表单不存在")}
          description={t("form.notFoundDesc", "您访问的表单链接可能已失效或被删除")}
        />
      );
    if (form === "failed")
      return (
        <EmptyState
          className="m-auto"
          size="lg"
          icon="file"
          title={t("form.networkError", "网络错误，请检查网络连接")}
          action={
            <Button
              onClick={() => {
                setForm("loading");
                // The loading effect depends on `attempt`, so a new number is what makes it read
                // again.
                setAttempt(attempt + 1);
              }}
            >
              {t("form.tryAgain", "重试")}
            </Button>
          }
        />
      );
    if (opened) return <FormFiller meta={opened.meta} source={source} renew={renew} />;
    if (form.needs_login)
      return (
        <EmptyState
          className="m-auto"
          size="lg"
          icon="file"
          title={t("form.loginRequiredTitle", "请先登录")}
          description={t("form.openInNorvane", "此表单只接受已登录的成员填写。请在 Norvane 中打开此链接。")}
        />
      );
    return (
      <FormPasswordGate
        title={form.title}
        verify={(typed) => verifyFormPassword(ask, shareId, typed)}
        onVerified={(given, meta) => setOpened({ meta, password: given })}
      />
    );
  }
}
