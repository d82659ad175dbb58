import { getPackRecordType } from '#shared/packs/index.ts';

function textOf(value: unknown): string {
  if (value == null) return '';
  if (Array.isArray(value)) return value.map(textOf).join(', ');
  return typeof value === 'string' ? value : JSON.stringify(value);
}

/** A record in lines: its headline, its teaser and the fields that its card shows. */
export function projectRecordText(record: {
  headline: string;
  teaser: string;
  recordType: string | null;
  payload: Record<string, unknown> | null;
}): string {
  const type = getPackRecordType(record.recordType ?? '');
  const fields = (type?.fields ?? []).map(({ key, label }) => {
    const text = textOf(record.payload?.[key]);
    return text && `${label}: ${text}`;
  });
  return [record.headline, record.teaser, ...fields].filter(Boolean).join('\n');
}
