/** A ticker costs five calls of the sixty a minute that a free key allows. */
export const MAX_TICKERS = 20;

/** Up to five letters, or the digits of an Asian listing, and a share class or an exchange: BRK.B, 7203.T. */
const SYMBOL = /^(?:[A-Z]{1,5}(?:[.-][A-Z]{1,3}){0,2}|\d{4,6}\.[A-Z]{1,3})$/;
const JOINING_WORDS = new Set(['and', 'or', 'plus', '&', '+']);

export interface TickerList {
  /** Each once, in capitals, in the order given. */
  tickers: string[];
  /** What is no symbol, as it was written. */
  invalid: string[];
  /** How many further symbols did not fit. */
  overflow: number;
}

export function parseTickerList(raw: string): TickerList {
  const symbols = new Set<string>();
  const invalid: string[] = [];
  for (const word of raw.split(/[\s,;]+/)) {
    const token = word.replace(/(?<!\.)\.+$/, '');
    if (!token || JOINING_WORDS.has(token.toLowerCase())) continue;
    const symbol = token.replace(/^\$/, '').toUpperCase();
    if (SYMBOL.test(symbol)) symbols.add(symbol);
    else invalid.push(token);
  }
  const tickers = [...symbols].slice(0, MAX_TICKERS);
  return { tickers, invalid, overflow: symbols.size - tickers.length };
}
