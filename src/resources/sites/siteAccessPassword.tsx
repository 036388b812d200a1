import { Lock, LockOpen } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { SITE } from "#protocol/api/site.ts";
import { apiService } from "#src/services/api.ts";
import { Button } from "#src/ui/button.tsx";
import { Input } from "#src/ui/input.tsx";
import { toastFailureWithReason } from "#src/ui/failureToast.ts";
import { toast } from "#src/ui/toast.tsx";

interface SiteAccessPasswordProps {
  siteId: string;
  passwordProtected: boolean;
  isArchived: boolean;
  /** Called after each change. */
  onUpdate: () => void;
}

/** The password of a published site, which whoever opens it has to know. */
export function SiteAccessPassword({
  siteId,
  passwordProtected,
  isArchived,
  onUpdate,
}: SiteAccessPasswordProps) {
  const { t } = useTranslation("kivsite");
  const [typed, setTyped] = useState("");
  const [isBusy, setBusy] = useState(false);
  const change = async (password: string, done: string, failed: string) => {
    setBusy(true);
    try {
      await apiService.call(SITE.UPDATE(siteId), { method: "PATCH", body: { password } });
      toast.success(done);
      setTyped("");
      onUpdate();
    } catch (error) {
      toastFailureWithReason(error, failed);
    }
    setBusy(false);
  };
  const isBlank = !typed.trim();
  const save = () => {
    if (isBlank || isBusy || isArchived) return;
    void change(typed, t("settings.passwordSet", "密码已设置"), t("settings.updateFailed", "设置失败"));
  };
  const clear = () =>
    void change("", t("settings.passwordCleared", "密码已清除"), t("settings.clearFailed", "清除失败"));
  const Icon = passwordProtected ? Lock : LockOpen;
  return (
    <section aria-label={t("settings.password", "访问密码")} className="flex flex-col gap-2">
      <h3 className="flex items-center gap-2 font-semibold">
        <Icon size={14} aria-hidden className="text-muted" />
        {t("settings.password", "访问密码")}
      </h3>
      <div className="flex items-center gap-2">
        {passwordProtected ? (
          <>
            <span className="flex-1 text-muted">{t("settings.passwordActive", "已设置密码保护")}</span>
            <Button size="small" disabled={isBusy || isArchived} onClick={clear}>
              {t("settings.clearPassword", "清除")}
            </Button>
          </>
        ) : (
          <>
            <Input
              type="password"
              autoComplete="new-password"
              value={typed}
              maxLength={200}
              disabled={isArchived}
              placeholder={t("settings.passwordPlaceholder", "设置访问密码")}
              aria-label={t("settings.passwordPlaceholder", "设置访问密码")}
              boxClassName="min-w-0 flex-1"
              onChange={({ target }) => setTyped(target.value)}
              onEnter={save}
            />
            <Button disabled={isBusy || isArchived || isBlank} onClick={save}>
              {t("settings.save", "保存")}
            </Button>
          </>
        )}
      </div>
    </section>
  );
}
