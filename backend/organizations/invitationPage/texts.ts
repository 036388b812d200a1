/*
 * Holds the wording of the invitation page in each language it can be shown in. One interface
 * lists what the page needs, and one table gives it per language; the page takes a whole entry and
 * never mixes languages. Texts with a name, role or date in them are functions, because the word
 * order differs between languages. The remaining texts are plain strings.
 */
import type { InvitationErrorCode, OrganizationRole } from "#protocol/api/organization.ts";
import type { Language } from "#protocol/language.ts";

/**
 * A new text has to be added to all languages at once, as its absence is a type error in each
 * entry that lacks it.
 */
export interface PageTexts {
  /**
   * Serves as the title of the page and as its heading, so it has to be plain text without markup.
   */
  invites: (inviter: string, organization: string) => string;
  /**
   * Receives the translated label from roles, not the role's key: "admin" becomes "administrator"
   * first, and the English page then says "Your role: administrator".
   */
  role: (role: string) => string;
  roles: Record<OrganizationRole, string>;
  /**
   * The date arrives already formatted for the language, so only the words around it belong here.
   */
  expires: (date: string) => string;
  open: string;
  /**
   * Shown above the button once it was pressed and the page has loaded again.
   */
  opened: string;
  /** How to join when the button did not help. It names the entry of the menu as the window does. */
  otherwise: string;
  /**
   * The accessible name of the field that holds the address; it is not visible as text.
   */
  link: string;
  copy: string;
  /**
   * Travels in the data-copied attribute of the copy button, beside its normal label.
   */
  copied: string;
  /**
   * Both title and heading of the refusal; the reason and then askAgain follow below it.
   */
  over: string;
  /**
   * INVITATION_NOT_FOUND is required because the page falls back to it for codes that have no
   * entry. The others may be left out.
   */
  reasons: Partial<Record<InvitationErrorCode, string>> & { INVITATION_NOT_FOUND: string };
  askAgain: string;
}

/**
 * The Record type demands an entry for each Language. The keys are also passed to toLocaleString,
 * so they must remain valid language tags.
 */
