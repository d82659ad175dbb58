import { cents } from './money.ts';

export interface ReceiptFacts {
  vendor: string;
  amount: number | null;
  currency?: string | null | undefined;
  transactionDate: string | null;
  /** Searched for receipt numbers. */
  text: string;
}

export type ReceiptMatch = 'same_number' | 'same_content' | 'different' | 'unknown';

/** The references of Tavrin's own entries begin with it, in any case. */
export const OWN_REFERENCE_PREFIX = 'tvr-';

const MIN_NUMBER_LENGTH = 4;
// A date or a sum after the label is no number: every receipt of that day would be the same receipt.
const NUMBER =
  /\b(?:receipt|invoice|order|confirmation|transaction|reference|ref)\b\.?[ \t]{0,8}(?:(?:number|num|no|id)\b\.?)?[\s:#]{0,12}(?!\d{4}-\d\d-\d\d\b|\d{1,2}-\d{1,2}-\d{4}\b|\d+[.,/]\d)([a-z\d][a-z\d-]*)/gi;
// Not "&#8217;", which is a character in a mail's HTML.
const HASH_NUMBER = /(?<!&)# ?([a-z\d][a-z\d-]*)/gi;

/** Words that two unrelated businesses share. */
const COMPANY_WORDS: ReadonlySet<string> = new Set(
  'the and of inc incorporated llc llp ltd limited co corp corporation company gmbh plc pbc pty com'.split(
    ' ',
  ),
);

export function receiptNumbers(text: string): string[] {
  const numbers = [...text.matchAll(NUMBER), ...text.matchAll(HASH_NUMBER)]
    .map(([, number = '']) => number.toLowerCase().replace(/(?<!-)-+$/, ''))
    .filter(
      (number) =>
        /\d/.test(number) && !number.startsWith(OWN_REFERENCE_PREFIX) && number.length >= MIN_NUMBER_LENGTH,
    );
  return [...new Set(numbers)];
}

export function vendorKey(name: string): string[] {
  const plain = name
    .normalize('NFKD')
    .toLowerCase()
    .replace(/[\p{M}'’]/gu, '');
  return (plain.match(/[\p{L}\p{N}]+/gu) ?? []).filter((word) => !COMPANY_WORDS.has(word));
}

export function vendorsMatch(a: string, b: string): boolean {
  const [wordsA, wordsB] = [vendorKey(a), vendorKey(b)];
  if (wordsA.length === 0 || wordsB.length === 0) return false;
  const [joinedA, joinedB] = [wordsA.join(''), wordsB.join('')];
  return (
    wordsA.some((word) => wordsB.includes(word)) || joinedA.includes(joinedB) || joinedB.includes(joinedA)
  );
}

export function receiptMatch(a: ReceiptFacts, b: ReceiptFacts): ReceiptMatch {
  const [numbersA, numbersB] = [receiptNumbers(a.text), receiptNumbers(b.text)];
  if (numbersA.length > 0 && numbersB.length > 0) {
    return numbersA.some((number) => numbersB.includes(number)) ? 'same_number' : 'different';
  }
  if (a.amount === null || b.amount === null || !a.transactionDate || !b.transactionDate) return 'unknown';
  const isSameCharge =
    cents(a.amount) === cents(b.amount) &&
    (a.currency || 'USD') === (b.currency || 'USD') &&
    a.transactionDate === b.transactionDate;
  if (!isSameCharge) return 'different';
  return vendorsMatch(a.vendor, b.vendor) ? 'same_content' : 'unknown';
}
