/*
 * Shows the access request held in a shared store as a confirm dialog. It takes no props: whatever
 * changes the store opens, fills or closes it, and confirming runs the store's `approve`.
 */
import { useTranslation } from "react-i18next";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { useResourceAccessRequestStore } from "./useResourceAccessRequestStore.ts";

/** Stands in the window's frame: the bell leads here from everywhere. */
export function AccessRequestDialog() {
  const { t } = useTranslation("common");
  const { open, title, body, isApproving, error, approve, close } = useResourceAccessRequestStore();
  // Only a change to closed is passed on, because opening is the store's business.
  return (
    <ConfirmDialog
      open={open}
      onOpenChange={(next) => !next && close()}
      title={title}
      description={
        <>
          {body}
          {error && (
            <span role="alert" className="mt-2 block text-danger">
              {error}
            </span>
          )}
        </>
      }
      confirmText={t("notification.resourceAccess.confirmAction", "批准")}
      isLoading={isApproving}
      onConfirm={approve}
    />
  );
}
