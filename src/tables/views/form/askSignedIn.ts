import type { Endpoint } from "#protocol/api/path.ts";
import { withQuery } from "#protocol/api/path.ts";
import { ApiError, apiService } from "#src/services/api.ts";
import { untilAborted } from "#src/services/directUpload.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { FormRefusal } from "./formSource.ts";
import type { AskOptions } from "./sharedFormSource.ts";

/** Asks the server as the person who is signed in in this window. */
export async function askSignedIn<Answer>(
  endpoint: Endpoint<string, Answer, unknown>,
  { body, query = {}, headers, signal }: AskOptions = {},
): Promise<Answer> {
  try {
    const request = apiService.request<Answer>({
      url: withQuery(endpoint as string, query),
      method: body === undefined ? "GET" : "POST",
      data: body,
      ...(headers && { headers }),
    });
    // the host carries it to its end all the same; a file that nobody submits is forgotten
    return await untilAborted(request, signal);
  } catch (error) {
    throw asRefusal(error);
  }
}

/** Makes an answer of the server a refusal that the form can show. Other errors stay as they are. */
export function asRefusal(error: unknown): unknown {
  if (!(error instanceof ApiError) || error.status === 0) return error;
  const message = failureText(error, i18n.t("view:form.submitFailed", "提交失败，请稍后重试"));
  const { data } = (error.data ?? {}) as { data?: { field_id?: string } };
  return new FormRefusal(message, { fieldId: data?.field_id, isGone: error.status === 404 });
}
