import { useMemo } from 'react';
import { tokenize, type SqlToken } from './tokenizeSql.ts';

const STYLE_MAP: Partial<Record<SqlToken['type'], string>> = {
  comment: 'text-ink-3 italic',
  string: 'text-done-ink',
  number: 'text-money-ink',
  keyword: 'font-semibold text-running-ink',
};

export function SqlHighlight({ sql }: { sql: string }) {
  const tokens = useMemo(() => tokenize(sql), [sql]);
  return (
    <pre
      tabIndex={0}
      className="max-h-48 overflow-auto rounded-2 bg-well px-3 py-2 font-mono text-small break-all whitespace-pre-wrap"
    >
      {tokens.map(({ type, text }, index) =>
        STYLE_MAP[type] ? (
          // eslint-disable-next-line react/no-array-index-key
          <span key={index} className={STYLE_MAP[type]}>
            {text}
          </span>
        ) : (
          text
        ),
      )}
    </pre>
  );
}
