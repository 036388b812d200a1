/** The letters in which a text was written before all programs agreed on one encoding. */
interface Script {
  /** The encoding as `TextDecoder` names it. */
  label: string;
  /** The languages of people who mostly get files in this encoding. */
  languages?: RegExp;
  /** How surprising a letter is in such a text between its neighbours, in bits. */
  surprise(letter: string, before: string, after: string): number;
}

const LATIN = /[A-Za-z]/;
/** Japanese letters of half the width, which are a single byte each. */
const HALF = /[\uFF61-\uFF9F]/;
const BROKEN = 30;

/** Characters of several bytes: those that people use most, and others. */
function ofMany(
  label: string,
  languages: RegExp,
  common: string,
  rules: readonly [letters: RegExp, bits: number][],
): Script {
  const known = new Set(common);
  return {
    label,
    languages,
    surprise: (letter, before, after) =>
      known.has(letter)
        ? 8
        : HALF.test(letter)
          ? LATIN.test(before + after)
            ? 15
            : HALF.test(before + after)
              ? 6
              : 12
          : (rules.find(([letters]) => letters.test(letter))?.[1] ??
            (/[\u3000-\u3017\uFF01-\uFF5E“”‘’…—·¥￥℃№①-⑳]/u.test(letter) ? 9 : 20)),
  };
}

/** An encoding for Western letters, of which each language has few. */
const ofFew = (label: string, letters: string): Script => {
  const own = new Set(letters + letters.toUpperCase());
  return {
    label,
    ...(label === "windows-1252" && { languages: /^(?:en|de|fr|es)\b/ }),
    surprise(letter, before) {
      // capitals begin words
      if (/\p{Lu}/u.test(letter) && /\p{Ll}/u.test(before)) return 15;
      if (own.has(letter)) return 6;
      return /[€£§°«»„“”‘’–—…·•×\u00A0]/u.test(letter) ? 8 : /\p{L}/u.test(letter) ? 11 : 14;
    },
  };
};

const CYRILLIC: Script = {
  label: "windows-1251",
  surprise(letter, before, after) {
    if (!/[\u0400-\u04FF]/.test(letter)) return /[№«»„“”–—…\u00A0]/u.test(letter) ? 8 : 14;
    if (LATIN.test(before + after) || (/\p{Lu}/u.test(letter) && /\p{Ll}/u.test(before))) return 15;
    // few stand alone
    if (!/[\u0400-\u04FF]/.test(before + after)) return 9;
    return /[а-я]/.test(letter) ? 5 : /[А-ЯЁё]/.test(letter) ? 6 : 9;
  },
};

const HAN = /\p{Script=Han}/u;

