/** When two records, perhaps of two sources, speak of one solicitation. */
import { hashJson } from '#main/lib/index.ts';
import { textOf } from '#shared/isRecord.ts';
import { officialNoticeUrl, PUBLIC_WEB_SOURCE, publicRfpLink } from '#shared/rfp/index.ts';

type Fields = Record<string, unknown>;

const lowerCased = (value: unknown) => textOf(value)?.toLowerCase() ?? '';

export const plainNumber = (value: unknown): string => lowerCased(value).replace(/[^a-z\d]/g, '');

/** Issuer and number as the record claims them. */
function claimedIdentity({ agency, solicitationNumber }: Fields): string | null {
  const number = plainNumber(solicitationNumber);
  const issuer = lowerCased(agency)
    .replace(/\b(?:department|dept|authority|agency)\b/g, '')
    .replace(/[^a-z\d]+/g, ' ')
    .trim();
  return number.length >= 3 && issuer.length >= 4 ? hashJson([issuer, number]) : null;
}

/** Names a solicitation whichever source reports it; null unless an official notice backs the record. */
const verifiedSolicitationIdentity = (record: Fields): string | null =>
  (officialNoticeUrl(record.sourceUrl) ?? officialNoticeUrl(record.url)) ? claimedIdentity(record) : null;

export function noticeMarks(record: Fields) {
  const links = [record.sourceUrl, record.url].flatMap(
    (url) => officialNoticeUrl(url) ?? publicRfpLink({ url }).url ?? [],
  );
  return {
    sourceId: record.sourceId,
    externalId: record.externalId,
    number: plainNumber(record.solicitationNumber),
    claimed: claimedIdentity(record),
    isVerified: verifiedSolicitationIdentity(record) !== null,
    links,
  };
}
type NoticeMarks = ReturnType<typeof noticeMarks>;

/**
 * Undefined when nothing tells either way. A link proves least: an issuer may put all its notices on one page,
 * so other numbers, or other ids of one data source, count for more.
 */
export function isSameNotice(a: NoticeMarks, b: NoticeMarks): boolean | undefined {
  const isOneSource = a.sourceId === b.sourceId;
  if (isOneSource && a.externalId === b.externalId) return true;
  if (a.claimed && a.claimed === b.claimed && (a.isVerified || b.isVerified)) return true;
  if (a.number && b.number && a.number !== b.number) return false;
  if (isOneSource && a.sourceId !== PUBLIC_WEB_SOURCE) return false;
  return a.links.some((link) => b.links.includes(link)) || undefined;
}
