/*
 * Holds the words of the pages that a shared link shows in a browser, in each language the app
 * knows. The pages pick a set by the request and put its texts into their HTML: the form for a
 * password, the refusal, and the way into the app for members.
 */
import type { Language } from "#protocol/language.ts";

/**
 * Some keys are chosen at run time, so their names matter beyond the type: the form looks up its
 * problem by name, and the refusal adds "Hint" to the name of its heading.
 */
interface SharedPageTexts {
  locked: string;
  enter: string;
  password: string;
  open: string;
  /**
   * Shown above the form's button, with status 403, when the password doesn't fit.
   */
  wrong: string;
  /**
   * Takes the place of the text for a wrong password, with status 429, when checking it ends in an
   * ApiFailure.
   */
  tooMany: string;
  /**
   * The same words serve for an unknown link, one below the address of another kind, and one whose
   * resource has no page to show. They mustn't tell which it was.
   */
  over: string;
  /**
   * Found as "over" plus "Hint", so the two must be renamed together.
   */
  overHint: string;
  /**
   * Heading for a link shared with the organization only. The browser gets no content then, just
   * the hint and a button.
   */
  membersOnly: string;
  membersOnlyHint: string;
  openInWindow: string;
  /**
   * Appears when the address has "opened" in its query, which is where pressing the button leads.
   */
  isInWindow: string;
}

/**
 * The Record type makes a missing language or text a type error, so a new language needs its full
 * set here.
 */
export const SHARED_PAGE_TEXTS: Record<Language, SharedPageTexts> = {
  "zh-CN": {
    locked: "此内容受密码保护",
    enter: "请输入分享者提供的密码。",
    password: "密码",
    open: "打开",
    wrong: "密码不正确。",
    tooMany: "尝试次数过多，请稍后再试。",
    over: "无法打开此链接",
    overHint: "链接可能已失效，请联系分享者重新发送。",
    membersOnly: "仅限组织成员查看",
    membersOnlyHint: "请在 Norvane 的云文档中打开「共享」查看。",
    openInWindow: "在 Norvane 中打开",
    isInWindow: "已发送到 Norvane，请切换到 Norvane 窗口查看。",
  },
  "zh-TW": {
    locked: "此內容受密碼保護",
    enter: "請輸入分享者提供的密碼。",
    password: "密碼",
    open: "開啟",
    wrong: "密碼不正確。",
    tooMany: "嘗試次數過多，請稍後再試。",
    over: "無法開啟此連結",
    overHint: "連結可能已失效，請聯絡分享者重新傳送。",
    membersOnly: "僅限組織成員查看",
    membersOnlyHint: "請在 Norvane 的雲端文件中開啟「共享」查看。",
    openInWindow: "在 Norvane 中開啟",
    isInWindow: "已傳送到 Norvane，請切換到 Norvane 視窗查看。",
  },
  en: {
    locked: "This is protected by a password",
    enter: "Enter the password that you were given with the link.",
    password: "Password",
    open: "Open",
    wrong: "That’s not the right password.",
    tooMany: "Too many attempts. Try again in a few minutes.",
    over: "This link doesn’t work",
    overHint: "It may have ended. Ask whoever sent it for a new one.",
    membersOnly: "Only members of the organization can see this",
    membersOnlyHint: "Open Norvane and look under Shared in Drive.",
    openInWindow: "Open in Norvane",
    isInWindow: "It is open in the Norvane window.",
  },
  ja: {
    locked: "パスワードで保護されています",
    enter: "リンクと一緒に受け取ったパスワードを入力してください。",
    password: "パスワード",
    open: "開く",
    wrong: "パスワードが正しくありません。",
    tooMany: "試行回数が多すぎます。しばらくしてからお試しください。",
    over: "このリンクは開けません",
    overHint: "期限が切れている可能性があります。共有した人に新しいリンクを依頼してください。",
    membersOnly: "組織のメンバーだけが表示できます",
    membersOnlyHint: "Norvane のドライブで「共有」を開いてください。",
    openInWindow: "Norvaneで開く",
    isInWindow: "Norvaneのウィンドウで開きました。",
  },
  ko: {
    locked: "비밀번호로 보호된 콘텐츠입니다",
    enter: "링크와 함께 받은 비밀번호를 입력하세요.",
    password: "비밀번호",
    open: "열기",
    wrong: "비밀번호가 올바르지 않습니다.",
    tooMany: "시도 횟수가 너무 많습니다. 잠시 후 다시 시도하세요.",
    over: "이 링크를 열 수 없습니다",
    overHint: "만료되었을 수 있습니다. 공유한 사람에게 새 링크를 요청하세요.",
    membersOnly: "조직 구성원만 볼 수 있습니다",
    membersOnlyHint: "Norvane의 드라이브에서 ‘공유’를 열어 보세요.",
    openInWindow: "Norvane에서 열기",
    isInWindow: "Norvane 창에서 열렸습니다.",
  },
  de: {
    locked: "Durch ein Passwort geschützt",
    enter: "Geben Sie das Passwort ein, das Sie mit dem Link erhalten haben.",
    password: "Passwort",
    open: "Öffnen",
    wrong: "Das Passwort ist nicht richtig.",
    tooMany: "Zu viele Versuche. Versuchen Sie es in einigen Minuten erneut.",
    over: "Dieser Link funktioniert nicht",
    overHint: "Er ist vielleicht abgelaufen. Bitten Sie um einen neuen.",
    membersOnly: "Nur für Mitglieder der Organisation",
    membersOnlyHint: "Öffnen Sie Norvane und sehen Sie im Drive unter „Geteilt“ nach.",
    openInWindow: "In Norvane öffnen",
    isInWindow: "Es ist im Fenster von Norvane geöffnet.",
  },
  fr: {
    locked: "Contenu protégé par un mot de passe",
    enter: "Saisissez le mot de passe reçu avec le lien.",
    password: "Mot de passe",
    open: "Ouvrir",
    wrong: "Ce mot de passe est incorrect.",
    tooMany: "Trop de tentatives. Réessayez dans quelques minutes.",
    over: "Ce lien ne fonctionne pas",
    overHint: "Il a peut-être expiré. Demandez-en un nouveau à la personne qui l’a envoyé.",
    membersOnly: "Réservé aux membres de l’organisation",
    membersOnlyHint: "Ouvrez Norvane et consultez les éléments partagés dans Drive.",
    openInWindow: "Ouvrir dans Norvane",
    isInWindow: "C’est ouvert dans la fenêtre de Norvane.",
  },
  es: {
    locked: "Contenido protegido con contraseña",
    enter: "Introduce la contraseña que recibiste con el enlace.",
    password: "Contraseña",
    open: "Abrir",
    wrong: "La contraseña no es correcta.",
    tooMany: "Demasiados intentos. Vuelve a intentarlo en unos minutos.",
    over: "Este enlace no funciona",
    overHint: "Puede que haya caducado. Pide uno nuevo a quien te lo envió.",
    membersOnly: "Solo para miembros de la organización",
    membersOnlyHint: "Abre Norvane y busca en los elementos compartidos de Drive.",
    openInWindow: "Abrir en Norvane",
    isInWindow: "Está abierto en la ventana de Norvane.",
  },
};