/** The encodings to choose from. Of two that fit alike the first one counts. */
const SCRIPTS: readonly Script[] = [
  ofFew("windows-1252", "äöüß"),
  ofFew("windows-1252", "éèêàçùâîôûëïœ"),
  ofFew("windows-1252", "áéíóúñü¿¡"),
  ofFew("windows-1252", "ãõçáéíóúâêô"),
  ofFew("windows-1252", "åäöøæé"),
  ofFew("windows-1250", "ąćęłńóśźż"),
  ofFew("windows-1250", "áčďéěíňóřšťúůýžľĺŕôä"),
  ofFew("windows-1250", "áéíóöőúüű"),
  ofFew("windows-1250", "čćđšž"),
  CYRILLIC,
  ofMany(
    "gb18030",
    /^zh-CN/,
    "的一是不了在人有我他这中大来上个国到说们为子和你地出道也时年得就那要下以生会自着去之过家学对可她里后小么心多天而能好都然没日于起还发成事只作当想看文无开手十用主行方又如前所本见经头面公同三已老从动两长知民样现分将外但身些与高意进把法此实回二理美点月明其种声全工己话儿者向情部正名定女问力机给等几很业最间新什打便位因重被走电四第门相次东政海口使教西再平真听世气信北少关并内加化由却代军产入先山五太水万市眼体别处总才场师书比住员九笑性通目华报立马命张活难神数件安表原车白应路期叫死常提感金何更反合放做系计或司利受光王果亲界及今京务制解各任至清物台象记边共风战干接它许八特觉望直服毛林题建南度统色字请交爱让认算论百吃义科怎元社术结六功指思非流每青管夫连远资队跟带花快条院变联言权往展该领传近留红治决周保达办运武半候七必城父强步完革深区即求品士转量空甚众技轻程告江语英基派满式李息写呢识极令黄德收脸钱党倒未持取设始版双历越史商千片容研像找友孩站广改议形委早房音火际则首单据导影失拿网香似斯专石若兵弟谁校读志飞观争究包组造落视济喜离虽坏验姓赵刘陈杨吴孙朱胡郭罗郑梁谢宋唐邓韩冯曹彭曾肖董袁潘蒋蔡余杜叶苏魏吕丁沈省县街号楼室邮编址额价备注客户男州圳限责订货款税败除录选试存删查复消载置织段格图码型择模创示档密换执页移标输恢稍添器送索暂确登览启搜源辑配显退支状称项态停操预需列检邀夹续效切享闭装待修类签线继钥按链整具撤",
    [[HAN, 14]],
  ),
  ofMany(
    "big5",
    /^zh-TW/,
    "的一是不了在人有我他這中大來上個國到說們為子和你地出道也時年得就那要下以生會自著去之過家學對可她里後小麼心多天而能好都然沒日於起還發成事只作當想看文無開手十用主行方又如前所本見經頭面公同三已老從動兩長知民樣現分將外但身些與高意進把法此實回二理美點月明其種聲全工己話兒者向情部正名定女問力機給等幾很業最間新什打便位因重被走電四第門相次東政海口使教西再平真聽世氣信北少關並內加化由卻代軍產入先山五太水萬市眼體別處總才場師書比住員九笑性通目華報立馬命張活難神數件安表原車白應路期叫死常提感金何更反合放做系計或司利受光王果親界及今京務制解各任至清物台象記邊共風戰干接它許八特覺望直服毛林題建南度統色字請交愛讓認算論百吃義科怎元社術結六功指思非流每青管夫連遠資隊跟帶花快條院變聯言權往展該領傳近留紅治決周保達辦運武半候七必城父強步完革深區即求品士轉量空甚眾技輕程告江語英基派滿式李息寫呢識極令黃德收臉錢黨倒未持取設始版雙歷越史商千片容研像找友孩站廣改議形委早房音火際則首單據導影失拿網香似斯專石若兵弟誰校讀志飛觀爭究包組造落視濟喜離雖壞驗姓趙劉陳楊吳孫朱胡郭羅鄭梁謝宋唐鄧韓馮曹彭曾蕭董袁潘蔣蔡余杜葉蘇魏呂丁沈省縣街號樓室郵編址額價備註客戶男雄竹灣巷弄貨款稅案除存選檔敗試啟刪儲錄載織欄檢料格碼執頁裝訊查型擇增示線匯模移置輸送稍尋顯預限器換稱消登輯圖覽搜裡停項複整夾密製狀確源支態復邀閉效鑰切操續標需類尚修證繼符填待畫具享依列嗎封簡",
    [[HAN, 14]],
  ),
  ofMany(
    "shift_jis",
    /^ja/,
    "日一国会人年大十二本中長出三同時政事自行社見月分議後前民生連五発間対上部東者党地合市業内相方四定今回新場金員九入選立開手米力学問高代明実円関決子動京全目表戦経通外最言氏現理調体化田当八六約主題下首意法不来作性的要用制治度務強気小七成期公野協取都和統以機平総加山思家話世受区領多県続進正安設保改数記院女初北午指権心界支第産結百派点教報済書府活原先共得解名交資予川向際査勝面委告軍文反元重近千考判認画海参売利組知案道信策集在件団別物側任引使求所次水半品昨論計死官増係感特情投示変打男基私各始島直両朝革価式確村提運終挙果西勢減台広容必応演電歳住争談能無再位置企真流格有疑口過局少放税検藤町常校料沢裁状工建語球営空職証土与急止送援供可役構木割聞身費付施切由説転食比難防補車優夫研収断井何南石足違消境神番規術護展態導鮮備宅害配副算視条幹独警宮究育席輸訪楽起万着乗店述残想線率病農州武声質念待試族象銀域助労例衛然早張映限親額監環験追審商葉義伝働形景落欧担好退準賀訴辺造英被株頭技低毎医復仕去姿味負閣韓渡失移差衆個門写評課末守若脳極種美岡影命含福蔵量望松非撃佐核観察整段横融型白深字答夜製票況音申様財港識注呼渉達郎鈴橋伊坂斎崎阿浜森池谷丁郵便払顧客摘除更削読存込織択戻接効索編了完像替招覧操敗未管閉履歴類停号許致換承返録巻他箱貼閲添登詳右既細左複継析頼依項順値留色列照絡専並折処憶",
    [
      [/[\u3041-\u30FF]/, 6],
      [HAN, 14],
    ],
  ),
  ofMany(
    "euc-kr",
    /^ko/,
    "다니이습하지기시에을를로가요했세스는수전없서제트드일용못인사있보업대할도작정내중자리의만소직한되저입화은나파크모버고개오그어조으장결선필페비아삭설경않음동실택거변상합확행면문번터복워러공연치라미테호더유여추메목불계원열력데록표들새바주됨른됩위부과해었름색료프블게구레간관까초집멤취식앱후성환든돌져금명델검본분운편키폴두된재우항함겠안알밀와패접읽형태먼잠현체권뷰브속려마션영휴단처래님너찾최답완며올링쪽진증예출방글토림적능넣종근디허남건준회격생람렉받또류당활령역볼약널타액달차끝신쓰같참매및승템별창첨립언산네각백석줄양댓외점규응발충김박강윤임송홍손배노곽민희철훈순숙군읍길울광천객품월담급농협량납코무았청킬닫젝뒤큰르플웹릴클통룹탭때텍컴커폰야",
    [
      [/[\uAC00-\uD7A3]/, 14],
      [HAN, 16],
    ],
  ),
];

