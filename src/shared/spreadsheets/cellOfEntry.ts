import type { Cell } from './content.ts';

/** With a leading zero it is a code, and with more digits than a number can hold, too. */
const AMOUNT = /^(-?)[$€£]?((?:0|[1-9]\d{0,2}(?:,\d{3})+|[1-9]\d*)(?:\.\d+)?|\.\d+)(%?)$/;
const MAX_DIGITS = 15;

/** What a typed text means. A leading apostrophe keeps it as it is. */
export function cellOfEntry(text: string): Cell {
  if (text === '') return null;
  if (text.startsWith("'")) return text.slice(1);
  if (text.startsWith('=') && text.length > 1) return { formula: text, value: null };
  const trimmed = text.trim();
  if (/^(?:true|false)$/i.test(trimmed)) return trimmed.toLowerCase() === 'true';
  const [, sign, digits, percent] = AMOUNT.exec(trimmed) ?? [];
  if (!digits || digits.replace(/\..*/, '').replaceAll(',', '').length > MAX_DIGITS) return text;
  return Number(`${sign}${digits.replaceAll(',', '')}${percent ? 'e-2' : ''}`);
}
