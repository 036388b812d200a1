/*
 * Lists the workspaces of the selected organisation, keeps one of them selected and hands its id
 * to onConfirm. Only the chosen id is state; the selected workspace is worked out from it and the
 * store's list on each render. A click on a row and a workspace just created both set that same
 * id. While the confirmation runs, rows, buttons and closing are all locked.
 */
import { Check, Folder } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { useSelectedOrganizationId } from "#src/accounts/organizationStore.ts";
import { createLogger } from "#src/services/log.ts";
import { entryWorkspace } from "#src/spaces/useSpaceListStore.ts";
import { type SpaceRecord, useSpaceStore, workspacesOf } from "#src/spaces/useSpaceStore.ts";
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
import { toastFailure } from "#src/ui/failureToast.ts";
import { moveFocusByArrows } from "#src/ui/rovingFocus.ts";
import { AddWorkspaceButton } from "./addWorkspaceButton.tsx";
import { DeviceStatusBadge, useWorkspaceDeviceStatus } from "./deviceStatus.tsx";

const log = createLogger("AgentWorkspacePicker");

interface AgentWorkspacePickerProps {
  title: string;
  description?: string;
  /**
   * Only the starting choice: useState reads it on the first render, so a later change of this
   * prop moves nothing.
   */
  initialWorkspaceId?: string | null | undefined;
  /** Called with the chosen workspace. On a failure the dialog stays open. Whoever opened it closes it. */
  onConfirm: (workspaceId: string) => Promise<void>;
  /**
   * Called when the person cancels or dismisses the dialog, not after a confirmation.
   */
  onClose: () => void;
}

/** Chooses the workspace in which an agent works. */
export function AgentWorkspacePicker({
  title,
  description,
  initialWorkspaceId,
  onConfirm,
  onClose,
}: AgentWorkspacePickerProps) {
  const { t } = useTranslation("kivchat");
  const organizationId = useSelectedOrganizationId() ?? "";
  // Subscribed to the store, so a workspace that is added while the dialog is open can appear in
  // the list.
  const spaces = useSpaceStore((state) => state.spaces);
  const candidates = workspacesOf(spaces, organizationId);
  const [chosenId, setChosenId] = useState(initialWorkspaceId);
  const [isBusy, setBusy] = useState(false);
  // An id that isn't among the candidates, or not yet, gives way to the entry workspace. With "a"
  // and "b" listed and "c" chosen, the entry workspace is selected; since "c" stays in the state,
  // the selection moves to it as soon as it is listed.
  const selected = candidates.find(({ id }) => id === chosenId) ?? entryWorkspace(spaces, organizationId);

  const confirm = async () => {
    // With no workspace at all there is nothing to confirm; the button is disabled for the same
    // case.
    if (!selected) return;
    setBusy(true);
    try {
      await onConfirm(selected.id);
    } catch (error) {
      // The error ends here and isn't thrown on, so the choice stays as it was and can be
      // confirmed again.
      log.error("confirm workspace failed", selected.id, error);
      toastFailure(error, t("addMemberFailed", "添加成员失败，请稍后重试"));
    }
    // Reached after success and failure alike, so the dialog is usable again even if its opener
    // leaves it open.
    setBusy(false);
  };
  return (
    <Dialog open onOpenChange={() => !isBusy && onClose()}>
      <DialogContent className="max-w-[420px]" onCloseAutoFocus={(event) => event.preventDefault()}>
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          <DialogDescription>
            {description ?? t("pickAgentWorkspaceDescription", "Agent 会在此工作空间中执行任务")}
          </DialogDescription>
        </DialogHeader>
        {candidates.length === 0 ? (
          <p className="text-muted">{t("noPersonalWorkspaces", "你还没有自己的工作空间")}</p>
        ) : (
          <DialogScrollBody className="max-h-[52vh]">
            {/* oxlint-disable-next-line jsx-a11y/interactive-supports-focus -- its options take the focus */}
            <div
              role="listbox"
              aria-label={title}
              onKeyDown={(event) => moveFocusByArrows(event, "[role=option]")}
              className="flex flex-col"
            >
              {candidates.map((space) => (
                <WorkspaceRow
                  key={space.id}
                  space={space}
                  isSelected={space.id === selected?.id}
                  disabled={isBusy}
                  onSelect={() => setChosenId(space.id)}
                />
              ))}
            </div>
          </DialogScrollBody>
        )}
        <DialogFooter>
          <span className="mr-auto">
            <AddWorkspaceButton
              disabled={isBusy}
              onCreated={(id) => {
                log.info("created workspace from picker", id);
                // Selects the new workspace at once, but doesn't confirm it; the person still has
                // to do that.
                setChosenId(id);
              }}
            />
          </span>
          <Button disabled={isBusy} onClick={onClose}>
            {t("cancel", "取消")}
          </Button>
          <Button variant="primary" disabled={!selected} loading={isBusy} onClick={() => void confirm()}>
            {t("confirmWorkspace", "确定")}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}

interface WorkspaceRowProps {
  space: SpaceRecord;
  /**
   * Comes from the worked-out selection, not from the chosen id, so the entry workspace is marked
   * too when it stands in for a missing one.
   */
  isSelected: boolean;
  disabled: boolean;
  onSelect: () => void;
}

/**
 * Only the selected row can be reached with Tab, so the list is a single stop and the arrow keys,
 * handled by the listbox around it, move between rows. The check mark is made invisible rather
 * than left out, so it keeps its room and the text doesn't shift when the selection changes.
 */
function WorkspaceRow({ space, isSelected, disabled, onSelect }: WorkspaceRowProps) {
  // Without a status the row simply has no badge.
  const status = useWorkspaceDeviceStatus(space);
  const { name, working_dir: folder } = space;
  return (
    <button
      type="button"
      role="option"
      aria-selected={isSelected}
      tabIndex={isSelected ? 0 : -1}
      disabled={disabled}
      onClick={onSelect}
      className={cx(
        "flex min-h-9 items-center gap-2 rounded-control px-2 py-1 text-left not-disabled:hover:bg-hover disabled:opacity-50",
        isSelected && "bg-selected",
      )}
    >
      <Folder size={16} aria-hidden className="shrink-0 text-muted" />
      <span className="min-w-0 flex-1">
        <span className="block truncate">{name}</span>
        {folder && (
          <span title={folder} className="block truncate text-sm text-muted">
            {folder}
          </span>
        )}
      </span>
      {status && <DeviceStatusBadge status={status} />}
      <Check size={16} aria-hidden className={cx("shrink-0", !isSelected && "invisible")} />
    </button>
  );
}
