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
const AFTER_LABEL =
  '\\b\\.?[ \\t]{0,8}(?:(?:number|num|no|id)\\b\\.?)?[\\s:#]{0,12}(?!\\d{4}-\\d\\d-\\d\\d\\b|\\d{1,2}-\\d{1,2}-\\d{4}\\b|\\d+[.,/]\\d)([a-z\\d][a-z\\d-]*)';
const OWN_NUMBER = new RegExp(`\\b(?:receipt|invoice|order|confirmation|transaction)${AFTER_LABEL}`, 'gi');
const REFERENCE = new RegExp(`\\b(?:reference|ref)${AFTER_LABEL}`, 'gi');
// Not "&#8217;", which is a character in a mail's HTML.
const HASH_NUMBER = /(?<!&)# ?([a-z\d][a-z\d-]*)/gi;

/** Words that two unrelated businesses share. */
const COMPANY_WORDS: ReadonlySet<string> = new Set(
  'the and of inc incorporated llc llp ltd limited co corp corporation company gmbh plc pbc pty com'.split(
    ' ',
  ),
);

function numbersIn(text: string, ...patterns: RegExp[]): string[] {
  const numbers = patterns
    .flatMap((pattern) => [...text.matchAll(pattern)])
    .map(([, number = '']) => number.toLowerCase().replace(/(?<!-)-+$/, ''))
    .filter(
      (number) =>
        /\d/.test(number) && !number.startsWith(OWN_REFERENCE_PREFIX) && number.length >= MIN_NUMBER_LENGTH,
    );
  return [...new Set(numbers)];
}

/** Those that are surely the receipt's own come first. */
export const receiptNumbers = (text: string): string[] => numbersIn(text, OWN_NUMBER, REFERENCE, HASH_NUMBER);

/** Undefined where one has none. An account, a shop and an item have numbers too, which say less than their own. */
function shareNumber(a: string, b: string): boolean | undefined {
  const [ownA, ownB] = [numbersIn(a, OWN_NUMBER), numbersIn(b, OWN_NUMBER)];
  const areNamed = ownA.length > 0 && ownB.length > 0;
  const [numbersA, numbersB] = areNamed ? [ownA, ownB] : [receiptNumbers(a), receiptNumbers(b)];
  if (numbersA.length === 0 || numbersB.length === 0) return undefined;
  return numbersA.some((number) => numbersB.includes(number));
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

export const isSameCharge = (a: ReceiptFacts, b: ReceiptFacts): boolean =>
  a.amount !== null &&
  b.amount !== null &&
  cents(a.amount) === cents(b.amount) &&
  (a.currency || 'USD') === (b.currency || 'USD') &&
  a.transactionDate !== null &&
  a.transactionDate === b.transactionDate;

/** One purchase may bring an invoice and a receipt with numbers of their own, so other numbers alone prove nothing. */
export function receiptMatch(a: ReceiptFacts, b: ReceiptFacts): ReceiptMatch {
  const sharesNumber = shareNumber(a.text, b.text);
  if (sharesNumber) return 'same_number';
  if (isSameCharge(a, b) && vendorsMatch(a.vendor, b.vendor)) return 'same_content';
  if (sharesNumber === false) return 'different';
  const isKnown = a.amount !== null && b.amount !== null && a.transactionDate && b.transactionDate;
  return isKnown && !isSameCharge(a, b) ? 'different' : 'unknown';
}

/** Next month's bill has the same account number, and two shops may both have an invoice 1001. */
export const isSameReceipt = (a: ReceiptFacts, b: ReceiptFacts): boolean =>
  receiptMatch(a, b) === 'same_number' && isSameCharge(a, b) && vendorsMatch(a.vendor, b.vendor);
