/*
 * Holds what differs between the demo rooms: their slash queries and the sentence that sums up a
 * batch of records. digestsOf groups records by run or by day and hands each group to the room's
 * digestLine, which picks out the flagged records and names one to start with. kvDetailLine works
 * apart from this and condenses a single record's payload into a short line. The configs are built
 * while the module loads, so the slash commands they name must already be registered by then.
 */
import { formatFieldValue } from '#renderer/cards/formatFieldValue.ts';
import type { SlashItem } from '#renderer/chat/composer/SlashCommandDropdown.tsx';
import { countOf } from '#shared/countOf.ts';
import { textOf } from '#shared/isRecord.ts';
import {
  getDecisionCommand,
  type DemoProgramId,
  type DemoRecord,
  type DemoRecordDescriptor,
} from '#shared/rooms/index.ts';

/**
 * The regular expression has no global flag, so repeated test calls keep no position between
 * headlines.
 */
const FEATURED_SHIPMENT = /Harlow Foods|KVLU4471902/;
const LONG_FORMATS = new Set(['link', 'attachment', 'verification']);
const SENTENCE_KEYS = new Set(['summary']);
const DETAILS = 3;

interface SlashQuery extends SlashItem {
  message: string;
  reviewQuestion: string | undefined;
}

export interface KvConfig {
  programId: DemoProgramId;
  slashQueries: readonly SlashQuery[];
  /** What the room says of the records that were filed together. */
  digestLine: (group: readonly DemoRecord[]) => string;
}

/**
 * Throws on an unknown id. As KV_CONFIGS calls this at load time, a mistyped id fails on import
 * and not when somebody opens the menu. The first character of the registered slash command is cut
 * off to give the bare command name.
 */
function registeredSlashQuery(id: string): SlashQuery {
  const command = getDecisionCommand(id);
  if (!command) throw new Error(`Missing registered Kel Vane command: ${id}`);
  return {
    id,
    command: command.slashCommand.slice(1),
    label: command.menuLabel,
    description: command.menuDescription,
    message: command.message,
    reviewQuestion: command.requiredReview?.question,
  };
}

/**
 * A missing value reaches the test as an empty string, so the test decides what absence means. A
 * shipment without health counts as late because '' is not 'on_track', while a quote without a
 * status is not new.
 */
const flaggedBy = (group: readonly DemoRecord[], key: string, isFlagged: (value: string) => boolean) =>
  group.filter(({ payload }) => isFlagged(textOf(payload[key]) ?? ''));

const headlineOf = (record: DemoRecord | undefined) => `"${record?.headline ?? ''}"`;

export const KV_CONFIGS: Readonly<Record<DemoProgramId, KvConfig>> = {
  'kv-shipments': {
    programId: 'kv-shipments',
    slashQueries: [registeredSlashQuery('kv-shipments.delays')],
    digestLine(group) {
      const late = flaggedBy(group, 'health', (health) => health !== 'on_track');
      // The featured shipment wins over other late ones, then the first late one, then the first
      // of the group. With A on track, B without health and Harlow Foods held, two are late and
      // Harlow Foods is named although B comes earlier.
      const first = headlineOf(
        late.find(({ headline }) => FEATURED_SHIPMENT.test(headline)) ?? late[0] ?? group[0],
      );
      if (group.length === 1) return `Filed one: ${first}.`;
      return late.length > 0
        ? `Scanned ${group.length} shipments — ${countOf(late.length, 'exception')} on the wall. Start with ${first}.`
        : `Scanned ${group.length} shipments — all tracking to promise. Nothing needs you.`;
    },
  },
  'kv-quotes': {
    programId: 'kv-quotes',
    slashQueries: [registeredSlashQuery('kv-quotes.quote')],
    digestLine(group) {
      const fresh = flaggedBy(group, 'status', (status) => status === 'new');
      const first = headlineOf(fresh[0] ?? group[0]);
      if (group.length === 1) return `New RFQ in: ${first}.`;
      return fresh.length > 0
        ? `${group.length} RFQs on the desk — ${fresh.length} new. Next up: ${first}.`
        : `${group.length} RFQs on the desk — all quoted, awaiting replies.`;
    },
  },
  'kv-messages': {
    programId: 'kv-messages',
    slashQueries: [registeredSlashQuery('kv-messages.overnight')],
    digestLine(group) {
      // Matches part of the value, so 'needs_reply' counts as open. Only the number is used here:
      // the line names the first message of the group, open or not.
      const open = flaggedBy(group, 'priority', (priority) => priority.includes('reply')).length;
      const first = headlineOf(group[0]);
      if (group.length === 1) return `Filed one: ${first}.${open > 0 ? ' It needs a reply.' : ''}`;
      const replies = open > 0 ? `, ${open} need${open === 1 ? 's' : ''} a reply` : '';
      return `While you slept: ${group.length} messages triaged${replies}. Start with ${first}.`;
    },
  },
  'kv-books': {
    programId: 'kv-books',
    slashQueries: [registeredSlashQuery('kv-books.invoices')],
    digestLine(group) {
      // Any bucket whose text contains 'posting' counts as ready, so renaming a bucket value can
      // change this count without a type error.
      const ready = flaggedBy(group, 'bucket', (bucket) => bucket.includes('posting'));
      const first = headlineOf(ready[0] ?? group[0]);
      if (group.length === 1) return `Coded one: ${first}.`;
      return ready.length > 0
        ? `${group.length} items on the ledger — ${ready.length} ready to post. Start with ${first}.`
        : `${group.length} items on the ledger — nothing waiting on you.`;
    },
  },
};

/** One line for each run, and for each day of what was filed by hand. */
export function digestsOf({ digestLine }: KvConfig, records: readonly DemoRecord[]) {
  // Records with a run id share a group whatever their day. The others are grouped by calendar day
  // in the local time zone, so a record filed near midnight can fall on a different day on another
  // machine. The prefix keeps these day keys apart from run ids, and groups keep the order in
  // which their first record appears.
  const groups = Map.groupBy(
    records,
    ({ runId, createdAt }) => runId ?? `manual:${new Date(createdAt).toDateString()}`,
  );
  // The digest carries the time of its newest record. Comparing the times as text works because
  // ISO timestamps of one format sort by time, and reduce needs no starting value because a group
  // exists only once it has a record.
  return [...groups].map(([key, group]) => ({
    id: `digest:${key}`,
    at: group.map(({ createdAt }) => createdAt).reduce((a, b) => (a > b ? a : b)),
    line: digestLine(group),
  }));
}

/**
 * Drops long formats, the summary, empty values and a value that merely repeats the status label,
 * ignoring case. The cut to three comes after those filters, so a dropped field does not use up a
 * place and a later one moves up.
 */
export const kvDetailLine = (
  { fields }: DemoRecordDescriptor,
  payload: DemoRecord['payload'],
  statusLabel: string,
): string =>
  fields
    .filter(({ key, format }) => !LONG_FORMATS.has(format) && !SENTENCE_KEYS.has(key))
    .map(({ key, format }) => formatFieldValue(payload[key], format))
    .filter((detail) => detail !== '' && detail.toLowerCase() !== statusLabel.toLowerCase())
    .slice(0, DETAILS)
    .join(' · ');
