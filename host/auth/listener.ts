import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { type Language, languageFrom } from "#protocol/language.ts";
import { HostFailure } from "../core/failure.ts";

export interface AuthorizationListener {
  /** The address to which the service sends the person's browser with its answer. */
  address: string;
  /** What goes along, and must come back: nobody else's answer counts. */
  state: string;
  /** The service's answer. Fails when the time is over or the signal says so. */
  answer: Promise<URLSearchParams>;
  close(): void;
}

interface ListenOptions {
  within: number;
  signal?: AbortSignal | undefined;
  /** A service may know an earlier one; another program may have it by now. */
  port?: number | undefined;
}

/** Waits on this computer for the one answer of a service at which the person signs in with their own browser. */
export async function listenForAuthorization({
  within,
  signal,
  port = 0,
}: ListenOptions): Promise<AuthorizationListener> {
  const state = randomBytes(24).toString("base64url");
  const answer = Promise.withResolvers<URLSearchParams>();
  // whoever gives up before it comes doesn't wait for it
  answer.promise.catch(() => undefined);
  const server = createServer((request, response) => {
    const url = URL.parse(request.url ?? "", "http://127.0.0.1");
    const isAnswer = url?.pathname === "/callback" && url.searchParams.get("state") === state;
    const isYes = isAnswer && url.searchParams.has("code");
    const language = languageFrom(request.headers["accept-language"]);
    response.writeHead(isAnswer ? 200 : 404, {
      "Content-Type": "text/html; charset=utf-8",
      "Content-Security-Policy": "default-src 'none'; style-src 'unsafe-inline'; frame-ancestors 'none'",
      "Cache-Control": "no-store",
      // the address holds the answer
      "Referrer-Policy": "no-referrer",
      Connection: "close",
    });
    response.end(isAnswer ? pageFor(language, isYes ? "done" : "refused") : "");
    if (isAnswer) answer.resolve(url.searchParams);
  });
  const listen = async (wanted: number) => {
    server.listen(wanted, "127.0.0.1");
    await once(server, "listening");
  };
  await listen(port).catch(() => listen(0));

  const end = AbortSignal.any([AbortSignal.timeout(within), ...(signal ? [signal] : [])]);
  const giveUp = () =>
    answer.reject(
      signal?.aborted
        ? new HostFailure("AUTHORIZATION_CANCELLED", "The person has stopped the authorization.")
        : new HostFailure("AUTHORIZATION_TIMEOUT", "授权超时，请重试"),
    );
  if (end.aborted) giveUp();
  end.addEventListener("abort", giveUp, { once: true });
  const close = () => {
    server.close();
    server.closeIdleConnections();
  };
  answer.promise.then(close, close);
  const { port: found } = server.address() as AddressInfo;
  return { address: `http://127.0.0.1:${found}/callback`, state, answer: answer.promise, close };
}

const TEXTS: Record<Language, Record<"done" | "refused", [title: string, next: string]>> = {
  "zh-CN": {
    done: ["已授权", "可以关闭此页面，回到 Norvane。"],
    refused: ["未授权", "可以关闭此页面，在 Norvane 中重试。"],
  },
  "zh-TW": {
    done: ["已授權", "可以關閉此頁面，回到 Norvane。"],
    refused: ["未授權", "可以關閉此頁面，在 Norvane 中重試。"],
  },
  en: {
    done: ["Authorized", "You can close this page and go back to Norvane."],
    refused: ["Not authorized", "You can close this page and try again in Norvane."],
  },
  ja: {
    done: ["認証しました", "このページを閉じて Norvane に戻ってください。"],
    refused: ["認証されませんでした", "このページを閉じて、Norvane でもう一度お試しください。"],
  },
  ko: {
    done: ["승인되었습니다", "이 페이지를 닫고 Norvane으로 돌아가세요."],
    refused: ["승인되지 않았습니다", "이 페이지를 닫고 Norvane에서 다시 시도하세요."],
  },
  de: {
    done: ["Zugriff erlaubt", "Sie können diese Seite schließen und zu Norvane zurückkehren."],
    refused: [
      "Zugriff nicht erlaubt",
      "Sie können diese Seite schließen und es in Norvane noch einmal versuchen.",
    ],
  },
  fr: {
    done: ["Accès autorisé", "Vous pouvez fermer cette page et revenir à Norvane."],
    refused: ["Accès non autorisé", "Vous pouvez fermer cette page et réessayer dans Norvane."],
  },
  es: {
    done: ["Acceso autorizado", "Puede cerrar esta página y volver a Norvane."],
    refused: ["Acceso no autorizado", "Puede cerrar esta página y volver a intentarlo en Norvane."],
  },
};

const STYLE =
  ":root{color-scheme:light dark;font:15px/1.6 system-ui,sans-serif}body{max-width:32em;margin:20vh auto 0;padding:0 24px}h1{font-size:20px}";

function pageFor(language: Language, outcome: "done" | "refused"): string {
  const [title, next] = TEXTS[language][outcome];
  return (
    `<!doctype html><html lang="${language}"><meta charset="utf-8"><title>Norvane</title>` +
    `<style>${STYLE}</style><h1>${title}</h1><p>${next}</p></html>`
  );
}
