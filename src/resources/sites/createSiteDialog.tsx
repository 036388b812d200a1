import { useState } from "react";
import { useTranslation } from "react-i18next";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { Dialog, DialogContent, DialogFooter, DialogHeader, DialogTitle } from "#src/ui/dialog.tsx";
import { Field, Input } from "#src/ui/input.tsx";
import { SITE_TEMPLATES } from "./siteTemplates.ts";
import { useCreateSiteDialogStore } from "./useCreateSiteDialogStore.ts";

const BLANK = "blank";

/** A name and something to begin with. */
export default function CreateSiteDialog() {
  const { t, i18n } = useTranslation(["kivsite", "common"]);
  const { isOpen, close } = useCreateSiteDialogStore();
  const [name, setName] = useState("");
  const [template, setTemplate] = useState(BLANK);
  const end = (result: Parameters<typeof close>[0]) => {
    close(result);
    setName("");
    setTemplate(BLANK);
  };
  const create = () => end({ name: name.trim() || t("label.untitledSite", "未命名站点"), template });
  return (
    <Dialog open={isOpen} onOpenChange={(next) => !next && end(null)}>
      <DialogContent
        closeLabel={t("common:close", "关闭")}
        aria-describedby={undefined}
        className="max-w-[560px]"
      >
        <DialogHeader>
          <DialogTitle>{t("dialog.createTitle", "新建站点")}</DialogTitle>
        </DialogHeader>
        <Field label={t("dialog.siteName", "站点名称")}>
          <Input
            // oxlint-disable-next-line jsx-a11y/no-autofocus -- the person has just asked to write here
            autoFocus
            value={name}
            maxLength={200}
            placeholder={t("dialog.siteNamePlaceholder", "输入站点名称")}
            onChange={({ target }) => setName(target.value)}
            onEnter={create}
          />
        </Field>
        <div role="group" aria-label={t("dialog.selectTemplate", "选择模板")}>
          <div className="mb-1 text-sm font-semibold">{t("dialog.selectTemplate", "选择模板")}</div>
          <div className="grid grid-cols-3 gap-2">
            {SITE_TEMPLATES.map(({ id, icon: Icon, label, description }) => (
              <button
                key={id}
                type="button"
                aria-pressed={template === id}
                onClick={() => setTemplate(id)}
                className={cx(
                  "flex flex-col gap-1 rounded-card border p-3 text-left hover:bg-hover",
                  template === id ? "border-muted bg-hover" : "border-line",
                )}
              >
                <Icon size={16} aria-hidden className="text-muted" />
                <span className="font-semibold">{i18n.t(label)}</span>
                <span className="text-sm text-muted">{i18n.t(description)}</span>
              </button>
            ))}
          </div>
        </div>
        <DialogFooter>
          <Button onClick={() => end(null)}>{t("dialog.cancel", "取消")}</Button>
          <Button variant="primary" onClick={create}>
            {t("dialog.create", "创建")}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