export const PAGE_TEXTS: Record<Language, PageTexts> = {
  "zh-CN": {
    // The organisation's name stands in corner brackets, the usual quotation marks here, which set
    // it off from the sentence without spaces.
    invites: (inviter, organization) => `${inviter} 邀请你加入「${organization}」`,
    role: (role) => `你将以「${role}」身份加入。`,
    roles: { owner: "所有者", admin: "管理员", editor: "编辑者", viewer: "查看者" },
    expires: (date) => `有效期至 ${date}`,
    open: "在 Norvane 中打开",
    opened: "邀请已发送到 Norvane，请切换到 Norvane 窗口查看。",
    otherwise: "没有反应？请复制链接，在 Norvane 的组织菜单中选择「通过邀请链接加入」并粘贴。",
    link: "邀请链接",
    copy: "复制链接",
    copied: "已复制",
    over: "无法使用此邀请",
    reasons: {
      INVITATION_NOT_FOUND: "邀请不存在，请检查链接是否完整。",
      INVITATION_EXPIRED: "邀请已过期。",
      INVITATION_CANCELLED: "邀请已被撤回。",
      INVITATION_USED_UP: "邀请链接的使用次数已用完。",
    },
    askAgain: "请联系邀请人重新发送邀请。",
  },
  "zh-TW": {
    // Traditional Chinese has its own wording and is no mere conversion of characters: the owner
    // is "擁有者" here and "所有者" above. Changes to one entry have to be worded anew for the other.
    invites: (inviter, organization) => `${inviter} 邀請你加入「${organization}」`,
    role: (role) => `你將以「${role}」身分加入。`,
    roles: { owner: "擁有者", admin: "管理員", editor: "編輯者", viewer: "檢視者" },
    expires: (date) => `有效期限至 ${date}`,
    open: "在 Norvane 中開啟",
    opened: "邀請已傳送到 Norvane，請切換到 Norvane 視窗查看。",
    otherwise: "沒有反應？請複製連結，在 Norvane 的組織選單中選擇「透過邀請連結加入」並貼上。",
    link: "邀請連結",
    copy: "複製連結",
    copied: "已複製",
    over: "無法使用此邀請",
    reasons: {
      INVITATION_NOT_FOUND: "邀請不存在，請檢查連結是否完整。",
      INVITATION_EXPIRED: "邀請已過期。",
      INVITATION_CANCELLED: "邀請已被撤回。",
      INVITATION_USED_UP: "邀請連結的使用次數已用完。",
    },
    askAgain: "請聯絡邀請人重新傳送邀請。",
  },
  en: {
    // With "Ana" and "Atlas" this gives: Ana invited you to join “Atlas”. The reasons further down
    // begin with "It" or "The link" and so lean on the heading in over, which names the
    // invitation.
    invites: (inviter, organization) => `${inviter} invited you to join “${organization}”`,
    role: (role) => `Your role: ${role}`,
    roles: { owner: "owner", admin: "administrator", editor: "editor", viewer: "viewer" },
    expires: (date) => `Valid until ${date}`,
    open: "Open in Norvane",
    opened: "The invitation is waiting in the Norvane window.",
    otherwise:
      "Nothing happened? Copy the link, choose “Join by invitation link” in Norvane’s organization menu, and paste it.",
    link: "Invitation link",
    copy: "Copy link",
    copied: "Copied",
    over: "This invitation can’t be used",
    reasons: {
      INVITATION_NOT_FOUND: "There is no such invitation. Check that the link is complete.",
      INVITATION_EXPIRED: "It has expired.",
      INVITATION_CANCELLED: "It was withdrawn.",
      INVITATION_USED_UP: "The link has reached its limit.",
    },
    askAgain: "Ask the person who invited you for a new one.",
  },
  ja: {
    // The honorific さん is part of the sentence, so the inviter's name has to come in without one.
    invites: (inviter, organization) => `${inviter}さんが「${organization}」に招待しています`,
    // The label goes straight into the sentence: "admin" gives "管理者として参加します。"
    role: (role) => `${role}として参加します。`,
    roles: { owner: "オーナー", admin: "管理者", editor: "編集者", viewer: "閲覧者" },
    expires: (date) => `有効期限：${date}`,
    open: "Norvaneで開く",
    opened: "招待をNorvaneに送りました。Norvaneのウィンドウを確認してください。",
    otherwise:
      "開かない場合は、リンクをコピーし、Norvaneの組織メニューで「招待リンクで参加」を選んで貼り付けてください。",
    link: "招待リンク",
    copy: "リンクをコピー",
    copied: "コピーしました",
    over: "この招待は使えません",
    reasons: {
      INVITATION_NOT_FOUND: "招待が見つかりません。リンクが途中で切れていないか確認してください。",
      INVITATION_EXPIRED: "招待の有効期限が切れています。",
      INVITATION_CANCELLED: "招待は取り消されました。",
      INVITATION_USED_UP: "招待リンクの使用回数が上限に達しました。",
    },
    askAgain: "招待した人に、もう一度送ってもらってください。",
  },
  ko: {
    // The honorific 님 follows the inviter's name after a space, as Korean spelling has it.
    invites: (inviter, organization) => `${inviter} 님이 “${organization}”에 초대했습니다`,
    role: (role) => `${role} 역할로 참여합니다.`,
    roles: { owner: "소유자", admin: "관리자", editor: "편집자", viewer: "뷰어" },
    // The word for "until" is a suffix here, so it follows the date without a space.
    expires: (date) => `유효 기간: ${date}까지`,
    open: "Norvane에서 열기",
    opened: "초대를 Norvane으로 보냈습니다. Norvane 창을 확인하세요.",
    otherwise:
      "열리지 않으면 링크를 복사한 뒤 Norvane의 조직 메뉴에서 “초대 링크로 참여”를 선택해 붙여넣으세요.",
    link: "초대 링크",
    copy: "링크 복사",
    copied: "복사했습니다",
    over: "이 초대는 사용할 수 없습니다",
    reasons: {
      INVITATION_NOT_FOUND: "초대를 찾을 수 없습니다. 링크가 잘리지 않았는지 확인하세요.",
      INVITATION_EXPIRED: "초대가 만료되었습니다.",
      INVITATION_CANCELLED: "초대가 취소되었습니다.",
      INVITATION_USED_UP: "초대 링크의 사용 횟수가 한도에 도달했습니다.",
    },
    askAgain: "초대한 사람에게 다시 보내 달라고 요청하세요.",
  },
  de: {
    // This entry addresses the reader formally with "Sie"; new texts should keep to that.
    invites: (inviter, organization) => `${inviter} lädt Sie zu „${organization}“ ein`,
    role: (role) => `Ihre Rolle: ${role}`,
    roles: { owner: "Inhaber", admin: "Administrator", editor: "Bearbeiter", viewer: "Betrachter" },
    expires: (date) => `Gültig bis ${date}`,
    open: "In Norvane öffnen",
    opened: "Die Einladung wartet im Fenster von Norvane.",
    otherwise:
      "Nichts passiert? Kopieren Sie den Link, wählen Sie im Organisationsmenü von Norvane „Per Einladungslink beitreten“ und fügen Sie ihn ein.",
    link: "Einladungslink",
    copy: "Link kopieren",
    copied: "Kopiert",
    over: "Diese Einladung kann nicht verwendet werden",
    reasons: {
      INVITATION_NOT_FOUND: "Die Einladung gibt es nicht. Prüfen Sie, ob der Link vollständig ist.",
      INVITATION_EXPIRED: "Sie ist abgelaufen.",
      INVITATION_CANCELLED: "Sie wurde zurückgezogen.",
      INVITATION_USED_UP: "Der Link kann nicht mehr verwendet werden.",
    },
    askAgain: "Bitten Sie um eine neue Einladung.",
  },
  fr: {
    // Formal address with "vous". The quotation marks are set with spaces inside, as French
    // typography asks.
    invites: (inviter, organization) => `${inviter} vous invite à rejoindre « ${organization} »`,
    role: (role) => `Votre rôle : ${role}`,
    roles: { owner: "propriétaire", admin: "administrateur", editor: "éditeur", viewer: "lecteur" },
    expires: (date) => `Valable jusqu’au ${date}`,
    open: "Ouvrir dans Norvane",
    opened: "L’invitation vous attend dans la fenêtre de Norvane.",
    otherwise:
      "Rien ne s’ouvre ? Copiez le lien, choisissez « Rejoindre avec un lien d’invitation » dans le menu des organisations de Norvane, puis collez-le.",
    link: "Lien d’invitation",
    copy: "Copier le lien",
    copied: "Copié",
    over: "Cette invitation ne peut pas être utilisée",
    reasons: {
      INVITATION_NOT_FOUND: "Cette invitation n’existe pas. Vérifiez que le lien est complet.",
      INVITATION_EXPIRED: "Elle a expiré.",
      INVITATION_CANCELLED: "Elle a été annulée.",
      INVITATION_USED_UP: "Le lien a atteint sa limite d’utilisation.",
    },
    askAgain: "Demandez une nouvelle invitation.",
  },
  es: {
    // Informal address with "tú", unlike the German and French entries.
    invites: (inviter, organization) => `${inviter} te invita a unirte a «${organization}»`,
    role: (role) => `Tu rol: ${role}`,
    roles: { owner: "propietario", admin: "administrador", editor: "editor", viewer: "lector" },
    expires: (date) => `Válida hasta el ${date}`,
    open: "Abrir en Norvane",
    opened: "La invitación te espera en la ventana de Norvane.",
    otherwise:
      "¿No se abre? Copia el enlace, elige «Unirse con un enlace de invitación» en el menú de organizaciones de Norvane y pégalo.",
    link: "Enlace de invitación",
    copy: "Copiar enlace",
    copied: "Copiado",
    over: "Esta invitación no se puede usar",
    reasons: {
      INVITATION_NOT_FOUND: "La invitación no existe. Comprueba que el enlace esté completo.",
      INVITATION_EXPIRED: "Ha caducado.",
      INVITATION_CANCELLED: "Se ha retirado.",
      INVITATION_USED_UP: "El enlace ha alcanzado su límite de usos.",
    },
    askAgain: "Pide una invitación nueva.",
  },
};
