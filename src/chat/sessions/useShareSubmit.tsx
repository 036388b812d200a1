import { type ReactNode, useState } from "react";
import { useTranslation } from "react-i18next";
import {
  type OversizedFile,
  type SessionContinuationDetail,
  SHARED_TASK,
} from "#protocol/api/sessionShare.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { formatFileSize } from "#src/services/fileSize.ts";
import { createLogger } from "#src/services/log.ts";
import { type LetIn, offerAccess } from "#src/sharing/offerAccess.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { toast } from "#src/ui/toast.tsx";
import { SharedTaskHandoffDialog } from "./share/handoffDialog.tsx";
import { type ShareChoice, submitShare } from "./share/submitShare.ts";

const log = createLogger("SessionShares");

interface ShareSubmit {
  isBusy: boolean;
  submit(choice: ShareChoice): Promise<void>;
  /** A task was handed over: the dialog that tells how it gets on stands in the place of the one that asked. */
  isHandedOver: boolean;
  dialogs: ReactNode;
}

/** Shares a task or hands it over, with all that is asked and told on the way. */
export function useShareSubmit({
  texts,
  onDone,
}: {
  texts: { shared: string; failed: string };
  /** A colleague has the task, and nothing more is to be shown. */
  onDone: () => void;
}): ShareSubmit {
  const { t } = useTranslation("chat");
  const [isBusy, setBusy] = useState(false);
  const [tooLarge, setTooLarge] = useState<{ choice: ShareChoice; file: OversizedFile; letIn: LetIn } | null>(
    null,
  );
  const [handedOver, setHandedOver] = useState<SessionContinuationDetail | null>(null);

  /** `decided` is what its person has said before they heard of files that are too large. */
  async function send(choice: ShareChoice, decided?: LetIn): Promise<void> {
    const skipOversizedFiles = decided !== undefined;
    setBusy(true);
    try {
      const letIn = decided ?? (await offerWhatItMade(choice));
      if (!letIn) return;
      const outcome = await submitShare(choice, { skipOversizedFiles });
      if (outcome.kind === "tooLarge") {
        setTooLarge({ choice, file: outcome.file, letIn });
        return;
      }
      // only now: nobody gets into what was never handed over
      await letIn();
      if (outcome.kind === "shared") {
        toast.success(texts.shared);
        onDone();
      } else {
        setHandedOver(outcome.detail);
        toast.success(
          outcome.detail.transfer.status !== "ready"
            ? t("shareSession.continuePreparing", "已开始交接，材料正在后台准备")
            : skipOversizedFiles
              ? t("shareSession.continuePartialSuccess", "已交接其余内容，超限文件未传送")
              : t("shareSession.continueSuccess", "已发送工作转交"),
        );
      }
    } catch (error) {
      log.warn("a task could not be shared", choice.sessionId, error);
      toast({ title: texts.failed, description: failureText(error, ""), variant: "destructive" });
      if (skipOversizedFiles) throw error;
    } finally {
      setBusy(false);
    }
  }

  /** Documents and tables open by their own rights, also to whoever has the task. */
  async function offerWhatItMade({ sessionId, recipientUserId, tier }: ShareChoice) {
    const query = { user_id: recipientUserId };
    const { resources } = await apiService.call(SHARED_TASK.CLOSED(sessionId), { query });
    const isHandOver = tier === "continue";
    return offerAccess({
      resources,
      userIds: [recipientUserId],
      role: isHandOver ? "editor" : "viewer",
      confirmText: isHandOver ? t("shareSession.handOver", "交接") : t("kivchat:sessionShareConfirm", "共享"),
    });
  }

  const file = tooLarge?.file;
  const name = file?.filename || t("shareSession.unknownFile", "未命名文件");
  const size = file && file.size_bytes > 0 ? ` (${formatFileSize(file.size_bytes)})` : "";
  const dialogs = (
    <>
      <ConfirmDialog
        open={tooLarge !== null}
        onOpenChange={(open) => !open && setTooLarge(null)}
        title={t("shareSession.tooLargeTitle", "不带这些大文件继续交接？")}
        description={
          file &&
          t("shareSession.tooLargeHint", "{{file}} 超过了每个文件 {{limit}} 的上限。", {
            file: name + size,
            limit: formatFileSize(file.limit_bytes),
          })
        }
        confirmText={t("shareSession.handOverRest", "交接其余内容")}
        onConfirm={() => send(tooLarge!.choice, tooLarge!.letIn)}
      />
      {handedOver && (
        <SharedTaskHandoffDialog
          open
          submission={handedOver}
          onOpenChange={(open) => {
            if (open) return;
            setHandedOver(null);
            onDone();
          }}
          onShareAgain={() => setHandedOver(null)}
        />
      )}
    </>
  );
  return { isBusy, submit: (choice) => send(choice), isHandedOver: handedOver !== null, dialogs };
}
