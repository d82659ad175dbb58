import { isRecord } from '#shared/isRecord.ts';

export const isLongText = (text: string): boolean => text.length > 120 || text.includes('\n');

const isShort = (value: unknown): boolean =>
  value == null || (typeof value === 'string' ? !isLongText(value) : typeof value !== 'object');

/** Such as the guests of an event, whom each service writes in its own way. */
function addressIn(item: unknown): string | undefined {
  if (typeof item === 'string') return item.includes('@') && isShort(item) ? item : undefined;
  if (!isRecord(item)) return undefined;
  const [[key, inner] = ['', undefined], [otherKey, other] = ['', undefined], ...more] = Object.entries(item);
  if (more.length > 0) return undefined;
  if (other === undefined) return addressIn(inner);
  const [address, name] = /name$/i.test(key) ? [other, inner] : [inner, other];
  const isNamed = /name$/i.test(key) !== /name$/i.test(otherKey);
  if (!isNamed || typeof address !== 'string' || typeof name !== 'string') return undefined;
  return addressIn(address) && (name === '' ? address : `${name} <${address}>`);
}

/** A list whose items take a line each; undefined for everything else. */
export function linesOf(value: unknown): string[] | undefined {
  if (!Array.isArray(value) || value.length === 0) return undefined;
  const addresses = value.flatMap((item) => addressIn(item) ?? []);
  if (addresses.length === value.length) return addresses;
  const isPlain = value.every(
    (item) => item !== '' && item != null && typeof item !== 'object' && isShort(item),
  );
  return isPlain ? value.map(String) : undefined;
}

const MOST_COLUMNS = 5;
const MOST_CELL_CHARS = 60;

/** The columns of a list whose items all say the same few things; undefined for everything else. */
export function columnsOf(value: unknown): string[] | undefined {
  if (!Array.isArray(value) || value.length < 2 || !value.every(isRecord)) return undefined;
  const isCell = (cell: unknown) => isShort(cell) && String(cell as string).length <= MOST_CELL_CHARS;
  if (!value.every((item) => Object.values(item).every(isCell))) return undefined;
  const columns = [...new Set(value.flatMap((item) => Object.keys(item)))];
  return columns.length > 0 && columns.length <= MOST_COLUMNS ? columns : undefined;
}
