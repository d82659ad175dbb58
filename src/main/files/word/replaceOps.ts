import { isRecord } from '#shared/isRecord.ts';

export interface ReplaceTextOp {
  op: 'replace_text';
  find: string;
  /** Empty for a deletion. */
  replacement: string;
  scope: 'all' | 'body' | 'headers_footers';
}

/** The usable operations of a list that a model wrote, in order. */
export function parseOps(raw: unknown): ReplaceTextOp[] {
  if (!Array.isArray(raw)) return [];
  return raw.filter(isRecord).flatMap(({ op, find, replacement, scope }): ReplaceTextOp[] => {
    if (op !== 'replace_text' || typeof find !== 'string' || find === '') return [];
    return [
      {
        op,
        find,
        replacement: typeof replacement === 'string' ? replacement : '',
        scope: scope === 'body' || scope === 'headers_footers' ? scope : 'all',
      },
    ];
  });
}
