import { recordTypes } from '#main/contracts/recordTypes.ts';
import { isProvided } from '#main/contracts/service.ts';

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
  const type =
    record.recordType && isProvided(recordTypes)
      ? recordTypes.getPackRecordType(record.recordType)
      : undefined;
  const fields = (type?.fields ?? []).map(({ key, label }) => {
    const text = textOf(record.payload?.[key]);
    return text && `${label}: ${text}`;
  });
  return [record.headline, record.teaser, ...fields].filter(Boolean).join('\n');
}
