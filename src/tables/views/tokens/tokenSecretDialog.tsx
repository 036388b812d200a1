import { useTranslation } from "react-i18next";
import { Button } from "#src/ui/button.tsx";
import { useCopy } from "#src/ui/copy.tsx";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "#src/ui/dialog.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";

/** Shows a new token the only time that anybody can read it. A press beside it doesn't lose it. */
export function TokenSecretDialog({ secret, onClose }: { secret: string; onClose: () => void }) {
  const { t } = useTranslation("settings");
  const { isCopied, copy, spoken } = useCopy();
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent onInteractOutside={(event) => event.preventDefault()}>
        <DialogHeader>
          <DialogTitle>{t("apiToken.secret.title", "Token 创建成功")}</DialogTitle>
          <DialogDescription>
            {t("apiToken.secret.description", "请立即复制以下密钥。关闭此对话框后将无法再次查看。")}
          </DialogDescription>
        </DialogHeader>
        <code className="rounded-card border border-line bg-sunken px-3 py-2 break-all select-all">
          {secret}
        </code>
        <StatusNotice
          tone="warning"
          description={t("apiToken.secret.warning", "此密钥仅展示一次。如果丢失，需要重新生成。")}
        />
        <DialogFooter>
          {spoken}
          <Button onClick={onClose}>{t("common:close", "关闭")}</Button>
          {/* one more Enter than somebody meant would close the dialog, and lose the token for ever */}
          {/* oxlint-disable-next-line jsx-a11y/no-autofocus -- there is nothing else to do here */}
          <Button autoFocus variant="primary" onClick={() => void copy(secret)}>
            {isCopied ? t("apiToken.secret.copied", "已复制") : t("apiToken.secret.copyKey", "复制密钥")}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
