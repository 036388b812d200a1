import { FileText } from "lucide-react";
import { useRef } from "react";
import { useTranslation } from "react-i18next";
import { useStore } from "zustand";
import {
  dirtyExitConfirmStore,
  resolveDirtyExitConfirm,
  saveListedResources,
} from "#src/shell/dirtyExitConfirm.ts";
import { tabKeyOf } from "#src/shell/unsavedResources.ts";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogScrollBody,
  DialogTitle,
} from "#src/ui/dialog.tsx";
import { useKitTexts } from "#src/ui/kitTexts.ts";

/** Lists unsaved work that would be lost, and asks what becomes of it. */
export function DirtyExitConfirmHost() {
  const { t } = useTranslation("context");
  const kit = useKitTexts();
  const { open, resources, reason, spaceName, phase, progress } = useStore(dirtyExitConfirmStore);
  const saveButton = useRef<HTMLButtonElement>(null);
  const isSaving = phase === "saving";
  const untitled = t("dirtyExitConfirm.untitled", "未命名");
  const count = resources.length;
  const texts =
    reason === "tab-close" || reason === "sign-out"
      ? {
          title:
            reason === "sign-out"
              ? t("dirtyExitConfirm.title.signOut", "退出登录前要保存改动吗？")
              : t("dirtyExitConfirm.title.tabClose", "关闭前要保存改动吗？"),
          message: t("dirtyExitConfirm.message.tabClose", "不保存的话，这些改动会丢失。"),
          stay: kit("common.cancel"),
        }
      : reason === "space-delete"
        ? {
            title: t("dirtyExitConfirm.title.spaceDelete", "有未保存的改动，确定要删除工作空间吗？"),
            message: t("dirtyExitConfirm.message.spaceDelete", { name: spaceName, count }),
            stay: t("dirtyExitConfirm.cancelDelete", "取消删除"),
          }
        : reason === "app-quit"
          ? {
              title: t("dirtyExitConfirm.title.appQuit", "有未保存的改动，确定要退出吗？"),
              message: t("dirtyExitConfirm.message.appQuit", { count }),
              stay: t("dirtyExitConfirm.cancelExit", "取消退出"),
            }
          : {
              title: t("dirtyExitConfirm.title.windowClose", "有未保存的改动，确定要关闭窗口吗？"),
              message: t("dirtyExitConfirm.message.windowClose", { count }),
              stay: t("dirtyExitConfirm.cancelClose", "取消关闭"),
            };
  const stay = () => !isSaving && resolveDirtyExitConfirm("cancel");
  return (
    <Dialog open={open} onOpenChange={stay}>
      <DialogContent
        className="flex flex-col"
        onOpenAutoFocus={(event) => {
          event.preventDefault();
          saveButton.current?.focus();
        }}
      >
        <DialogHeader>
          <DialogTitle>{texts.title}</DialogTitle>
          <DialogDescription>{texts.message}</DialogDescription>
        </DialogHeader>
        <DialogScrollBody>
          <ul className="flex flex-col gap-1">
            {resources.map((resource, index) => (
              <li
                key={tabKeyOf(resource)}
                title={resource.title}
                className={cx(
                  "flex items-center gap-2",
                  progress && index < progress.done && "text-muted",
                  progress?.done === index && "font-semibold",
                )}
              >
                <FileText size={16} aria-hidden className="shrink-0 text-muted" />
                <span className="min-w-0 truncate">{resource.title || untitled}</span>
              </li>
            ))}
          </ul>
        </DialogScrollBody>
        <p role="status" className="text-muted">
          {progress
            ? t("dirtyExitConfirm.savingProgress", { ...progress, name: progress.title || untitled })
            : t("dirtyExitConfirm.chooseHint", "可以先保存，也可以放弃这些改动。")}
        </p>
        <DialogFooter>
          <Button disabled={isSaving} onClick={stay}>
            {texts.stay}
          </Button>
          <Button variant="danger" disabled={isSaving} onClick={() => resolveDirtyExitConfirm("discard")}>
            {count === 1
              ? t("dirtyExitConfirm.discardOne", "放弃改动")
              : t("dirtyExitConfirm.discardAll", "全部放弃")}
          </Button>
          <Button
            ref={saveButton}
            variant="primary"
            loading={isSaving}
            onClick={() => void saveListedResources()}
          >
            {count === 1
              ? t("dirtyExitConfirm.saveOne", "保存并继续")
              : t("dirtyExitConfirm.saveAll", "全部保存并继续")}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
