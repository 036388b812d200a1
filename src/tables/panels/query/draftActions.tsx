/*
 * Offers the ways out of a query that differs from its view: drop the changes, write them into the
 * view, or create another view from them. Nothing renders while there is nothing unsaved or no
 * view is shown. Both saves run against the same table surface, keep their own busy state, and
 * report a failure as a toast. Rights decide whether the two saves appear at all, while discarding
 * is offered regardless of them.
 */
import { CopyPlus, Save, X } from "lucide-react";
import { type ReactNode, useState } from "react";
import { useTranslation } from "react-i18next";
import { failureText } from "#src/services/failureText.ts";
import { useShownView, useSurface, useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { discardDraft, saveDraftAsView, saveDraft } from "#src/tables/data/views.ts";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { Field, Input } from "#src/ui/input.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "#src/ui/popover.tsx";
import { toast } from "#src/ui/toast.tsx";
import { Tooltip } from "#src/ui/tooltip.tsx";

/**
 * What can be done with a query that isn't saved: back to the view's own, into the view for everybody, or a view of its
 * own.
 */
export function DraftActions() {
  const { t } = useTranslation("view");
  const surface = useTableSurface();
  const isPersonal = useSurface(({ personal }) => personal !== null);
  // A draft takes precedence over personal settings, even an empty one: with draft {} and two
  // personal keys, the count is 0 and the bar stays away.
  const isUnsaved = useSurface(({ draft, personal }) => Object.keys(draft ?? personal ?? {}).length > 0);
  const mayChange = useTable(({ rights }) => rights.views);
  const view = useShownView();
  const [isSaving, setIsSaving] = useState(false);
  // This return has to stay below the hooks, because React needs the same hooks to run on each
  // render.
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
  // A locked view gets aria-disabled instead of disabled, so the button can still receive the
  // hover and focus that the tooltip needs; the click handler therefore checks the lock itself.
  // The className after the spread replaces the one from named, which is why IN_NARROW_BAR is
  // repeated.
  const saveButton = (
    <Button
      variant="quiet"
      size="small"
      {...named(<Save size={14} />, t("actions.save", "保存"))}
      aria-disabled={view.is_locked || undefined}
      className={cx(IN_NARROW_BAR, view.is_locked && "opacity-50")}
      loading={isSaving}
      onClick={() => !view.is_locked && void save()}
    />
  );

  return (
    <>
      <span aria-hidden className="mx-1 h-4 w-px shrink-0 bg-line @max-[480px]/grid:hidden" />
      <Button
        variant="quiet"
        size="small"
        {...named(<X size={14} />, t("actions.discard", "放弃更改"))}
        onClick={() => discardDraft(surface)}
      />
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

const IN_NARROW_BAR = "@max-[900px]/grid:px-1.5";

/** A button's name, or its icon in a narrow bar, which would cut the last ones off. */
const named = (icon: ReactNode, label: string) => ({
  "aria-label": label,
  title: label,
  className: IN_NARROW_BAR,
  icon: <span className="hidden @max-[900px]/grid:block">{icon}</span>,
  children: <span className="@max-[900px]/grid:hidden">{label}</span>,
});

function SaveAs({ name }: { name: string }) {
  const { t } = useTranslation("view");
  const surface = useTableSurface();
  // Also says whether the popover is open: undefined is closed, and a string is open, even "" once
  // the person has cleared the name.
  const [typed, setTyped] = useState<string>();
  const [isSaving, setIsSaving] = useState(false);

  const save = async () => {
    // Enter reaches this without passing the button's disabled state, so an empty name and a save
    // that is already running are turned away here too.
    if (!typed?.trim() || isSaving) return;
    setIsSaving(true);
    try {
      await saveDraftAsView(surface, typed.trim());
      // Closes the popover only after success; a failure leaves it open with the name as typed.
      setTyped(undefined);
    } catch (error) {
      toast.error(failureText(error, t("saveFailed", "视图保存失败，请稍后重试")));
    } finally {
      setIsSaving(false);
    }
  };

  // Opening fills in a name derived from the current view, so "Tasks" gives "Tasks 副本" with the
  // default text. Focus selects it, and the first letter typed replaces it.
  return (
    <Popover
      open={typed !== undefined}
      onOpenChange={(isOpen) =>
        setTyped(isOpen ? t("saveAs.defaultName", "{{name}} 副本", { name }) : undefined)
      }
    >
      <PopoverTrigger>
        <Button
          variant="quiet"
          size="small"
          {...named(<CopyPlus size={14} />, t("actions.saveAs", "另存为视图"))}
        />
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
