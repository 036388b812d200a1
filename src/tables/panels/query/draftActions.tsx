import { useState } from "react";
import { useTranslation } from "react-i18next";
import { failureText } from "#src/services/failureText.ts";
import { useShownView, useSurface, useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { discardDraft, saveAsView, saveDraft } from "#src/tables/data/views.ts";
import { Button } from "#src/ui/button.tsx";
import { Field, Input } from "#src/ui/input.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "#src/ui/popover.tsx";
import { toast } from "#src/ui/toast.tsx";
import { Tooltip } from "#src/ui/tooltip.tsx";

/** Behind a query that isn't saved: back to the view's own, into the view for everybody, or a view of its own. */
export function DraftActions() {
  const { t } = useTranslation("view");
  const surface = useTableSurface();
  const isPersonal = useSurface(({ personal }) => personal !== null);
  const isUnsaved = useSurface(({ draft, personal }) => Object.keys(draft ?? personal ?? {}).length > 0);
  const mayChange = useTable(({ rights }) => rights.views);
  const view = useShownView();
  const [isSaving, setIsSaving] = useState(false);
  if (!isUnsaved || !view) return null;

  const save = async () => {
    setIsSaving(true);
    try {
      await saveDraft(surface);
    } catch (error) {
      toast.error(failureText(error, t("saveFailed", "视图保存失败，请稍后重试")));
    } finally {
      setIsSaving(false);
    }
  };
  const saveButton = (
    <Button
      variant="ghost"
      aria-disabled={view.is_locked}
      loading={isSaving}
      onClick={() => !view.is_locked && void save()}
    >
      {t("actions.save", "保存")}
    </Button>
  );

  return (
    <>
      <span aria-hidden className="mx-1 h-4 w-px shrink-0 bg-line" />
      <Button variant="ghost" onClick={() => discardDraft(surface)}>
        {t("actions.discard", "放弃更改")}
      </Button>
      {mayChange &&
        !isPersonal &&
        (view.is_locked ? (
          <Tooltip content={t("actions.locked", "此视图已锁定")}>{saveButton}</Tooltip>
        ) : (
          saveButton
        ))}
      {mayChange && <SaveAs name={view.name} />}
    </>
  );
}

function SaveAs({ name }: { name: string }) {
  const { t } = useTranslation("view");
  const surface = useTableSurface();
  const [typed, setTyped] = useState<string>();
  const [isSaving, setIsSaving] = useState(false);

  const save = async () => {
    if (!typed?.trim() || isSaving) return;
    setIsSaving(true);
    try {
      await saveAsView(surface, typed.trim());
      setTyped(undefined);
    } catch (error) {
      toast.error(failureText(error, t("saveFailed", "视图保存失败，请稍后重试")));
    } finally {
      setIsSaving(false);
    }
  };

  return (
    <Popover
      open={typed !== undefined}
      onOpenChange={(isOpen) =>
        setTyped(isOpen ? t("saveAs.defaultName", "{{name}} 副本", { name }) : undefined)
      }
    >
      <PopoverTrigger>
        <Button variant="ghost">{t("actions.saveAs", "另存为视图")}</Button>
      </PopoverTrigger>
      <PopoverContent className="flex flex-col gap-3">
        <Field label={t("saveAs.name", "视图名称")}>
          <Input
            value={typed ?? ""}
            onChange={(event) => setTyped(event.target.value)}
            onFocus={(event) => event.target.select()}
            onEnter={() => void save()}
          />
        </Field>
        <Button variant="primary" disabled={!typed?.trim()} loading={isSaving} onClick={() => void save()}>
          {t("saveAs.create", "创建视图")}
        </Button>
      </PopoverContent>
    </Popover>
  );
}
