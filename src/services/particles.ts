/** Korean texts write both forms behind a value: “{{name}}”을(를). By how the word before it ends, one of them is right. */
const BOTH_FORMS = /([가-힣\d])([”’"'»)\]]*)(을\(를\)|이\(가\)|은\(는\)|와\(과\)|\(으\)로)/g;

/** The forms of each particle, after a consonant, then after a vowel. */
const FORMS: Readonly<Record<string, readonly [string, string]>> = {
  "을(를)": ["을", "를"],
  "이(가)": ["이", "가"],
  "은(는)": ["은", "는"],
  "와(과)": ["과", "와"],
  "(으)로": ["으로", "로"],
};

/** How the numbers from 0 to 9 are read. */
const DIGITS = "영일이삼사오육칠팔구";

const FIRST_SYLLABLE = "가".charCodeAt(0);
const ENDINGS = 28;
const L_ENDING = 8;

/** Words in other letters keep both forms: how they sound doesn't show. */
export const withParticles = (text: string): string =>
  text.replace(BOTH_FORMS, (_, last: string, marks: string, forms: string) => {
    const ending = ((DIGITS[Number(last)] ?? last).charCodeAt(0) - FIRST_SYLLABLE) % ENDINGS;
    const isOpen = ending === 0 || (forms === "(으)로" && ending === L_ENDING);
    return last + marks + FORMS[forms]![isOpen ? 1 : 0];
  });
