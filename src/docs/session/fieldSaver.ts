import type { UpdateDocumentRequest } from "#protocol/api/document.ts";
import { statusAfter } from "#src/realtime/liveDocument.ts";
import { mayPass } from "#src/services/directUpload.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { toast } from "#src/ui/toast.tsx";
import type { holdFields } from "./waitingFields.ts";

interface FieldSaverOptions {
  /** The fields that the server lacks. */
  waiting: ReturnType<typeof holdFields>;
  send(fields: UpdateDocumentRequest): Promise<unknown>;
  /** Called when other fields wait to be saved, or none. */
  onWaiting(): void;
  /** What shows isn't what the server has. */
  onRefused(): void;
}

/** How long to wait between two tries to save. */
const RETRY_MS = 5_000;

/** Brings a document's title, icon and the like to the server, or else later, once it can be asked. */
export function createFieldSaver({ waiting, send, onWaiting, onRefused }: FieldSaverOptions) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isOver = false;

  function retryLater(): void {
    clearTimeout(timer);
    if (!isOver) timer = setTimeout(() => void sendWaiting(), RETRY_MS);
  }

  async function sendWaiting(): Promise<void> {
    const fields = waiting.fields();
    if (isOver || Object.keys(fields).length === 0) return;
    try {
      await send(fields);
    } catch (error) {
      if (mayPass(error)) return retryLater();
      // it may come back from the trash
      if (statusAfter(error) === "gone") return;
      toast.error(failureText(error, i18n.t("kivdoc:saveFailed", "保存失败")));
      onRefused();
    }
    waiting.letGo(fields);
    onWaiting();
  }

  return {
    sendWaiting,
    /** Saves fields of the document. Fails when the server doesn't want them. */
    async save(fields: UpdateDocumentRequest): Promise<void> {
      // whether it is archived, the server alone can say; all else may outlast this window
      const isHeld = !fields.status;
      if (isHeld) waiting.hold(fields);
      try {
        await send(fields);
        waiting.letGo(fields);
      } catch (error) {
        if (isHeld && mayPass(error)) return retryLater();
        waiting.letGo(fields);
        onRefused();
        throw error;
      } finally {
        onWaiting();
      }
    },
    end() {
      isOver = true;
      clearTimeout(timer);
    },
  };
}
