/*
 * Holds the account wording in eight languages: the code message, the hint where to look for it,
 * and two default names. Each table is a Record over Language, so a language without an entry
 * fails the type check. For a code, the caller picks the language, then the phrase for the
 * purpose, and hands that phrase to body. Some NEW_PERSON entries end in a space because the
 * digits follow directly.
 */
import type { Language } from "#protocol/language.ts";
import type { CodePurpose } from "./codes.ts";

/**
 * The phrase and the sentence around it are written apart, so within one language every phrase
 * must fit the grammar of body.
 */
interface CodeMessage {
  title: string;
  /** What the code is for, the beginning of the body. */
  purposes: Record<CodePurpose, string>;
  /**
   * Takes the finished phrase from purposes, not the CodePurpose key; a key passed here would
   * compile, as both are strings, and show up in the text.
   */
  body: (purpose: string, code: string, minutes: number) => string;
}

/** The message that brings a verification code. */
export const CODE_MESSAGES: Record<Language, CodeMessage> = {
  "zh-CN": {
    title: "Norvane 验证码",
    purposes: { login: "登录验证码", register: "注册验证码", reset: "重置密码验证码" },
    // The phrase stands as a label before the code, without a verb, so any noun phrase fits.
    body: (purpose, code, minutes) => `${purpose} ${code}，${minutes} 分钟内有效。`,
  },
  "zh-TW": {
    title: "Norvane 驗證碼",
    purposes: { login: "登入驗證碼", register: "註冊驗證碼", reset: "重設密碼驗證碼" },
    body: (purpose, code, minutes) => `${purpose} ${code}，${minutes} 分鐘內有效。`,
  },
  en: {
    title: "Norvane verification code",
    purposes: {
      login: "Your sign-in code",
      register: "Your sign-up code",
      reset: "Your code to reset the password",
    },
    // With the login phrase, "123456" and 5 this gives "Your sign-in code is 123456. It’s valid
    // for 5 minutes."
    body: (purpose, code, minutes) => `${purpose} is ${code}. It’s valid for ${minutes} minutes.`,
  },
  ja: {
    title: "Norvaneの認証コード",
    purposes: {
      login: "ログイン用の認証コード",
      register: "新規登録用の認証コード",
      reset: "パスワード再設定用の認証コード",
    },
    // No spaces around the inserted values, as Japanese is written without them.
    body: (purpose, code, minutes) => `${purpose}は${code}です。${minutes}分間有効です。`,
  },
  ko: {
    title: "Norvane 인증번호",
    purposes: { login: "로그인 인증번호", register: "회원가입 인증번호", reset: "비밀번호 재설정 인증번호" },
    // The particle 는 follows a vowel, so each phrase has to end in one, as 인증번호 does.
    body: (purpose, code, minutes) => `${purpose}는 ${code}입니다. ${minutes}분 동안 유효합니다.`,
  },
  de: {
    title: "Ihr Code für Norvane",
    purposes: {
      login: "Ihr Code zum Anmelden",
      register: "Ihr Code zum Registrieren",
      reset: "Ihr Code zum Zurücksetzen des Passworts",
    },
    // "Er" refers back to "Ihr Code", with which all three phrases begin.
    body: (purpose, code, minutes) => `${purpose} lautet ${code}. Er gilt ${minutes} Minuten lang.`,
  },
  fr: {
    title: "Votre code Norvane",
    purposes: {
      login: "Votre code de connexion",
      register: "Votre code d’inscription",
      reset: "Votre code de réinitialisation",
    },
    // The space before the colon is French typography.
    body: (purpose, code, minutes) => `${purpose} : ${code}. Il est valable ${minutes} minutes.`,
  },
  es: {
    title: "Tu código de Norvane",
    purposes: {
      login: "Tu código para iniciar sesión",
      register: "Tu código de registro",
      reset: "Tu código para restablecer la contraseña",
    },
    // "válido" agrees with the masculine "código" in each phrase.
    body: (purpose, code, minutes) => `${purpose} es ${code}. Es válido durante ${minutes} minutos.`,
  },
};

/** Where the code is to be found: no mail or text message goes out from here. */
export const CODE_PLACES: Record<Language, { place: string; placeIfKnown: string }> = {
  "zh-CN": {
    place: "验证码在窗口上方的消息中",
    placeIfKnown: "如果该账号存在，验证码会出现在窗口上方的消息中",
  },
  "zh-TW": {
    place: "驗證碼在視窗上方的訊息中",
    placeIfKnown: "如果這個帳號存在，驗證碼會出現在視窗上方的訊息中",
  },
  en: {
    place: "Your code is in the message at the top of the window",
    placeIfKnown: "If this account exists, its code is in the message at the top of the window",
  },
  ja: {
    place: "認証コードは画面上部のメッセージに表示されています",
    placeIfKnown: "アカウントが登録されていれば、認証コードが画面上部のメッセージに表示されます",
  },
  ko: {
    place: "인증번호는 창 위쪽 메시지에 있습니다",
    placeIfKnown: "가입된 계정이라면 인증번호가 창 위쪽 메시지에 표시됩니다",
  },
  de: {
    place: "Ihr Code steht in der Meldung oben im Fenster",
    placeIfKnown: "Falls dieses Konto existiert, steht sein Code in der Meldung oben im Fenster",
  },
  fr: {
    place: "Votre code se trouve dans le message en haut de la fenêtre",
    placeIfKnown: "Si ce compte existe, son code se trouve dans le message en haut de la fenêtre",
  },
  es: {
    place: "Tu código está en el mensaje de la parte superior de la ventana",
    placeIfKnown: "Si esa cuenta existe, su código está en el mensaje de la parte superior de la ventana",
  },
};

/** The first name of somebody who signs up by phone, before the end of the number. */
export const NEW_PERSON: Record<Language, string> = {
  "zh-CN": "用户",
  "zh-TW": "使用者",
  en: "User ",
  ja: "ユーザー",
  ko: "사용자 ",
  de: "Benutzer ",
  fr: "Utilisateur ",
  es: "Usuario ",
};

/** The organisation that everybody has alone. */
export const PERSONAL_ORGANIZATION: Record<Language, string> = {
  "zh-CN": "个人空间",
  "zh-TW": "個人空間",
  en: "Personal",
  ja: "個人",
  ko: "개인",
  de: "Persönlich",
  fr: "Personnel",
  es: "Personal",
};
