import { isRecord } from "#src/bridge/values.ts";

export interface InvitationErrorDetails {
  /** The code of the error; empty when the server named none. */
  errorCode: string;
  status?: number;
  /** The server's own words. */
  apiMessage: string;
  message: string;
  errorName: string;
}

/** Why a request about an invitation failed, from whichever layer the failure comes. */
export function getInvitationErrorDetails(error: unknown): InvitationErrorDetails {
  const fields = fieldsOf(error);
  const response = fieldsOf(fields["response"]);
  const [body, ownBody] = [fieldsOf(response["data"]), fieldsOf(fields["data"])];
  const apiMessage = textOf(body["message"]) || textOf(ownBody["message"]);
  const status = [fields["status"], response["status"]].find((value) => typeof value === "number");
  return {
    errorCode: textOf(body["error_code"]) || textOf(ownBody["error_code"]),
    ...(status !== undefined && { status }),
    apiMessage,
    message: apiMessage || textOf(fields["message"]),
    errorName: error instanceof Error ? error.name : "UnknownError",
  };
}

/** Whether the user must sign in before anything else helps. */
export function isInvitationUnauthorizedError(error: unknown): boolean {
  const { status, message } = getInvitationErrorDetails(error);
  return status === 401 || /unauthorized|未登录|请先登录/i.test(message);
}

const fieldsOf = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {});
const textOf = (value: unknown): string => (typeof value === "string" ? value : "");
