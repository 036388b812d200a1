import { beforeEach, expect, test, vi } from "vitest";
import type { ApiProxyRequest, ApiProxyResponse } from "#protocol/host/http.ts";
import { apiService } from "./api.ts";
import { apiAdapterRequest, initializeDesktopApiAdapter } from "./apiAdapter.ts";
import { authenticatedRequest, ServiceDisabledError, unwrapApiResponse } from "./authenticatedRequest.ts";
import { saveBlobWithDialog } from "./saveBlob.ts";
import {
  configureTableCorePorts,
  getTableCorePorts,
  requireTableApiPort,
  resetTableCorePorts,
} from "./tableCorePorts.ts";

const request: ApiProxyRequest = {
  url: "https://a.example/api/x",
  method: "GET",
  headers: { authorization: "Bearer old" },
};
let sent: ApiProxyRequest[];

function answerWith(...answers: Partial<ApiProxyResponse>[]): void {
  sent = [];
  window.Norvane = {
    auth: { getAccessToken: async () => ({ success: true, token: "stored" }) },
    apiRequest: async (record) => {
      sent.push(record);
      return { status: 200, headers: {}, data: null, ...answers[sent.length - 1] };
    },
  };
}

beforeEach(() => {
  resetTableCorePorts();
  vi.spyOn(console, "info").mockImplementation(() => {});
});

test("an expired session is renewed once, and the second answer counts whatever it is", async () => {
  vi.spyOn(apiService, "tryRefreshTokens").mockResolvedValue("new");
  answerWith({ status: 401 }, { status: 401, data: "still" });
  await expect(apiAdapterRequest(request)).resolves.toEqual({ status: 401, data: "still", headers: {} });
  expect(sent.map((record) => record.headers)).toEqual([
    { authorization: "Bearer old" },
    { Authorization: "Bearer new" },
  ]);
});

test("a session that cannot be renewed is an error to the pages and an answer to the tables", async () => {
  vi.spyOn(apiService, "tryRefreshTokens").mockResolvedValue(null);
  answerWith({ status: 401 }, { status: 401 });
  await expect(apiAdapterRequest(request)).rejects.toMatchObject({ name: "ApiError", status: 401 });

  initializeDesktopApiAdapter();
  await expect(requireTableApiPort().request(request)).resolves.toMatchObject({ status: 401 });
});

test("too many requests name the time to wait", async () => {
  answerWith({ status: 429, data: { message: "slowly" }, headers: { "Retry-After": "30" } });
  await expect(apiAdapterRequest(request)).rejects.toMatchObject({
    message: "slowly",
    status: 429,
    retryAfter: 30,
  });
});

test("the signed-in user's token goes along unless the caller brings another", async () => {
  answerWith({}, {});
  await authenticatedRequest({ url: request.url, method: "GET" });
  await authenticatedRequest(request);
  expect(sent.map(({ headers }) => headers)).toEqual([
    { "Accept-Language": "zh-CN", Authorization: "Bearer stored" },
    { "Accept-Language": "zh-CN", authorization: "Bearer old" },
  ]);
});

test.each([
  [{ status: 200, data: { success: true, data: null } }, null],
  [{ status: 200, data: { success: true } }, new Error("fallback")],
  [{ status: 201, data: { success: true, data: 1, message: "odd" } }, new Error("odd")],
  [{ status: 500, data: { detail: "why", message: "what" } }, new Error("why")],
  [undefined, new Error("fallback")],
])("unwraps %j", (answer, result) => {
  const unwrap = () => unwrapApiResponse(answer && { headers: {}, ...answer }, "fallback");
  if (result instanceof Error) expect(unwrap).toThrow(result);
  else expect(unwrap()).toBe(result);
});

test("a service that the organisation switched off is told apart", () => {
  const data = {
    code: "SERVICE_DISABLED",
    message: "off",
    data: { service_key: "im", organization_id: "o1" },
  };
  const error = new ServiceDisabledError("off", "im", "o1");
  expect(() => unwrapApiResponse({ status: 403, headers: {}, data }, "fallback")).toThrow(error);
});

test("a port given again is laid over the one that stands", () => {
  configureTableCorePorts({ i18n: Object.assign({ t: () => "old" }, { language: "zh-CN" }) });
  configureTableCorePorts({ i18n: { t: () => "new" }, file: null });
  expect(getTableCorePorts()).toMatchObject({ i18n: { language: "zh-CN" }, file: null });
  expect(getTableCorePorts().i18n?.t("table:x")).toBe("new");
});

test("a file is saved where the user says, or nowhere, or else downloaded", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const download = vi.spyOn(HTMLAnchorElement.prototype, "click").mockImplementation(() => {});
  const writeBinaryFile = vi.fn(async (_path: string, _base64: string) => ({ success: true }));
  const save = (path: string | null) => {
    window.Norvane = { showSaveDialog: async () => path, fileSystem: { writeBinaryFile } };
    return saveBlobWithDialog(new Blob(["é"]), "a.csv");
  };
  await expect(save("/home/a.csv")).resolves.toEqual({ status: "saved", path: "/home/a.csv" });
  expect(writeBinaryFile).toHaveBeenCalledWith("/home/a.csv", "w6k=");
  await expect(save(null)).resolves.toEqual({ status: "cancelled" });
  expect(download).not.toHaveBeenCalled();

  writeBinaryFile.mockResolvedValueOnce({ success: false });
  await expect(save("/full/a.csv")).resolves.toEqual({ status: "fallback" });
  expect(download).toHaveBeenCalledTimes(1);
});
