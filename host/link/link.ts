import {
  DEVICE,
  type DeviceOrder,
  type DeviceOrders,
  type OrderAnswer,
  type OrderKind,
} from "#protocol/api/device.ts";
import type { AuthChange } from "#protocol/host/auth.ts";
import type { DeviceIdentity } from "#protocol/host/desktop.ts";
import { errorCode, HostFailure, messageOf } from "../core/failure.ts";
import type { Log } from "../core/log.ts";
import { followEvents } from "../requests/eventStream.ts";
import type { OwnRequests } from "../requests/ownRequests.ts";

/** Does an order in the name of `userId`, who is signed in here. What it throws reaches whoever asked. */
type Answerer<Kind extends OrderKind> = (
  input: DeviceOrders[Kind]["input"],
  userId: string,
) => Promise<DeviceOrders[Kind]["answer"]>;

interface LinkOptions {
  requests: OwnRequests;
  accountId: () => Promise<string>;
  identity: () => Promise<DeviceIdentity>;
  log: Log;
}

const MOST_KNOWN = 100;

export type Link = ReturnType<typeof createLink>;

/**
 * The line by which the backend asks this device for something, in the name of whoever is signed in here. An order is a
 * wish and no right: whoever answers it judges it by the folders, modes and limits of this computer.
 */
export function createLink({ requests, accountId, identity, log }: LinkOptions) {
  /** Orders that were answered: they come again when the line was cut, and each is done once. */
  const done = new Map<string, Promise<OrderAnswer>>();
  const answerers = new Map<OrderKind, (input: never, userId: string) => Promise<unknown>>();
  let line: { userId: string; end: () => void } | undefined;
  let isClosed = false;

  return {
    on<Kind extends OrderKind>(kind: Kind, answer: Answerer<Kind>) {
      answerers.set(kind, answer);
    },

    /** Opens the line, once everybody who answers orders is there. */
    async open() {
      connect(await accountId());
    },

    followAccount(change: AuthChange) {
      if (change.kind !== "refreshed") connect(change.kind === "signed-in" ? (change.user?.id ?? "") : "");
    },

    close() {
      isClosed = true;
      line?.end();
    },
  };

  function connect(userId: string) {
    if (isClosed || line?.userId === userId) return;
    line?.end();
    line = userId ? { userId, end: follow(userId) } : undefined;
  }

  function follow(userId: string): () => void {
    let deviceId = "";
    return followEvents<DeviceOrder>({
      async open(signal) {
        deviceId = await findDevice(userId, signal);
        return requests.send(userId, DEVICE.ORDERS(deviceId), {
          method: "GET",
          headers: { accept: "text/event-stream" },
          signal,
        });
      },
      onEvent: (order) => void perform(order, userId, deviceId),
      onTrouble: (problem) => log.write("info", "link", `nobody can ask this device: ${problem}`),
    });
  }

  /** A window registers this installation after its person has signed in. */
  async function findDevice(userId: string, signal: AbortSignal): Promise<string> {
    const [{ fingerprint }, { devices }] = await Promise.all([
      identity(),
      requests.call(userId, DEVICE.LIST, { method: "GET", signal }),
    ]);
    const own = devices.find((device) => device.fingerprint === fingerprint);
    if (!own) throw new Error("This device is not registered yet.");
    return own.id;
  }

  async function perform({ id, kind, input }: DeviceOrder, userId: string, deviceId: string) {
    const answer = done.get(id) ?? answerTo(kind, input, userId);
    done.set(id, answer);
    if (done.size > MOST_KNOWN) done.delete(done.keys().next().value!);
    const body = await answer;
    await requests
      .call(userId, DEVICE.ANSWER_ORDER(deviceId, id), { method: "POST", body })
      .catch((error) => log.write("warn", "link", `an answer is lost: ${messageOf(error)}`, { kind }));
  }

  async function answerTo(kind: OrderKind, input: unknown, userId: string): Promise<OrderAnswer> {
    try {
      const answer = answerers.get(kind);
      if (!answer) throw new HostFailure("UNKNOWN_ORDER", "This device runs another version of Norvane.");
      return { answer: (await answer(input as never, userId)) ?? null };
    } catch (error) {
      log.write("info", "link", `an order is refused: ${messageOf(error)}`, { kind });
      return { code: errorCode(error) ?? "INTERNAL_ERROR", message: messageOf(error) };
    }
  }
}
