import type { Connection, Document } from "@hocuspocus/server";
import {
  COLLAB_CLOSE_TEXTS,
  COLLAB_MESSAGE,
  COLLAB_TOKEN_REJECTED,
  CollabCloseCode,
  type CollabCloseName,
  forceCloseMessage,
} from "#protocol/collab.ts";
import type { Backend } from "../core/backend.ts";
import type { CollabRight } from "../core/collaborationDesk.ts";
import { textIn } from "../core/failure.ts";
import type { Identity, TokenHolder } from "../core/session.ts";
import { isoTime } from "../core/time.ts";
import { RENEWAL_TIME } from "./limits.ts";

/** Somebody who has a document open. */
export interface Visitor extends TokenHolder {
  language: string;
  /** Set once they were asked for a renewed token: when the connection ends without one. */
  renewBy?: number | undefined;
}

export type Visit = Connection<Visitor>;

export const visitsOf = (document: Document) => document.getConnections() as Visit[];

export const tell = (visit: Visit, message: object) => visit.sendStateless(JSON.stringify(message));

/** Lets people in, and keeps their visits to what their token and their rights allow as time goes on. */
export function createReception(
  { sessions, now }: Backend,
  judge: (who: Identity, documentName: string) => CollabRight,
) {
  return {
    admit(token: string, documentName: string, language: string): { visitor: Visitor; readOnly: boolean } {
      const holder = sessions.findHolder(token);
      if (!holder) throw new Refusal("token rejected");
      const right = judge(holder.who, documentName);
      if (right !== "write" && right !== "read") throw refusal(right, language);
      return { visitor: { language, ...holder }, readOnly: right === "read" };
    },

    refusal,

    /** Pages answer with the token they have, which may be the old one; only one that lasts longer counts. */
    renew({ context }: Visit, text: string) {
      const renewed = sessions.findHolder(readToken(text));
      if (renewed?.who.userId !== context.who.userId || renewed.until <= context.until) return;
      Object.assign(context, renewed, { renewBy: undefined });
    },

    review(visit: Visit) {
      reviewToken(visit);
      reviewRight(visit);
    },

    end,
  };

  function reviewToken(visit: Visit) {
    const { context, webSocket } = visit;
    if (context.renewBy === undefined) {
      if (context.until - RENEWAL_TIME > now()) return;
      context.renewBy = now() + RENEWAL_TIME;
      tell(visit, { type: COLLAB_MESSAGE.TOKEN_REFRESH_REQUIRED });
    } else if (context.renewBy <= now()) webSocket.close(COLLAB_TOKEN_REJECTED, "token expired");
  }

  function reviewRight(visit: Visit) {
    const right = judge(visit.context.who, visit.document.name);
    if (right === "read" && !visit.readOnly) {
      visit.readOnly = true;
      tell(visit, { type: COLLAB_MESSAGE.PERMISSION_DOWNGRADE });
    } else if (right === "write" && visit.readOnly) {
      // the page learns what it may do now when it comes back
      visit.webSocket.close(1012, "permissions changed");
    } else if (right !== "read" && right !== "write") {
      end(visit, right === "PERMISSION_DENIED" ? "PERMISSION_CHANGED" : right);
    }
  }

  /** Closes the document for this person, who is told why. */
  function end(visit: Visit, name: CollabCloseName) {
    tell(visit, closing(name, visit.context.language));
    visit.webSocket.close(CollabCloseCode[name], name.toLowerCase());
  }

  function refusal(name: CollabCloseName, language: string) {
    return new Refusal(JSON.stringify(closing(name, language)));
  }

  function closing(name: CollabCloseName, language: string) {
    return forceCloseMessage(name, textIn(language, COLLAB_CLOSE_TEXTS[name]), isoTime(now()));
  }
}

/** Reaches the page as the reason. Without a message of its own, it stays out of the error log. */
class Refusal extends Error {
  readonly reason: string;
  constructor(reason: string) {
    super();
    this.reason = reason;
  }
}

function readToken(text: string): string {
  try {
    const message = JSON.parse(text) as { type?: unknown; token?: unknown } | null;
    const isRenewal = message?.type === COLLAB_MESSAGE.TOKEN_REFRESH && typeof message.token === "string";
    return isRenewal ? (message.token as string) : "";
  } catch {
    return "";
  }
}
