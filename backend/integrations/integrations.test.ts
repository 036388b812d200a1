/*
 * Tests the routes for shared connectors and for GitHub sign-in against a running test backend,
 * with a small local server in GitHub's place. The tests share the backend, its one team and the
 * team's owner. `answer` and `told` link the GitHub test to the local server: the test sets
 * `answer` before a call and reads `told` after it.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, it } from "vitest";
import { INTEGRATION, MCP_CONNECTION } from "#protocol/api/connector.ts";
import { FOR_PAGE_HEADER } from "#protocol/api/notice.ts";
import type { OrgMcpConnection } from "#protocol/connectors/records.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

let backend: TestBackend;
let ada: TestPerson;
let organizationId: string;
let team: Awaited<ReturnType<TestBackend["createTeam"]>>;
/** What GitHub was told, and what it says to that. */
let told: Record<string, string> = {};
let answer: object = {};
const gitHub = createServer((request, response) => {
  let body = "";
  request.on("data", (chunk) => (body += chunk));
  // The body may arrive in several chunks, so it is parsed only at the end. Any path gets the same
  // answer with status 200.
  request.on("end", () => {
    told = JSON.parse(body);
    response.writeHead(200, { "content-type": "application/json" }).end(JSON.stringify(answer));
  });
});

beforeAll(async () => {
  // GitHub's server has to listen first, because its port becomes part of the settings that the
  // backend starts with.
  await new Promise<void>((resolve) => gitHub.listen(0, "127.0.0.1", resolve));
  const address = `http://127.0.0.1:${(gitHub.address() as AddressInfo).port}`;
  const app = { clientId: "norvane", clientSecret: "hush", address };
  backend = await startTestBackend(undefined, undefined, { gitHub: app });
  team = await backend.createTeam();
  ada = team.owner;
  organizationId = team.id;
});
afterAll(async () => {
  gitHub.close();
  await backend.close();
});

/**
 * `more` is spread last, so a test replaces only the fields it cares about. Only the names of
 * headers are sent, not their values.
 */
const share = (by: TestPerson, more: object = {}) =>
  backend.request<OrgMcpConnection>("POST", MCP_CONNECTION.CREATE_ORG(organizationId), {
    token: by.token,
    body: { name: "Shop", endpoint: "https://shop.example/mcp", header_keys: ["X-api-key"], ...more },
  });

it("members share where a connector is, and never a key; who shared it or leads them takes it back", async () => {
  // Ben joins the team as an editor, while Eve has an account but doesn't belong to the
  // organization.
  const [ben, eve] = [await team.add("editor"), await backend.signUp()];
  const { data: shared } = await share(ben);
  expect(shared).toMatchObject({ has_credential: false, config: { headers: { "X-api-key": "" } } });
  // Each request has one reason to fail, measured against Ben's connector: the same name in other
  // case, the same endpoint but for the host's case and a final slash, a key in the query, and a
  // person from outside. They can reuse "Other" because a refused connector isn't kept.
  const refused = [
    await share(ada, { endpoint: "https://other.example/mcp", name: "shop" }),
    await share(ada, { name: "Other", endpoint: "https://SHOP.example/mcp/" }),
    await share(ada, { name: "Other", endpoint: "https://other.example/mcp?api_key=0123456789" }),
    await share(eve, { name: "Other", endpoint: "https://other.example/mcp" }),
  ];
  expect(refused.map(({ code }) => code)).toEqual([
    "MCP_CONNECTION_NAME_CONFLICT",
    "MCP_CONNECTION_ENDPOINT_CONFLICT",
    "VALIDATION_ERROR",
    "ORGANIZATION_ACCESS_DENIED",
  ]);
  const drop = ({ token }: TestPerson) =>
    backend.request("DELETE", MCP_CONNECTION.DELETE(shared!.id), { token });
  // Eve has to try before Ada: once the connector is gone, a 404 would no longer show that
  // outsiders can't find it. Ada may delete it as the team's owner, though Ben shared it.
  expect((await drop(eve)).status).toBe(404);
  expect((await drop(ada)).status).toBe(200);
});

it("signs people in to GitHub with Norvane's secret, and hands the token to their host alone", async () => {
  const { token } = ada;
  const return_address = "http://127.0.0.1:51234/callback";
  // 43 characters is the shortest verifier that PKCE permits, and it fits the route's range of 16
  // to 500. The same text serves as challenge and verifier, since the local server doesn't compare
  // them.
  const proof = "p".repeat(43);
  const start = (more: object = {}) =>
    backend.request<{ authorize_url: string }>("POST", INTEGRATION.START_GITHUB, {
      token,
      body: {
        organization_id: organizationId,
        state: "s".repeat(32),
        code_challenge: proof,
        code_challenge_method: "S256",
        return_address,
        ...more,
      },
    });
  // The address is only taken apart here, not opened, so no request reaches GitHub's server yet.
  const asked = new URL((await start()).data!.authorize_url).searchParams;
  expect(Object.fromEntries(asked)).toMatchObject({ client_id: "norvane", redirect_uri: return_address });
  expect((await start({ return_address: "https://evil.example/callback" })).status).toBe(400);

  const redeem = (headers = {}) =>
    backend.request<{ access_token: string }>("POST", INTEGRATION.REDEEM_GITHUB, {
      token,
      headers,
      body: { code: "c0de", code_verifier: proof, return_address },
    });
  answer = { access_token: "gho_1" };
  // This header marks a call made for a page, which the route refuses before it asks GitHub, even
  // though a token is ready in `answer`.
  expect((await redeem({ [FOR_PAGE_HEADER]: "1" })).status).toBe(403);
  expect((await redeem()).data).toEqual({ access_token: "gho_1" });
  // `told` holds the last request that reached the local server, here the successful one.
  expect(told).toMatchObject({ client_secret: "hush", code: "c0de", code_verifier: proof });
  // a refusal has the status of a success
  answer = { error: "bad_verification_code", error_description: "The code is incorrect or expired." };
  // The missing `access_token` makes this a failure, as the status is still 200.
  expect((await redeem()).code).toBe("GITHUB_REFUSED");
});
