/*
 * Checks, against a real test backend, that an order reaches only the device of the person it is
 * meant for and that only this device can settle it. The test plays the host itself: it registers
 * a device, opens its event stream, reads orders off it and posts answers. Asking stays un-awaited
 * until the answer is posted, since the promise settles only then. Both tests share one backend,
 * so each signs up its own people.
 */
import { afterAll, beforeAll, expect, it } from "vitest";
import { AUTH } from "#protocol/api/auth.ts";
import { DEVICE, type DeviceOrder, type DeviceRecord, type OrderAnswer } from "#protocol/api/device.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

let backend: TestBackend;
beforeAll(async () => void (backend = await startTestBackend()));
afterAll(() => backend.close());

const stop = { organization_id: "", session_id: "s", run_id: "r" };

/**
 * Registering also binds the device to the session behind the token. Without that, opening the
 * line or answering an order is refused with PERMISSION_DENIED.
 */
async function register(person: TestPerson, fingerprint: string): Promise<string> {
  const { data } = await backend.request<DeviceRecord>("POST", DEVICE.REGISTER, {
    token: person.token,
    body: {
      fingerprint,
      name: fingerprint,
      device_type: "desktop",
      os_info: {},
      capabilities: [],
      app_version: "1",
    },
  });
  return data!.id;
}

const open = (person: TestPerson, deviceId: string) =>
  fetch(`${backend.url}/api${DEVICE.ORDERS(deviceId)}`, { headers: backend.headersOf(person.token) });

/** Takes the next order off the stream. */
async function nextOrder(reader: ReadableStreamDefaultReader<string>): Promise<DeviceOrder> {
  // Chunks without a data line are passed over. The text is dropped on return, so callers keep one
  // unread order on the stream at a time.
  for (let text = ""; ;) {
    const { value, done } = await reader.read();
    if (done) throw new Error("The line has ended.");
    text += value;
    const data = /^data: (.*)$/m.exec(text)?.[1];
    if (data) return JSON.parse(data);
  }
}

/**
 * A reader locks its stream, so each opened line is read through this one reader until it ends.
 */
const read = (response: Response) => response.body!.pipeThrough(new TextDecoderStream()).getReader();
const reply = (person: TestPerson, deviceId: string, orderId: string, body: OrderAnswer) =>
  backend.request("POST", DEVICE.ANSWER_ORDER(deviceId, orderId), { token: person.token, body });

it("carries an order to the device and its answer back, to nobody else", async () => {
  const [ada, bob] = [await backend.signUp(), await backend.signUp()];
  const [laptop, other] = [await register(ada, "laptop"), await register(bob, "other")];
  const to = { userId: ada.id, deviceId: laptop };
  const ask = (within = 60_000) => backend.askDevice(to, "automation.stop", stop, { within });

  await expect(ask()).rejects.toMatchObject({ code: "DEVICE_OFFLINE" });
  expect((await open(bob, laptop)).status).toBe(403);

  const line = read(await open(ada, laptop));
  // No order is open yet, so this takes what the stream starts with and shows that the line is up
  // before anything is asked.
  await line.read();
  // The line is up now but belongs to Ada. Had the order gone out, 1 ms without an answer would
  // give TASK_TIMEOUT instead.
  await expect(
    backend.askDevice({ userId: bob.id, deviceId: laptop }, "automation.stop", stop, { within: 1 }),
  ).rejects.toMatchObject({ code: "DEVICE_OFFLINE" });

  const answered = ask();
  const order = await nextOrder(line);
  expect(order).toMatchObject({ kind: "automation.stop", input: stop });
  // Bob passes the check on his own device, but the order belongs to another one, so his answer is
  // dropped and the null that follows settles it.
  await reply(bob, other, order.id, { answer: "from a stranger" });
  await reply(ada, laptop, order.id, { answer: null });
  expect(await answered).toBeNull();

  const refused = ask();
  // The expectation is attached before the refusal is posted, so the rejection never goes
  // unhandled.
  const refusal = expect(refused).rejects.toMatchObject({ code: "FOLDER_CLOSED" });
  await reply(ada, laptop, (await nextOrder(line)).id, { code: "FOLDER_CLOSED", message: "No." });
  await refusal;
  await expect(ask(1)).rejects.toMatchObject({ code: "TASK_TIMEOUT" });
  // Takes the timed-out order off the stream; otherwise the next read would return it in place of
  // the repeated one.
  await nextOrder(line);

  // the host has started anew, or the network was away: what it may not have heard comes again
  const repeated = ask();
  const before = await nextOrder(line);
  const anew = read(await open(ada, laptop));
  // Same id and input as before, so an answer to either copy settles the one open order.
  expect(await nextOrder(anew)).toEqual(before);
  await reply(ada, laptop, before.id, { answer: null });
  expect(await repeated).toBeNull();

  // the line ends with the sign-in that opened it
  await backend.request("POST", AUTH.LOGOUT, { token: ada.token });
  // Reads on until the stream closes; if logging out left the line open, this would hang.
  while (!(await anew.read()).done);
  await expect(ask()).rejects.toMatchObject({ code: "DEVICE_OFFLINE" });
});

it("asks the device of a workspace what lies in its folder, for nobody but its owner", async () => {
  const [ada, bob] = [await backend.signUp(), await backend.signUp()];
  const { id, organization_id, device_id, working_dir } = await backend.createWorkspace(ada);
  const question = { action: "fs.list_dir", params: { path: working_dir } };
  const ask = (person: TestPerson, timeout_seconds = 15) =>
    backend.request("POST", DEVICE.QUERY, {
      token: person.token,
      body: { space_id: id, timeout_seconds, ...question },
    });

  expect(await ask(bob)).toMatchObject({ success: false, code: "PERMISSION_DENIED" });
  expect(await ask(ada)).toMatchObject({ success: false, code: "DEVICE_RUNTIME_OFFLINE" });

  const line = read(await open(ada, device_id!));
  await line.read();
  const answered = ask(ada);
  const order = await nextOrder(line);
  expect(order).toMatchObject({
    kind: "folder.query",
    input: { ...question, organization_id, working_dir },
  });
  await reply(ada, device_id!, order.id, { answer: { entries: [], truncated: false } });
  expect(await answered).toMatchObject({ success: true, data: { entries: [], truncated: false } });

  const refused = ask(ada);
  await reply(ada, device_id!, (await nextOrder(line)).id, { code: "PATH_DENIED", message: "No." });
  expect(await refused).toMatchObject({ success: false, code: "PATH_DENIED" });
  // 0.001 seconds is above the schema's lower bound and comes to a 1 ms limit, which runs out as
  // nobody answers.
  expect(await ask(ada, 0.001)).toMatchObject({ success: false, code: "TASK_TIMEOUT" });
});
