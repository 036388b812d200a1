import type { IncomingMessage, ServerResponse } from "node:http";
import { type Language, languageFrom } from "#protocol/language.ts";

interface Texts {
  title: string;
  reason: string;
  wayOut: string;
}

const TEXTS: Record<Language, Texts> = {
  "zh-CN": {
    title: "此地址已失效",
    reason: "Norvane 的地址只能使用一次，并且只对打开它的浏览器有效。",
    wayOut: "要获取新地址，请再次启动 Norvane：",
  },
  "zh-TW": {
    title: "此網址已失效",
    reason: "Norvane 的網址只能使用一次，而且只對開啟它的瀏覽器有效。",
    wayOut: "要取得新網址，請再次啟動 Norvane：",
  },
  en: {
    title: "This address no longer works",
    reason: "An address of Norvane works once, and only in the browser that opened it.",
    wayOut: "To get a new one, start Norvane again:",
  },
  ja: {
    title: "このアドレスは使えなくなりました",
    reason: "Norvane のアドレスは一度だけ、開いたブラウザでのみ有効です。",
    wayOut: "新しいアドレスを取得するには、Norvane をもう一度起動してください：",
  },
  ko: {
    title: "이 주소는 더 이상 사용할 수 없습니다",
    reason: "Norvane 주소는 한 번만, 그 주소를 연 브라우저에서만 사용할 수 있습니다.",
    wayOut: "새 주소를 받으려면 Norvane을 다시 시작하세요.",
  },
  de: {
    title: "Diese Adresse gilt nicht mehr",
    reason: "Eine Adresse von Norvane gilt einmal, und nur in dem Browser, der sie geöffnet hat.",
    wayOut: "Eine neue erhalten Sie, wenn Sie Norvane noch einmal starten:",
  },
  fr: {
    title: "Cette adresse n’est plus valable",
    reason: "Une adresse de Norvane ne sert qu’une fois, et seulement dans le navigateur qui l’a ouverte.",
    wayOut: "Pour en obtenir une nouvelle, lancez Norvane encore une fois\u00a0:",
  },
  es: {
    title: "Esta dirección ya no es válida",
    reason: "Una dirección de Norvane sirve una sola vez y solo en el navegador que la abrió.",
    wayOut: "Para obtener una nueva, inicie Norvane otra vez:",
  },
};

const STYLE = `
  :root { color-scheme: light dark; font: 15px/1.6 system-ui, sans-serif; }
  body { max-width: 32em; margin: 20vh auto 0; padding: 0 24px; }
  h1 { font-size: 20px; }
  h1, p { text-wrap: balance; word-break: auto-phrase; }
`;

/** Tells a browser that may not open the pages why, in the reader's language, and what to do. */
export function sendRefusalPage(request: IncomingMessage, response: ServerResponse) {
  const language = languageFrom(request.headers["accept-language"]);
  const { title, reason, wayOut } = TEXTS[language];
  response.writeHead(403, {
    "Content-Type": "text/html; charset=utf-8",
    "Content-Security-Policy": "default-src 'none'; style-src 'unsafe-inline'; frame-ancestors 'none'",
    "Cache-Control": "no-store",
  });
  response.end(
    `<!doctype html><html lang="${language}"><meta charset="utf-8"><title>Norvane</title>` +
      `<style>${STYLE}</style><h1>${title}</h1><p>${reason}</p><p>${wayOut}</p><pre>npm start</pre></html>`,
  );
}
