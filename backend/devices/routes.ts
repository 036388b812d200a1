import { randomUUID } from "node:crypto";
import type { Context } from "hono";
import { z } from "zod";
import {
  DEVICE,
  DEVICE_CONTROL_LIST,
  DEVICE_HEARTBEAT_SECONDS,
  type DeviceList,
  type InstallToken,
  type RegisteredDevice,
} from "#protocol/api/device.ts";
import { accountUserOf, createUsers } from "../accounts/users.ts";
import type { BackendPart } from "../core/backend.ts";
import { answer, pathId, readBody, readQuery, route } from "../core/http.ts";
import { hashOfToken, randomToken } from "../core/secrets.ts";
import { MINUTE, SECOND, isoTime } from "../core/time.ts";
import { requireRole } from "../organizations/rights.ts";
import { deviceFailure } from "./failures.ts";
import { openLines } from "./line.ts";
import { createPresence } from "./presence.ts";
import { accountDeviceOf, deviceRecordOf, findDevice, type DeviceRow } from "./records.ts";
import { DEVICE_MIGRATIONS } from "./schema.ts";

const fingerprint = z.string().min(1).max(200);
const name = z.string().trim().min(1).max(100);
const capabilities = z.array(z.string().max(100)).max(200);
const info = z.record(z.string(), z.unknown());

const requests = {
  register: z.object({
    install_token: z.string().optional(),
    fingerprint,
    name,
    device_type: z.enum(["desktop", "daemon", "mobile", "iot", "sandbox"]),
    organization_id: z.string().optional(),
    os_info: info,
    capabilities,
    app_version: z.string().max(50),
  }),
  heartbeat: z.object({ fingerprint, capabilities: capabilities.optional(), system_info: info.optional() }),
  offline: z.object({ fingerprint, _token: z.string().optional() }),
  list: z.object({ organization_id: z.string().optional() }),
  update: z.object({
    name: name.optional(),
    role: z.enum(["control", "data"]).optional(),
    capabilities: capabilities.optional(),
  }),
  installToken: z.object({
    organization_id: z.string(),
    device_name: name,
    expires_minutes: z
      .number()
      .int()
      .min(1)
      .max(24 * 60),
  }),
};

type Registration = z.infer<typeof requests.register>;

