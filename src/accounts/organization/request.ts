import type { ApiEnvelope } from "#protocol/api/envelope.ts";
import { ApiError } from "#src/services/api.ts";
import { requestTo } from "#src/services/apiAdapter.ts";
import { authenticatedRequest } from "#src/services/authenticatedRequest.ts";

export interface OrganizationRequest {
  method?: string;
  path: string;
  body?: object | undefined;
  /** What the server answers when it has done it; without it, any answer that says so will do. */
  status?: number;
  /** Said when the server gives no reason. */
  whatFailed: () => string;
}

/** The data of a successful answer. A refusal fails with the server's own words. */
export async function organizationRequest<Data>(request: OrganizationRequest): Promise<Data> {
  const { method, path, body, status, whatFailed } = request;
  const answer = await authenticatedRequest(requestTo(path, { method, body }));
  const envelope = answer?.data as Partial<ApiEnvelope<Data>> | null | undefined;
  const isDone = envelope?.success === true && (status === undefined || answer.status === status);
  if (isDone) return envelope.data as Data;
  throw new ApiError(envelope?.message || whatFailed(), answer?.status ?? 0, answer?.data);
}
