import { useState } from "react";
import type { Endpoint } from "#protocol/api/path.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { toast } from "#src/ui/toast.tsx";
import { reloadModels } from "./organizationModels.ts";

/** What is about to be deleted: a service, a key or a model. */
export interface Deletion {
  endpoint: Endpoint<"DELETE", null, undefined>;
  title: string;
  description: string;
  confirmText: string;
  whatFailed: string;
}

interface DeletionDialogProps {
  organizationId: string;
  /** What is to be deleted; nothing closes the dialog. */
  deletion: Deletion | null;
  onClose: () => void;
}

export function DeletionDialog({ organizationId, deletion, onClose }: DeletionDialogProps) {
  // its words stay while the dialog fades
  const [last, setLast] = useState(deletion);
  if (deletion && deletion !== last) setLast(deletion);
  const remove = async () => {
    try {
      await apiService.call(last!.endpoint, { method: "DELETE" });
    } catch (error) {
      toast.error(failureText(error, last!.whatFailed));
      throw error;
    } finally {
      // also when another window was faster
      void reloadModels(organizationId);
    }
  };
  return (
    <ConfirmDialog
      open={deletion !== null}
      onOpenChange={onClose}
      variant="destructive"
      title={last?.title}
      description={last?.description}
      confirmText={last?.confirmText}
      onConfirm={remove}
    />
  );
}
