import { randomUUID } from "node:crypto";
import { z } from "zod";
import { DEVICE, type DeviceOrder, type DeviceOrders, type OrderKind } from "#protocol/api/device.ts";
import type { Backend } from "../core/backend.ts";
import { answerWithEvents } from "../core/eventStream.ts";
import { ApiFailure, failure } from "../core/failure.ts";
import { answer, pathId, readBody, route } from "../core/http.ts";
import { deviceFailure } from "./failures.ts";

/** What an order reads or finds may be long. */
const MAX_ANSWER_BYTES = 32 * 1024 * 1024;

const orderAnswer = z.union([
  z.object({ code: z.string().max(100), message: z.string().max(2_000) }),
  z.object({ answer: z.unknown() }),
]);

interface Line {
  userId: string;
  sessionId: string;
  send: (order: DeviceOrder) => void;
  end: () => void;
}

interface OpenOrder {
  deviceId: string;
  order: DeviceOrder;
  resolve: (answer: unknown) => void;
  reject: (error: Error) => void;
}

interface Lines {
  byDevice: Map<string, Line>;
  orders: Map<string, OpenOrder>;
}

const linesOf = new WeakMap<Backend, Lines>();

interface Device {
  userId: string;
  deviceId: string;
}

/**
 * Has a person's device do something. Only its host knows what may happen there: it judges the order by its own rules,
 * and its refusal comes back as a failure. Fails at once while the device doesn't listen.
 */
export async function askDevice<Kind extends OrderKind>(
  backend: Backend,
  { userId, deviceId }: Device,
  kind: Kind,
  input: DeviceOrders[Kind]["input"],
  { within }: { within: number },
): Promise<DeviceOrders[Kind]["answer"]> {
  const { byDevice, orders } = linesOf.get(backend)!;
  const line = byDevice.get(deviceId);
  if (line?.userId !== userId) throw deviceFailure("DEVICE_OFFLINE");
  const order: DeviceOrder = { id: randomUUID(), kind, input };
  const { promise, resolve, reject } = Promise.withResolvers<unknown>();
  orders.set(order.id, { deviceId, order, resolve, reject });
  const limit = setTimeout(() => reject(deviceFailure("TASK_TIMEOUT")), within);
  line.send(order);
  try {
    return (await promise) as DeviceOrders[Kind]["answer"];
  } finally {
    clearTimeout(limit);
    orders.delete(order.id);
  }
}

/** Whether the device would hear an order now. */
export const isOnLine = (backend: Backend, { userId, deviceId }: Device): boolean =>
  linesOf.get(backend)!.byDevice.get(deviceId)?.userId === userId;

/** The line that each host holds open for whoever is signed in there. Answers the function that ends them all. */
export function openLines(backend: Backend): () => void {
  const { api, hooks, sessions } = backend;
  const byDevice = new Map<string, Line>();
  const orders = new Map<string, OpenOrder>();
  linesOf.set(backend, { byDevice, orders });

  api.get(route(DEVICE.ORDERS, "id"), (c) => {
    const deviceId = pathId(c, "id");
    const { userId, sessionId, deviceId: own } = sessions.signedIn(c.req);
    if (own !== deviceId) throw failure("PERMISSION_DENIED");
    return answerWithEvents<DeviceOrder>(c, ({ send, end }) => {
      const line: Line = { userId, sessionId, send, end };
      // of a host that has started anew, or woken up
      byDevice.get(deviceId)?.end();
      byDevice.set(deviceId, line);
      // what went into the old line may never have arrived; the host does it once
      for (const open of orders.values()) if (open.deviceId === deviceId) send(open.order);
      hooks.run("deviceOnLine", { userId, deviceId });
      return () => {
        if (byDevice.get(deviceId) === line) byDevice.delete(deviceId);
      };
    });
  });

  api.post(route(DEVICE.ANSWER_ORDER, "id", "orderId"), async (c) => {
    const { deviceId } = sessions.signedIn(c.req);
    if (deviceId !== pathId(c, "id")) throw failure("PERMISSION_DENIED");
    const given = await readBody(c, orderAnswer, MAX_ANSWER_BYTES);
    const order = orders.get(pathId(c, "orderId"));
    // whoever asked may have given up
    if (order?.deviceId === deviceId) {
      if ("code" in given) order.reject(refusalOf(given));
      else order.resolve(given.answer);
    }
    return answer<typeof DEVICE.ANSWER_ORDER>(c);
  });

  const stopHearing = sessions.onRevoked(({ sessionId }) => {
    for (const line of byDevice.values()) if (line.sessionId === sessionId) line.end();
  });
  return () => {
    stopHearing();
    for (const line of byDevice.values()) line.end();
    for (const order of orders.values()) order.reject(deviceFailure("DEVICE_OFFLINE"));
  };
}

const refusalOf = ({ code, message }: { code: string; message: string }) =>
  new ApiFailure(code, { status: 409, zh: message, en: message });
