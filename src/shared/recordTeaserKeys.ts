/** The payload fields that a record card takes its teaser from: the first that holds text. */
export const RECORD_TEASER_KEYS = [
  'whyItMatters',
  'summary',
  'rationale',
  'snippet',
  'subject',
  'statusLabel',
  'lane',
  'consensus',
] as const;
