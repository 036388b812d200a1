import { Window } from "happy-dom";
import { vi } from "vitest";
import { COLLAB_PATH, type CollabKind } from "#protocol/collab.ts";
import type { ApiProxyRequest } from "#protocol/host/http.ts";
import type { TestBackend, TestPerson } from "../backend/testing.ts";

/** Behind an address of the shared documents: this way belongs to somebody else, and nothing cuts it. */
export const OF_OTHERS = "?others";

const DOM = [
  ["document", "localStorage", "sessionStorage", "matchMedia", "getComputedStyle", "getSelection"],
  [
    "Node",
    "NodeFilter",
    "Element",
    "HTMLElement",
    "MutationObserver",
    "DOMParser",
    "innerHeight",
    "innerWidth",
  ],
  ["addEventListener", "removeEventListener", "requestAnimationFrame", "cancelAnimationFrame"],
].flat();

/** Lets the pages' modules run in a test beside a real backend, with this as their host. Import them afterwards. */
export function stubWindow(backend: TestBackend, host: object): void {
  const dom = new Window();
  const tell = dom.dispatchEvent.bind(dom);
  const socketBase = backend.url.replace("http", "ws");
  Object.assign(dom, {
    __norvaneEnvironment: {
      BUILD_API_BASE_URL: `${backend.url}/api`,
      BUILD_WS_BASE_URL: socketBase,
      BUILD_COLLAB_WS_BASE: socketBase,
    },
    // the sockets need Node's own events, which this window doesn't know
    dispatchEvent: (event: { type: string }) =>
      tell(event instanceof dom.Event ? event : new dom.Event(event.type)),
    Norvane: host,
  });
  for (const name of DOM) vi.stubGlobal(name, dom[name as keyof Window]);
  vi.stubGlobal("window", dom);
}

/** Brings a request of the pages to the backend, as the host does. */
export async function carry(backend: TestBackend, { method, url, headers, body }: ApiProxyRequest) {
  const path = url.slice(`${backend.url}/api`.length);
  const { status, ...data } = await backend.request(method, path, {
    headers,
    body: body && JSON.parse(body),
  });
  return { status, headers: {}, data };
}

/** Such a window whose way to the shared documents of one kind can be cut, while everything else goes on. */
export function openTestWindow(backend: TestBackend, kind: CollabKind) {
  const wire = { isCut: false, isDead: false, sockets: new Set<WebSocket>() };
  let person: TestPerson;

  class CuttableSocket extends WebSocket {
    constructor(url: string | URL, protocols?: string | string[]) {
      const isOwn = String(url).includes(COLLAB_PATH[kind]) && !String(url).includes(OF_OTHERS);
      super(isOwn && wire.isCut ? "ws://127.0.0.1:9" : url, protocols);
      if (isOwn) wire.sockets.add(this);
    }
  }

  stubWindow(backend, {
    async apiRequest(request: ApiProxyRequest) {
      if (wire.isDead) throw new Error("no way to the server");
      return carry(backend, request);
    },
    auth: { getAccessToken: async () => ({ success: true, token: person.token }) },
  });
  vi.stubGlobal("WebSocket", CuttableSocket);

  return {
    async signIn(next: TestPerson, organizationId: string) {
      person = next;
      const { fillAccountsPort } = await import("#src/services/accountsPort.ts");
      const { useAuthStore } = await import("#src/accounts/authStore.ts");
      const { apiService } = await import("#src/services/api.ts");
      const { reconnectGateway } = await import("#src/realtime/gateway.ts");
      fillAccountsPort({ organizationId: () => organizationId });
      useAuthStore.setState({ user: next.user });
      apiService.setAuthToken(next.token);
      reconnectGateway();
    },
    cut() {
      wire.isCut = true;
      for (const socket of wire.sockets) socket.close();
      wire.sockets.clear();
    },
    /** Cuts the window off: nor do requests arrive any more. */
    kill: () => void (wire.isDead = true),
    mend: () => void (wire.isCut = wire.isDead = false),
  };
}
