import type { ApiEnvelope } from "#protocol/api/envelope.ts";
import {
  FORM,
  FORM_PASSWORD_HEADER,
  type FormFileRecord,
  type FormSubmitAnswer,
  type PasswordCheck,
  type SharedForm,
} from "#protocol/api/form.ts";
import type { Endpoint, Query } from "#protocol/api/path.ts";
import { withQuery } from "#protocol/api/path.ts";
import { getCurrentLanguage } from "#src/services/i18n.ts";
import { FormRefusal, type FormSource } from "./formSource.ts";

/** The requests of a browser that has a form's address and nothing else. They go to where the page came from. */

const PAGE = 50;

/** Null for one that isn't there any more. */
export const readSharedForm = (shareId: string): Promise<SharedForm | null> =>
  ask(FORM.DETAIL(shareId)).catch((error: unknown) => {
    if (error instanceof FormRefusal && error.isGone) return null;
    throw error;
  });

export const verifyFormPassword = (shareId: string, password: string): Promise<PasswordCheck> =>
  ask(FORM.VERIFY(shareId), { body: JSON.stringify({ password }) });

export function sharedFormSource(shareId: string, password: string): FormSource {
  const given = password ? { password } : {};
  return {
    draftKey: shareId,
    submit: (fields): Promise<FormSubmitAnswer> =>
      ask(FORM.SUBMIT(shareId), { ...given, body: JSON.stringify({ fields }) }),
    async upload(file, { signal, onProgress }): Promise<FormFileRecord> {
      const body = new FormData();
      body.set("file", file);
      const answer = await ask(FORM.FILES(shareId), { ...given, body, signal });
      onProgress(1);
      return answer;
    },
    async people() {
      const { collaborators } = await ask(FORM.COLLABORATORS(shareId), given);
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
        const found = await ask(FORM.LINK_RECORDS(shareId, fieldId), { ...given, query, signal });
        return { records: found.records.map(({ id, title }) => ({ id, title })), total: found.total };
      },
  };
}

interface AskOptions {
  /** Without one it only reads. */
  body?: string | FormData;
  query?: Query;
  password?: string;
  signal?: AbortSignal;
}

async function ask<Answer>(
  endpoint: Endpoint<string, Answer, unknown>,
  { body, query = {}, password, signal }: AskOptions = {},
): Promise<Answer> {
  const response = await fetch(`/api${withQuery(endpoint as string, query)}`, {
    method: body === undefined ? "GET" : "POST",
    headers: {
      "Accept-Language": getCurrentLanguage(),
      ...(typeof body === "string" && { "Content-Type": "application/json" }),
      // headers take no Chinese
      ...(password && { [FORM_PASSWORD_HEADER]: encodeURIComponent(password) }),
    },
    ...(body !== undefined && { body }),
    ...(signal && { signal }),
  });
  if (response.status === 404 || response.status === 410) throw new FormRefusal("", { isGone: true });
  const answer = (await response.json()) as ApiEnvelope<Answer & { field_id?: string }>;
  if (response.ok && answer.data !== undefined) return answer.data;
  const message = [answer.message, answer.detail].find(Boolean) ?? `submit failed: ${response.status}`;
  throw new FormRefusal(message, { fieldId: answer.data?.field_id });
}
