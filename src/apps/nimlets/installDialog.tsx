/*
 * Lists what a Nimlet may do and waits for the person's consent before it installs the Nimlet in a
 * workspace, or accepts the changed texts of an instance that is there already. `useNimlet` brings
 * the texts, and their `texts_hash` goes back with the consent, so the server can tell which texts
 * the person agreed to. Both ways end in a refresh of the Nimlet queries, after a failure too.
 */
import { Bot, Globe, Table2, WifiOff } from "lucide-react";
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { type InstalledNimlet, NIMLET } from "#protocol/api/nimlet.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { LoadFailure } from "#src/ui/notices.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { toast } from "#src/ui/toast.tsx";
import { changeInstance, refreshNimlets, useNimlet } from "./instances.ts";

interface InstallDialogProps {
  nimletId: string;
  spaceId: string;
  /** The Nimlet that is there already, and that its maker has changed. */
  instance?: InstalledNimlet | undefined;
  onClose: () => void;
}

/** Asks whether to install a Nimlet, and says in plain words what it may do, before it does anything. */
export function InstallDialog({ nimletId, spaceId, instance, onClose }: InstallDialogProps) {
  const { t, i18n } = useTranslation("nimlets");
  const { data: nimlet, error, refetch } = useNimlet(nimletId);
  const name = nimlet?.name ?? "";
  const install = async () => {
    // The `!` leans on `canConfirm`, which is false as long as the Nimlet hasn't loaded.
    const { texts_hash } = nimlet!;
    try {
      // With an instance only its `texts_hash` is updated, so no second copy is installed beside
      // it.
      if (instance) await changeInstance(instance.id, { texts_hash });
      else
        await apiService.call(NIMLET.INSTALL, {
          body: { nimlet_id: nimletId, space_id: spaceId, texts_hash },
        });
      toast.success(t("toast.installSuccess", { name }));
    } catch (failure) {
      toast.error(failureText(failure, t("toast.installFailed", "安装失败")));
      // Thrown on after the toast, so that the promise of `onConfirm` rejects and the dialog can
      // tell a failure from a success.
      throw failure;
    } finally {
      // whoever is asked again reads what it is now
      await refreshNimlets();
    }
  };
  // Sites count only when there is a content script to work on them. With one site and a script of
  // blanks this is empty, so the list shows the offline line in place of the sites line.
  const sites = nimlet?.content_script.trim() ? nimlet.sites : [];
  return (
    <ConfirmDialog
      open
      onOpenChange={(isOpen) => isOpen || onClose()}
      title={
        instance
          ? t("install.changedTitle", "继续使用「{{name}}」？", { name })
          : t("install.title", "安装「{{name}}」？", { name })
      }
      description={nimlet?.description}
      confirmText={instance ? t("install.accept", "继续使用") : t("action.install", "安装")}
      canConfirm={nimlet !== undefined}
      onConfirm={install}
    >
      {error && (
        <LoadFailure
          title={failureText(error, t("toast.loadFailed", "加载失败"))}
          onRetry={() => void refetch()}
        />
      )}
      {!nimlet && !error && <Spinner />}
      {nimlet && (
        <ul className="flex flex-col gap-2">
          {sites.length > 0 && (
            <Right icon={<Globe size={16} />}>
              {t("install.sites", "可以读取并更改这些网站的页面，并以你的身份在其中操作：{{sites}}", {
                sites: new Intl.ListFormat(i18n.language).format(sites),
              })}
            </Right>
          )}
          <Right icon={<Bot size={16} />}>
            {t("install.agent", "可以向你的 AI 分身提问；AI 分身的每一步都会先问你")}
          </Right>
          <Right icon={<Table2 size={16} />}>{t("install.tables", "写入表格或启动自动化之前会先问你")}</Right>
          {sites.length === 0 && (
            <Right icon={<WifiOff size={16} />}>{t("install.offline", "不能访问网络和你的文件")}</Right>
          )}
        </ul>
      )}
    </ConfirmDialog>
  );
}

/**
 * One line of the list. The icon is hidden from screen readers because the words say it all, and
 * `min-w-0` lets long site names wrap within the row.
 */
function Right({ icon, children }: { icon: ReactNode; children: ReactNode }) {
  return (
    <li className="flex gap-2">
      <span aria-hidden className="mt-0.5 shrink-0 text-muted">
        {icon}
      </span>
      <span className="min-w-0 break-words">{children}</span>
    </li>
  );
}
