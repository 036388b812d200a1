/*
 * Lets people fill in a form from the window that has its table open, with requests made through
 * apiService. It fulfils the same FormSource contract as a shared form, but uploads go through
 * directUpload, and the people are the list handed in by the caller.
 */
import { FORM, type FormFileRecord } from "#protocol/api/form.ts";
import { LINK_FIELD } from "#protocol/api/table.ts";
import { apiService } from "#src/services/api.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { directUpload } from "#src/services/directUpload.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import type { TablePerson } from "#src/tables/data/members.ts";
import { asRefusal } from "./askSignedIn.ts";
import { FormRefusal, type FormSource } from "./formSource.ts";

const PAGE = 50;

/** What a form needs when people fill it in who have its table open. */
export function windowFormSource(
  tableId: string,
  viewId: string,
  people: readonly TablePerson[],
): FormSource {
  // The draft key joins view and user id, so two accounts in one browser keep separate drafts.
  return {
    draftKey: `${viewId} ${accounts().userId()}`,
    async submit(fields) {
      try {
        return await apiService.call(FORM.SUBMIT_VIEW(tableId, viewId), { body: { fields: { ...fields } } });
      } catch (error) {
        throw asRefusal(error);
      }
    },
    async upload(file, options): Promise<FormFileRecord> {
      const stored = await directUpload(file, file.name, {
        module: "kivdata",
        folder: "form-attachments",
        ...options,
      }).catch((error: unknown) => {
        // Wrapped as a FormRefusal so that formFailureText shows this message instead of its
        // general one about the network.
        throw new FormRefusal(failureText(error, i18n.t("view:form.uploadFailed", "上传失败，请重试")), {});
      });
      // Falls back to the size of the local file when the upload reports none.
      return {
        file_id: stored.fileId,
        name: stored.fileName,
        size: stored.fileSize ?? file.size,
        mime_type: file.type,
      };
    },
    people: async () => people,
    loadRecords:
      (fieldId) =>
      async ({ search, page }) => {
        // An empty search is left out of the query altogether.
        const query = { page, page_size: PAGE, ...(search && { search }) };
        const found = await apiService.call(LINK_FIELD.LINKABLE_RECORDS(tableId, fieldId), { query });
        return { records: found.records.map(({ id, title }) => ({ id, title })), total: found.total };
      },
  };
}
