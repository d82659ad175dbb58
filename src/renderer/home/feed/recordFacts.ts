import { formatFieldValue } from '#renderer/cards/formatFieldValue.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { getPackRecordType } from '#shared/packs/records/recordTypes.ts';
import type { HomeFeedItem } from '#shared/home/index.ts';

interface RecordFact {
  label: string;
  text: string;
  /** Where no label stands beside it: "87" alone says nothing. */
  inShort: string;
  /** An address to open. It may be a stranger's: link it with `ExternalLink` alone. */
  isLink: boolean;
}

const KIND_LABELS: Partial<Record<string, string>> = {
  rfp_opportunity: 'RFP',
  email_triage: 'Mail',
  stock_position: 'Stocks',
  room_result: 'Result',
  program_work_session: 'Review',
};

/** The word in the card's margin. */
export const feedKindLabel = ({ recordType, kind }: Pick<HomeFeedItem, 'recordType' | 'kind'>): string =>
  KIND_LABELS[recordType ?? ''] ?? (kind === 'insight' ? 'Insight' : 'Briefing');

/** What a typed record says beyond its headline and teaser. */
export function recordFactsOf({
  recordType,
  payload,
  teaser,
}: Pick<HomeFeedItem, 'recordType' | 'payload' | 'teaser'>): RecordFact[] {
  const fields = getPackRecordType(recordType ?? '')?.fields ?? [];
  return fields.flatMap(({ key, label, format }) => {
    const text = formatFieldValue(payload?.[key], format);
    return text && text !== teaser
      ? { label, text, inShort: format === 'score' ? `${label} ${text}` : text, isLink: format === 'link' }
      : [];
  });
}

/** Where a card's content came from, as a reader sees it. */
export const sourceText = (value: unknown): string | undefined =>
  isRecord(value) ? (textOf(value.url) ?? textOf(value.label)) : textOf(value);
