import type { ApiEnvelope } from "#protocol/api/envelope.ts";
import type { ApiProxyResponse } from "#protocol/host/http.ts";
import { type AdapterRequest, apiAdapterRequest, getApiAccessToken } from "./apiAdapter.ts";
import { mergeHeaders } from "./api/headers.ts";
import i18n, { getCurrentLanguage } from "./i18n.ts";

/** An organisation has switched the service off. */
export class ServiceDisabledError extends Error {
  override name = "ServiceDisabledError";
  readonly code = "SERVICE_DISABLED";
  /** Both may be empty. */
  readonly serviceKey: string;
  readonly organizationId: string;

  constructor(message: string, serviceKey = "", organizationId = "") {
    super(message);
    this.serviceKey = serviceKey;
    this.organizationId = organizationId;
  }
}

type Answer = Pick<ApiProxyResponse, "status" | "data" | "headers">;

/** A request with the signed-in user's token, answered in their language; the caller's own headers win. */
export async function authenticatedRequest(request: AdapterRequest): Promise<Answer> {
  const usual = { "Accept-Language": getCurrentLanguage(), ...(await getAuthHeaders()) };
  const headers = mergeHeaders(usual, request.headers ?? {});
  return apiAdapterRequest({ ...request, headers });
}

/** Nothing when nobody is signed in: the backend then says what it thinks of the request. */
export async function getAuthHeaders(): Promise<{ Authorization?: string }> {
  const token = await getApiAccessToken();
  return token ? { Authorization: `Bearer ${token}` } : {};
}

/** The data of a successful answer, which may be null; otherwise fails with the backend's own words. */
export function unwrapApiResponse<Data = unknown>(answer: Answer | null | undefined, fallback: string): Data {
  const body = (answer?.data ?? {}) as Partial<ApiEnvelope<Data>>;
  if (answer?.status === 200 && body.success === true && body.data !== undefined) return body.data;
  if (body.code === "SERVICE_DISABLED") throw serviceDisabled(body);
  throw new Error(body.detail || body.message || fallback);
}

function serviceDisabled({ message, data }: Partial<ApiEnvelope>): ServiceDisabledError {
  const { service_key, organization_id } = (data ?? {}) as Record<string, string | undefined>;
  return new ServiceDisabledError(message || disabledNotice(service_key), service_key, organization_id);
}

/** A service that the texts have no name for is just "this service". */
function disabledNotice(serviceKey = "default"): string {
  const serviceName = i18n.t(
    [
      `settings:organizationServices.serviceNames.${serviceKey}`,
      "settings:organizationServices.serviceNames.default",
    ],
    "该服务",
  );
  return i18n.t(
    "settings:organizationServices.serviceDisabled",
    "「{{serviceName}}」服务已被组织管理员禁用",
    {
      serviceName,
    },
  );
}
