export type RecordFieldFormat =
  | 'text'
  | 'link'
  | 'score'
  /** In US dollars. */
  | 'currency'
  | 'date'
  /** A deadline. */
  | 'days_left'
  | 'attachment'
  | 'list_primary'
  | 'verification';

export interface RecordField {
  key: string;
  label: string;
  format: RecordFieldFormat;
}

/** The payload fields that name the Gmail thread of a record. */
interface ThreadFields {
  threadIdField: string;
  messageIdField?: string;
  urlField?: string;
}

/** How the records of one type look as cards. */
export interface PackRecordTypeDescriptor {
  /** The card's topic. */
  scopeLabel: string;
  /** In the order in which the card shows them. */
  fields: readonly RecordField[];
  contributingPackIds: readonly string[];
  sourceRefFrom?: ThreadFields;
  action?: ({ kind: 'draft_reply' } & ThreadFields) | { kind: 'start_tailor'; requirementsField: string };
  importanceFrom?:
    | { kind: 'tiers'; field: string; map: Readonly<Record<string, number>>; default: number }
    | { kind: 'scale'; field: string; min?: number; max?: number; default: number };
  feedRollup?: { importanceBase?: number };
  /** A run that wrote such records gets a briefing as well. */
  narrativeAllowed?: boolean;
}

const field = (key: string, label: string, format: RecordFieldFormat = 'text'): RecordField => ({
  key,
  label,
  format,
});

/** The names are stored with every card: never rename one. */
const RECORD_TYPES: Readonly<Record<string, PackRecordTypeDescriptor>> = {
  rfp_opportunity: {
    scopeLabel: 'RFP opportunity',
    fields: [
      field('agency', 'Agency'),
      field('responseDeadline', 'Due', 'days_left'),
      field('estimatedValue', 'Estimated value', 'currency'),
      field('score', 'Match', 'score'),
      field('locations', 'Location', 'list_primary'),
      field('setAside', 'Set-aside'),
      field('solicitationNumber', 'Solicitation'),
      field('naicsCodes', 'NAICS', 'list_primary'),
      field('attachments', 'Documents', 'attachment'),
      field('verificationLevel', 'Verification', 'verification'),
      field('url', 'Notice', 'link'),
    ],
    contributingPackIds: ['federal-rfp', 'sled-rfp'],
    action: { kind: 'start_tailor', requirementsField: 'requirements' },
    importanceFrom: { kind: 'scale', field: 'score', default: 60 },
  },
  email_triage: {
    scopeLabel: 'Inbox',
    fields: [
      field('priority', 'Priority'),
      field('sender', 'From'),
      field('subject', 'Subject'),
      field('receivedAt', 'Received', 'date'),
      field('whyItMatters', 'Why it matters'),
      field('suggestedAction', 'Suggested action'),
    ],
    contributingPackIds: ['email-triage'],
    action: { kind: 'draft_reply', threadIdField: 'threadId', messageIdField: 'messageId', urlField: 'url' },
    importanceFrom: {
      kind: 'tiers',
      field: 'priority',
      map: { 'Reply needed': 85, 'Decision/action': 78 },
      default: 60,
    },
  },
  stock_position: {
    scopeLabel: 'Watchlist',
    fields: [
      field('lastPrice', 'Price', 'currency'),
      field('changeLabel', 'Day'),
      field('consensus', 'Analysts'),
      field('targetMean', 'Mean target', 'currency'),
      field('asOf', 'As of', 'date'),
    ],
    contributingPackIds: ['stock-watch'],
    feedRollup: { importanceBase: 40 },
    // The cards hold figures alone: the day's news reach Home through the briefing.
    narrativeAllowed: true,
  },
  room_result: {
    scopeLabel: 'Room result',
    fields: [field('finding', 'Finding')],
    contributingPackIds: [],
    importanceFrom: {
      kind: 'tiers',
      field: 'priority',
      map: { high: 80, normal: 60 },
      default: 60,
    },
  },
  program_work_session: {
    scopeLabel: 'Review',
    fields: [field('summary', 'Summary'), field('completedAt', 'Completed', 'date')],
    contributingPackIds: [],
  },
  knowledge_gap: {
    scopeLabel: 'Question for you',
    fields: [field('label', 'About'), field('why', 'Why it matters')],
    contributingPackIds: [],
    importanceFrom: { kind: 'scale', field: 'priorImportance', default: 50 },
  },
};

// Models write the name: "constructor" is no record type.
export const isKnownPackRecordType = (recordType: string): boolean => Object.hasOwn(RECORD_TYPES, recordType);

export const getPackRecordType = (recordType: string): PackRecordTypeDescriptor | undefined =>
  isKnownPackRecordType(recordType) ? RECORD_TYPES[recordType] : undefined;
