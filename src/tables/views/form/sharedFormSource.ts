/*
 * Reaches a form by its share id through a request function that the caller passes in, so the same
 * code serves people with and without an account. Reading the form and checking its password stand
 * alone; sharedFormSource then builds the FormSource whose requests all carry the password, if
 * there is one.
 */
import {
  FORM,
  FORM_FILE_BYTES,
  FORM_PASSWORD_HEADER,
  type FormFileRecord,
  type PasswordCheck,
  type SharedForm,
} from "#protocol/api/form.ts";
import type { Endpoint, Query } from "#protocol/api/path.ts";
import { formatFileSize } from "#src/services/fileSize.ts";
import i18n from "#src/services/i18n.ts";
import { FormRefusal, type FormSource } from "./formSource.ts";

/** Sends a request as whoever looks at the form can: signed in, or with nothing but its address. */
export type AskForm = <Answer>(
  endpoint: Endpoint<string, Answer, unknown>,
  options?: AskOptions,
) => Promise<Answer>;

export interface AskOptions {
  /** The body of the request, which only reads without one. */
  body?: object | FormData;
  query?: Query;
  headers?: Readonly<Record<string, string>>;
  signal?: AbortSignal;
}

const PAGE = 50;

/** Reads a shared form; null for one that isn't there any more. */
export const readSharedForm = (ask: AskForm, shareId: string): Promise<SharedForm | null> =>
  ask(FORM.DETAIL(shareId)).catch((error: unknown) => {
    // Only a refusal that marks the form as gone becomes null. Other failures go on to the caller,
    // so that a lost connection isn't taken for a missing form.
    if (error instanceof FormRefusal && error.isGone) return null;
    throw error;
  });

export const verifyFormPassword = (ask: AskForm, shareId: string, password: string): Promise<PasswordCheck> =>
  ask(FORM.VERIFY(shareId), { body: { password } });

/**
 * An empty password sends no header at all. Others are percent-encoded: "密" travels as
 * "%E5%AF%86".
 */
export function sharedFormSource(ask: AskForm, shareId: string, password: string): FormSource {
  // headers take no Chinese
  const headers: Record<string, string> = password
    ? { [FORM_PASSWORD_HEADER]: encodeURIComponent(password) }
    : {};
  return {
    draftKey: shareId,
    submit: (fields) => ask(FORM.SUBMIT(shareId), { headers, body: { fields } }),
    async upload(file, { signal, onProgress }): Promise<FormFileRecord> {
      // Checked before anything is sent; a file of exactly the limit still passes.
      if (file.size > FORM_FILE_BYTES) {
        const size = formatFileSize(FORM_FILE_BYTES);
        throw new FormRefusal(i18n.t("view:form.fileTooLarge", "文件不能超过 {{size}}", { size }), {});
      }
      const body = new FormData();
      body.set("file", file);
      const answer = await ask(FORM.FILES(shareId), { headers, body, signal });
      // The request function reports no progress, so the fraction jumps to 1 once the answer is
      // there.
      onProgress(1);
      return answer;
    },
    async people() {
      const { collaborators } = await ask(FORM.COLLABORATORS(shareId), { headers });
      // A person without a picture gets no avatarUrl key, rather than an empty one.
      return collaborators.map(({ id, name, avatar_url }) => ({
        id,
        name,
        ...(avatar_url && { avatarUrl: avatar_url }),
      }));
    },
    loadRecords:
      (fieldId) =>
      async ({ search, page, signal }) => {
        const query = { search, page, page_size: PAGE };
        const found = await ask(FORM.LINK_RECORDS(shareId, fieldId), { headers, query, signal });
        return { records: found.records.map(({ id, title }) => ({ id, title })), total: found.total };
      },
  };
}