/** The encodings between which only letters decide, as `TextDecoder` names them. */
export const ENCODINGS = [
  "gb18030",
  "big5",
  "shift_jis",
  "euc-kr",
  "windows-1252",
  "windows-1250",
  "windows-1251",
] as const;

/** Enough letters to know them by, without reading a long file ten times. */
const LOOKED_AT = 20_000;
/** What people mostly get counts as much as a character or two. */
const OWN_LANGUAGE = 10;

/**
 * The encoding of a text that isn't UTF-8, by which its letters surprise least. Files don't say it, and bytes that fit one
 * mostly fit others, too: "이름" is as well "捞抚".
 */
export function guessEncoding(bytes: Uint8Array, language = ""): string {
  const first = Math.max(
    0,
    bytes.findIndex((byte) => byte >= 0x80),
  );
  const sample = bytes.subarray(first, first + LOOKED_AT);
  const before = first > 0 ? String.fromCharCode(bytes[first - 1]!) : "";
  const isCut = sample.length < bytes.length - first;
  const texts = new Map<string, string[]>();
  let best = { label: "windows-1252", bits: Number.POSITIVE_INFINITY };
  for (const { label, languages, surprise } of SCRIPTS) {
    const letters = texts.get(label) ?? [...new TextDecoder(label).decode(sample, { stream: isCut })];
    texts.set(label, letters);
    let bits = languages?.test(language) ? -OWN_LANGUAGE : 0;
    for (const [at, letter] of letters.entries()) {
      if (letter <= "\x7F") continue;
      bits += /[\uFFFD\p{Cc}\p{Co}]/u.test(letter)
        ? BROKEN
        : surprise(letter, letters[at - 1] ?? before, letters[at + 1] ?? "");
      if (bits > best.bits) break;
    }
    if (bits < best.bits) best = { label, bits };
  }
  return best.label;
}
