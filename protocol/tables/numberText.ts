/**
 * Numbers as people write them, "1,234.50", "1.234,50" or "0,125", as programs read them. A comma before three digits
 * parts thousands wherever it can.
 */
export const withDecimalPoints = (text: string): string =>
  text.replaceAll(/[\d.,]+/g, (number) => {
    const isDecimal = /^[^,]*,\d+$/.test(number) && !/^[1-9]\d{0,2},\d{3}$/.test(number);
    return isDecimal ? number.replaceAll(".", "").replace(",", ".") : number.replaceAll(",", "");
  });
