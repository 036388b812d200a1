/*
 * Checks that trying again after a failure neither connects a service twice nor takes over
 * somebody else's. A small server in memory answers the requests; `trouble` and `isSlow` decide
 * how it misbehaves. Where a test passes the same `attempt` object to several calls, that object
 * is what links a later try to an earlier one.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type Attempt, connectVendorProvider, type ServiceConnection } from "./connectVendorProvider.ts";

interface Provider {
  id: string;
  provider_key: string;
  scope: string;
  api_key?: string;
}

let providers: Provider[];
let models: { provider_id: string; name: string }[];
/** The request of this kind does its work, but nobody hears of it; or it is refused. */
let trouble: { at: string; isLost: boolean } | undefined;
/** The lists lack a new provider until somebody asks for another one. */
let isSlow: boolean;

const answer = (data: unknown) => ({ status: 200, headers: {}, data: { success: true, data } });

/**
 * Any status other than 0 counts as an answer for the tested code, in contrast to a lost
 * connection.
 */
const refusal = (code: string) => ({
  status: 409,
  headers: {},
  data: { success: false, code, message: "No" },
});

const connection: ServiceConnection = {
  providerName: "openai_compatible",
  displayName: "Mine",
  baseUrl: "http://localhost:11434",
  officialBaseUrl: "",
  apiKey: "first",
  scope: "user",
};

beforeEach(() => {
  [providers, models, trouble, isSlow] = [[], [], undefined, false];
  for (const level of ["warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
  window.Norvane = {
    async apiRequest({ url, method, body: sent }: { url: string; method?: string; body?: string }) {
      const body = sent ? JSON.parse(sent) : {};
      // The path begins with a slash, so the first part is empty; dropping it and four more
      // leaves, for example, `["providers", "p1"]`.
      const path = new URL(url).pathname.split("/").slice(5);
      const what = `${method ?? "GET"} ${path[0]}`;
      const isInTrouble = trouble?.at === what;
      // A refusal comes before `perform`, so nothing is stored. A loss comes after it, so the data
      // stand although the caller sees an error.
      if (isInTrouble && !trouble!.isLost) return refusal("REFUSED");
      // Compares with the real list even while `isSlow` hides it from the caller. Ending `isSlow`
      // here lets the caller's next look at the list find the provider.
      if (what === "POST providers" && providers.some((one) => one.provider_key === body.provider_key)) {
        isSlow = false;
        return refusal("PROVIDER_KEY_TAKEN");
      }
      const done = answer(perform(what, path, body));
      if (isInTrouble) {
        trouble = undefined;
        throw new Error("connection lost");
      }
      return done;
    },
  } as never;
});
afterEach(() => {
  vi.restoreAllMocks();
  delete window.Norvane;
});

/**
 * The second part of the path is the id, used only for changing a provider. Unless a provider was
 * created, the answer carries both lists, and the caller takes the one it needs.
 */
function perform(what: string, [, id]: string[], body: Record<string, string>): unknown {
  if (what === "POST providers") {
    const provider = { id: `p${providers.length + 1}`, ...body } as never as Provider;
    providers.push(provider);
    return { provider_id: provider.id };
  }
  if (what === "PUT providers")
    Object.assign(
      providers.find((one) => one.id === id)!,
      body,
    );
  if (what === "POST models") models.push({ provider_id: body["provider_id"]!, name: body["model_name"]! });
  return { providers: isSlow ? [] : providers, models };
}

// The lost answer makes the code look through the list again, where it finds p1 under the key it
// had sent.
test("a service whose answer got lost counts as connected, and isn't connected twice", async () => {
  trouble = { at: "POST providers", isLost: true };
  await expect(connectVendorProvider("o", connection, {})).resolves.toMatchObject({ providerId: "p1" });
  expect(providers).toHaveLength(1);
});

// The first try stores p1 but finds an empty list, so it fails and keeps its key in `attempt`. The
// second sends the same key, is told that it is taken, and then finds p1.
test("a service that comes about only during the second try isn't connected twice either", async () => {
  const attempt: Attempt = {};
  trouble = { at: "POST providers", isLost: true };
  isSlow = true;
  await expect(connectVendorProvider("o", connection, attempt)).rejects.toThrow();
  await expect(connectVendorProvider("o", connection, attempt)).resolves.toMatchObject({ providerId: "p1" });
  expect(providers).toHaveLength(1);
});

// The refusal removes the key from `attempt`. Otherwise the provider added here under that very
// key would pass for the person's own; instead the new one gets the suffix "-2".
test("a refused service leaves nothing that the next try would go on from", async () => {
  const attempt: Attempt = {};
  trouble = { at: "POST providers", isLost: false };
  await expect(connectVendorProvider("o", connection, attempt)).rejects.toThrow("No");
  trouble = undefined;
  providers.push({ id: "theirs", provider_key: "openai_compatible-localhost-11434", scope: "user" });
  const { providerId } = await connectVendorProvider("o", connection, attempt);
  expect(providers.map(({ provider_key }) => provider_key)).toEqual([
    "openai_compatible-localhost-11434",
    "openai_compatible-localhost-11434-2",
  ]);
  expect(providerId).toBe("p2");
});

// The first call creates p1 and fails at the model. The second changes the key to "second" and
// adds the model; the third sets "first" again and finds the model already there. Hence one
// provider with "first" and a single model.
test("a second try adds only what the first one didn't come to", async () => {
  const attempt: Attempt = {};
  const named = { ...connection, modelName: "large" };
  trouble = { at: "POST models", isLost: false };
  await expect(connectVendorProvider("o", named, attempt)).rejects.toThrow("No");
  trouble = undefined;
  await connectVendorProvider("o", { ...named, apiKey: "second" }, attempt);
  await connectVendorProvider("o", named, attempt);
  expect(providers).toMatchObject([{ id: "p1", api_key: "first" }]);
  expect(models).toEqual([{ provider_id: "p1", name: "large" }]);
});
