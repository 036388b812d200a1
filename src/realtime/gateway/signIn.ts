import type { GatewayPayload } from "#protocol/gateway.ts";
import { createLogger } from "#src/services/log.ts";
import { isRecord, strings, text } from "#src/bridge/values.ts";
import type { GatewayAuthContext, GatewayClientOptions } from "./types.ts";

const log = createLogger("WsGatewayClient");

/** As whom the client is signed in, and what the server has said about it. */
export class SignIn {
  /** The identity as the owner gave it: what a new connection signs in with. */
  given: GatewayAuthContext | undefined;
  /** The identity with what the server has said since. */
  context: GatewayAuthContext | undefined;
  /** The identity as whom the current connection asked to be let in. */
  presented: GatewayAuthContext | undefined;
  /** The place among the events at which the window began to load. */
  loadingSince: string | undefined;
  /** Whether the sign-in was refused for good: the same one would be refused again. */
  failed = false;
  private readonly options: () => GatewayClientOptions;

  constructor(options: () => GatewayClientOptions) {
    this.options = options;
  }

  /** Asks the owner who is signed in now. */
  update(): void {
    const current = this.options().getAuth();
    if (current) this.adopt(current);
    else this.context = this.given = undefined;
  }

  /** "unavailable" says that it couldn't be found out, which is worth another try. */
  async renew(): Promise<"renewed" | "refused" | "unavailable"> {
    try {
      const fresh = await this.options().refreshAuth?.();
      if (!fresh) return "refused";
      this.adopt(fresh);
      return "renewed";
    } catch {
      return "unavailable";
    }
  }

  /** Somebody else, or another organisation, since the server was asked: its refusal is not about them. */
  get hasMovedOn(): boolean {
    return !isSame(this.given, this.presented);
  }

  /** Whether there is another token than the one that the server was shown. */
  get isRenewed(): boolean {
    return this.given !== undefined && this.given.token !== this.presented?.token;
  }

  forget(): void {
    this.context = this.given = this.presented = undefined;
    this.failed = false;
  }

  applyAuthOk({ organization_ids, organization_id, loading_since }: GatewayPayload): void {
    this.loadingSince = text(loading_since);
    if (!this.context) return;
    if (Array.isArray(organization_ids)) this.setOrganizationIds(organization_ids);
    if (typeof organization_id === "string" && organization_id) this.context.organizationId = organization_id;
  }

  applyMembershipChange(payload: unknown): void {
    if (!this.context || !isRecord(payload)) return;
    const { all_ids, primary_id, reason } = payload;
    if (Array.isArray(all_ids)) this.setOrganizationIds(all_ids);
    if (typeof primary_id === "string" && primary_id) this.context.organizationId = primary_id;
    else if (primary_id === null) delete this.context.organizationId;
    log.info("organization membership changed", {
      added: strings(payload["added"]),
      removed: strings(payload["removed"]),
      all_ids: this.context.organizationIds ?? [],
      primary_id: this.context.organizationId ?? null,
      pruned_topics_count: strings(payload["pruned_topics"]).length,
      ...(typeof reason === "string" && reason && { reason }),
    });
  }

  private adopt(next: GatewayAuthContext): void {
    if (!isSame(next, this.given)) this.failed = false;
    this.given = next;
    this.context = { ...this.context, ...next };
  }

  private setOrganizationIds(ids: unknown[]): void {
    if (!this.context) return;
    this.context.organizationIds = strings(ids);
    this.options().onOrganizationsChange?.(this.context.organizationIds);
  }
}

function isSame(one: GatewayAuthContext | undefined, other: GatewayAuthContext | undefined): boolean {
  return one?.token === other?.token && one?.organizationId === other?.organizationId;
}
