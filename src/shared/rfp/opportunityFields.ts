import { isRecord, textOf } from '../isRecord.ts';

const texts = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((item) => typeof item === 'string') : [];

/** What is staged of an opportunity, however its source names things. Nothing for an item that can't be named. */
export function rfpRecordToStagedFields(item: unknown) {
  if (!isRecord(item)) return undefined;
  const text = (...names: string[]) => names.map((name) => textOf(item[name])).find(Boolean);
  const url = text('url', 'link', 'href');
  const title = text('title', 'name');
  const externalId = text('externalId', 'id', 'noticeId') ?? url ?? title;
  if (!externalId) return undefined;
  const naicsCodes = texts(item.naicsCodes);
  const [sourceUrl, discoveryUrl] = [text('sourceUrl'), text('discoveryUrl')];
  return {
    externalId,
    sourceId: text('sourceId') ?? 'unknown',
    title: title ?? 'Untitled',
    agency: text('agency'),
    type: text('type', 'noticeType'),
    solicitationNumber: text('solicitationNumber'),
    naics: naicsCodes[0] ?? null,
    naicsCodes,
    postedDate: text('postedDate'),
    responseDeadline: text('responseDeadline'),
    setAside: text('setAside'),
    url: url ?? '',
    ...(sourceUrl && { sourceUrl }),
    ...(discoveryUrl && { discoveryUrl }),
    summary: text('summary'),
    estimatedValue: typeof item.estimatedValue === 'number' ? item.estimatedValue : undefined,
    locations: texts(item.locations),
    attachmentUrls: texts(item.attachmentUrls),
    contactEmail: text('contactEmail'),
    pscCodes: texts(item.pscCodes),
  };
}

/** The id as it stands: finalizing marks this key as seen, and the next run filters its finds by `externalId`. */
export const opportunityKey = ({ externalId }: { externalId: string }): string => externalId;