/** The installations on which people work. */
export const devices: BackendPart = (backend) => {
  const { api, db, sessions, now } = backend;
  db.migrate("devices", DEVICE_MIGRATIONS);
  const presence = createPresence(backend);
  const users = createUsers(backend);
  const endLines = openLines(backend);

  api.post(DEVICE.REGISTER, async (c) => {
    const request = await readBody(c, requests.register);
    if (request.install_token)
      return answer<typeof DEVICE.REGISTER>(c, registerByToken(request, request.install_token));
    const { userId, sessionId } = sessions.signedIn(c.req);
    if (request.organization_id) requireRole(backend, request.organization_id, userId);
    const device = register(userId, request);
    sessions.bindDevice(sessionId, device.id);
    return answer<typeof DEVICE.REGISTER>(c, device);
  });

  api.post(DEVICE.HEARTBEAT, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const beat = await readBody(c, requests.heartbeat);
    const device = ownDevice(userId, { fingerprint: beat.fingerprint });
    const osInfo = { ...deviceRecordOf(device).os_info, ...beat.system_info };
    db.run`UPDATE devices SET os_info = ${JSON.stringify(osInfo)},
      capabilities = ${beat.capabilities ? JSON.stringify(beat.capabilities) : device.capabilities}
      WHERE id = ${device.id}`;
    presence.seen(device.id);
    return answer<typeof DEVICE.HEARTBEAT>(c);
  });

  api.post(DEVICE.OFFLINE, async (c) => {
    const { fingerprint, _token } = await readBody(c, requests.offline);
    const sender = _token ? { header: () => `Bearer ${_token}` } : c.req;
    const { userId } = sessions.signedIn(sender);
    presence.set(ownDevice(userId, { fingerprint }).id, "offline");
    return answer<typeof DEVICE.OFFLINE>(c);
  });

  api.get(DEVICE.LIST, (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { organization_id: organizationId = null } = readQuery(c, requests.list);
    const found = devicesOf(userId).filter(
      (device) => !organizationId || !device.organization_id || device.organization_id === organizationId,
    );
    return answer<typeof DEVICE.LIST>(c, {
      devices: found.map(deviceRecordOf),
      total: found.length,
    } satisfies DeviceList);
  });

  api.get(DEVICE_CONTROL_LIST, (c) => {
    const { userId } = sessions.signedIn(c.req);
    const shown = devicesOf(userId).filter((device) => device.device_type !== "iot");
    return answer<typeof DEVICE_CONTROL_LIST>(c, { items: shown.map(accountDeviceOf) });
  });

  api.patch(route(DEVICE.UPDATE, "id"), async (c) => {
    const device = askedDevice(c);
    const changes = await readBody(c, requests.update);
    const { name, role, capabilities } = { ...deviceRecordOf(device), ...changes };
    db.run`UPDATE devices SET name = ${name}, role = ${role}, capabilities = ${JSON.stringify(capabilities)},
      updated_at = ${isoTime(now())} WHERE id = ${device.id}`;
    presence.publish(device.id);
    return answer<typeof DEVICE.UPDATE>(c, deviceRecordOf(ownDevice(device.user_id, { id: device.id })));
  });

  api.delete(route(DEVICE.DELETE, "id"), (c) => {
    const { id } = askedDevice(c);
    presence.set(id, "offline");
    // first, as they are found by the device
    sessions.revokeOnDevice(id);
    db.run`DELETE FROM devices WHERE id = ${id}`;
    return answer<typeof DEVICE.DELETE>(c);
  });

  api.post(DEVICE.INSTALL_TOKEN, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { organization_id, device_name, expires_minutes } = await readBody(c, requests.installToken);
    requireRole(backend, organization_id, userId, "editor");
    const [token, expires_at] = [randomToken(), isoTime(now() + expires_minutes * MINUTE)];
    db.run`DELETE FROM install_tokens WHERE expires_at < ${isoTime(now())}`;
    db.run`INSERT INTO install_tokens (hash, user_id, organization_id, device_name, expires_at)
      VALUES (${hashOfToken(token)}, ${userId}, ${organization_id}, ${device_name}, ${expires_at})`;
    return answer<typeof DEVICE.INSTALL_TOKEN>(c, {
      token,
      organization_id,
      device_name,
      expires_at,
    } satisfies InstallToken);
  });

  sessions.onRevokedAll((userId) => void db.run`DELETE FROM install_tokens WHERE user_id = ${userId}`);
  const stopHearing = sessions.onRevoked(({ deviceId }) => deviceId && presence.set(deviceId, "offline"));
  const expiry = setInterval(presence.expire, DEVICE_HEARTBEAT_SECONDS * SECOND);
  return () => {
    stopHearing();
    endLines();
    clearInterval(expiry);
    presence.close();
  };

  function register(userId: string, request: Registration): RegisteredDevice {
    const { fingerprint, device_type, app_version } = request;
    const time = isoTime(now());
    const role = device_type === "mobile" || device_type === "iot" ? "data" : "control";
    // a device that comes back keeps the name it was given
    db.run`INSERT INTO devices (id, user_id, organization_id, name, device_type, role, fingerprint, os_info,
        capabilities, app_version, status, connected_at, last_seen_at, created_at, updated_at)
      VALUES (${randomUUID()}, ${userId}, ${request.organization_id ?? null}, ${request.name}, ${device_type},
        ${role}, ${fingerprint}, ${JSON.stringify(request.os_info)}, ${JSON.stringify(request.capabilities)},
        ${app_version}, 'offline', ${time}, ${time}, ${time}, ${time})
      ON CONFLICT (user_id, fingerprint) DO UPDATE SET organization_id = excluded.organization_id,
        os_info = excluded.os_info, capabilities = excluded.capabilities, app_version = excluded.app_version`;
    presence.seen(ownDevice(userId, { fingerprint }).id);
    return deviceRecordOf(ownDevice(userId, { fingerprint }));
  }

  function registerByToken(request: Registration, token: string): RegisteredDevice {
    return db.transaction(() => {
      const grant = db.get<{ user_id: string; organization_id: string; device_name: string }>`
        DELETE FROM install_tokens WHERE hash = ${hashOfToken(token)} AND expires_at > ${isoTime(now())}
        RETURNING *`;
      if (!grant) throw deviceFailure("INSTALL_TOKEN_INVALID");
      const { user_id: userId, organization_id, device_name } = grant;
      requireRole(backend, organization_id, userId);
      const device = register(userId, { ...request, organization_id, name: device_name });
      const tokens = sessions.open(userId, { remember: true, deviceId: device.id });
      return { ...device, session: { ...tokens, user: accountUserOf(users.get(userId)) } };
    });
  }

  function devicesOf(userId: string): DeviceRow[] {
    presence.expire();
    return db.all<DeviceRow>`SELECT * FROM devices WHERE user_id = ${userId} ORDER BY created_at`;
  }

  function askedDevice(c: Context): DeviceRow {
    return ownDevice(sessions.signedIn(c.req).userId, { id: pathId(c, "id") });
  }

  function ownDevice(userId: string, name: { id: string } | { fingerprint: string }): DeviceRow {
    const device = findDevice(db, userId, name);
    if (!device) throw deviceFailure("DEVICE_NOT_FOUND");
    return device;
  }
};
