/** "Page 3 of 12" in the languages of most files. */
const PAGE_WORDS =
  /(?<!\p{L})(?:page|seite|página|pagina|pág|pag|p|s|strana|strona|sida|side|стр|страница|of|von|de|sur|di|van|av|af|z|из)(?!\p{L})|[第共页頁]|ページ|페이지|쪽/giu;

/** Whether anything else stands at the edge of a page. */
export const saysMoreThanPage = (text: string): boolean => /\p{L}/u.test(text.replace(PAGE_WORDS, ""));
