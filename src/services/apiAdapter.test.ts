/*
 * Exercises the tables' request port, the registry that holds such ports, and the saving of a
 * blob, all against a fake host object placed on the window. A test hands its answers to the fake,
 * runs the code, then reads which requests were recorded. The renewal of tokens is replaced by a
 * spy, so a test decides whether a new token comes back.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { ApiProxyRequest, ApiProxyResponse } from "#protocol/host/http.ts";
import { apiService } from "./api.ts";
import { initializeDesktopApiAdapter } from "./apiAdapter.ts";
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
/**
 * Refilled by each answerWith call, so that must run before the request whose record a test wants
 * to read.
 */
let sent: ApiProxyRequest[];

function answerWith(...answers: Partial<ApiProxyResponse>[]): void {
  sent = [];
  window.Norvane = {
    auth: { getAccessToken: async () => ({ success: true, token: "stored" }) },
    apiRequest: async (record) => {
      sent.push(record);
      // The request is recorded first, so the first one takes answers[0]. A request beyond the
      // given answers gets a plain 200, because spreading undefined adds nothing.
      return { status: 200, headers: {}, data: null, ...answers[sent.length - 1] };
    },
  };
}

// Ports stay configured until they are reset, so one test's ports would otherwise reach the next.
beforeEach(() => {
  resetTableCorePorts();
  vi.spyOn(console, "info").mockImplementation(() => {});
});

test("the tables' requests renew an expired session once, and the second answer counts whatever it is", async () => {
  const refresh = vi.spyOn(apiService, "tryRefreshTokens").mockResolvedValue("new");
  answerWith({ status: 401 }, { status: 401, data: "still" });
  initializeDesktopApiAdapter();
  await expect(requireTableApiPort().request(request)).resolves.toMatchObject({ status: 401, data: "still" });
  // The match is exact: the lower-case header must be gone from the second request, not sent
  // beside the new one, and there may be no third request.
  expect(sent.map((record) => record.headers)).toEqual([
    { authorization: "Bearer old" },
    { Authorization: "Bearer new" },
  ]);
  // Without a new token the first 401 is the result. A needless second try would get the default
  // 200 and fail the check.
  refresh.mockResolvedValue(null);
  answerWith({ status: 401 });
  await expect(requireTableApiPort().request(request)).resolves.toMatchObject({ status: 401 });
});

test("a port given again is laid over the one that stands", () => {
  configureTableCorePorts({ i18n: Object.assign({ t: () => "old" }, { language: "zh-CN" }) });
  // The second call gives i18n only a t, yet the language must survive, so merging reaches inside
  // a port. A null port is stored as null, not skipped.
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
  // "é" is the two bytes C3 A9 in UTF-8, which are "w6k=" in base64.
  expect(writeBinaryFile).toHaveBeenCalledWith("/home/a.csv", "w6k=");
  await expect(save(null)).resolves.toEqual({ status: "cancelled" });
  expect(download).not.toHaveBeenCalled();

  // A path was chosen but writing fails this once, so the download has to step in; a cancelled
  // dialog must not lead there.
  writeBinaryFile.mockResolvedValueOnce({ success: false });
  await expect(save("/full/a.csv")).resolves.toEqual({ status: "fallback" });
  expect(download).toHaveBeenCalledTimes(1);
});
