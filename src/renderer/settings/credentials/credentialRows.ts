/*
 * Turns provider keys, data sources and custom secrets into one row type, and holds the rules for
 * sorting, filtering and flagging those rows. Each kind has its own mapper, which works out the
 * status and keeps the full source object in `target` for the editor. Apart from the default clock
 * of the date text, the functions depend on their arguments alone. The types of providers and
 * sources are derived from the router, so a change there shows up here as a type error.
 */
import type { inferRouterOutputs } from '@trpc/server';
import type { AppRouter } from '#main/router/index.ts';

type Outputs = inferRouterOutputs<AppRouter>;
export type SourceEntry = Outputs['playbookSources']['listCredentialSources']['sources'][number];
type Provider = keyof Outputs['settings']['getApiKeyStatus'];

/** They stand in the order of the table. */
export const KIND_LABELS = { model: 'AI model', tool: 'Web search', source: 'Data source', custom: 'Custom' };
export const STATUS_LABELS = { ok: 'Saved', failed: 'Failed', managed: 'Managed', off: 'Not set' };
type Kind = keyof typeof KIND_LABELS;
export type RowFilter = 'all' | 'attention' | Kind;

export interface ProviderStatus {
  provider: Provider;
  name: string;
  sub: string;
  kind: 'model' | 'tool';
  isSet: boolean;
  masked: string | null;
  check: { ok: boolean; at: string; error?: string | undefined } | null;
  managed: boolean;
  required: boolean;
  helpUrl: string;
}

interface CustomCredential {
  name: string;
  fields: string[];
  playbooks: { id: string; name: string }[];
}

export interface CredentialRow {
  /**
   * Starts with the type of the target, then the name or ids, as in `provider:openai`. The table
   * finds rows by the end of this string, so its last part must stay the name.
   */
  id: string;
  name: string;
  sub: string;
  kind: Kind;
  status: keyof typeof STATUS_LABELS;
  detail: string | null;
  note: string | null;
  usedBy: { id: string; name: string }[];
  checkedAt: string | null;
  required: boolean;
  target:
    | ({ type: 'provider' } & ProviderStatus)
    | ({ type: 'source' } & SourceEntry)
    | ({ type: 'custom' } & CustomCredential);
}

const MANAGED = 'Provided by Tavrin';
/**
 * Recognises a used-up allowance by the wording of the error alone. "Daily quota reached" matches;
 * a message that puts it differently would leave the row as `managed`.
 */
const ALLOWANCE_USED = /daily (allowance|cap|quota)/i;

/**
 * Adds a plain "s" for any count but 1, as in "0 fields" and "1 field", so it suits only nouns
 * with a regular plural.
 */
export const counted = (count: number, noun: string) => `${count} ${noun}${count === 1 ? '' : 's'}`;

/**
 * The user's own key comes before managed access. A stored key counts as `ok` until a check says
 * otherwise, so one that was never checked isn't failed. `required` is dropped as soon as either
 * kind of access exists.
 */
function providerRow(key: ProviderStatus): CredentialRow {
  const { isSet, managed, check } = key;
  const failed = isSet && check?.ok === false;
  return {
    id: `provider:${key.provider}`,
    name: key.name,
    sub: key.sub,
    kind: key.kind,
    status: failed ? 'failed' : isSet ? 'ok' : managed ? 'managed' : 'off',
    detail: isSet ? (key.masked ?? 'Key saved') : managed ? MANAGED : null,
    note: failed ? (check.error ?? null) : null,
    usedBy: [],
    checkedAt: check?.at ?? null,
    required: key.required && !isSet && !managed,
    target: { type: 'provider', ...key },
  };
}

function sourceState({
  storedFields,
  managed,
  lastError,
}: SourceEntry): Pick<CredentialRow, 'status' | 'note' | 'detail'> {
  // Any stored field puts the source on the user's own credentials, and then each error counts as
  // a failure.
  if (storedFields.length > 0) {
    return {
      status: lastError ? 'failed' : 'ok',
      note: lastError,
      detail: `${counted(storedFields.length, 'field')} saved`,
    };
  }
  if (!managed) return { status: 'off', note: null, detail: null };
  // On the shared key only a used-up allowance counts as failed, because the user can act on it by
  // adding a key. Other errors are left out of the row.
  return ALLOWANCE_USED.test(lastError ?? '')
    ? {
        status: 'failed',
        note: 'Daily allowance used up — add your own key to keep running',
        detail: MANAGED,
      }
    : { status: 'managed', note: null, detail: MANAGED };
}

const sourceRow = (entry: SourceEntry): CredentialRow => ({
  id: `source:${entry.mcpId}:${entry.sourceTypeId}`,
  name: entry.label,
  sub: entry.description ?? entry.mcpName,
  kind: 'source',
  ...sourceState(entry),
  usedBy: entry.playbooks,
  checkedAt: entry.lastSuccess,
  required: false,
  target: { type: 'source', ...entry },
});

const customRow = (credential: CustomCredential): CredentialRow => ({
  id: `custom:${credential.name}`,
  name: credential.name,
  sub: credential.fields.join(', '),
  kind: 'custom',
  status: 'ok',
  detail: `${counted(credential.fields.length, 'field')} saved`,
  note: null,
  usedBy: credential.playbooks,
  checkedAt: null,
  required: false,
  target: { type: 'custom', ...credential },
});

export function buildCredentialRows(input: {
  providers: ProviderStatus[];
  sources: SourceEntry[];
  custom: CustomCredential[];
}): CredentialRow[] {
  // The position in `KIND_LABELS` is the sort key: model 0, tool 1, source 2, custom 3. Within a
  // kind the names decide, so Anthropic, Google and OpenAI come before Tavily.
  const rank = ({ kind }: CredentialRow) => Object.keys(KIND_LABELS).indexOf(kind);
  return [
    ...input.providers.map(providerRow),
    ...input.sources.map(sourceRow),
    ...input.custom.map(customRow),
  ].toSorted((a, b) => rank(a) - rank(b) || a.name.localeCompare(b.name));
}

/**
 * An unset credential matters only when it is required or some workflow uses it. `ok` and
 * `managed` rows never need attention.
 */
export const needsAttention = ({ status, required, usedBy }: CredentialRow): boolean =>
  status === 'failed' || (status === 'off' && (required || usedBy.length > 0));

/**
 * An empty query matches each row, since any text includes the empty string. The query is sought
 * as one phrase, without regard to case, in the name, the subtitle and the names of the workflows.
 */
export function filterRows(rows: CredentialRow[], filter: RowFilter, query: string): CredentialRow[] {
  const wanted = query.trim().toLowerCase();
  return rows.filter(
    (row) =>
      (filter === 'all' || filter === row.kind || (filter === 'attention' && needsAttention(row))) &&
      [row.name, row.sub, ...row.usedBy.map(({ name }) => name)].join(' ').toLowerCase().includes(wanted),
  );
}

/**
 * Null and unreadable dates both parse to NaN and give "Never". Units are rounded down: 90 minutes
 * is "1 hour ago" and 1500 minutes is "Yesterday", which here means 24 to 48 hours back. A time
 * slightly in the future gives negative minutes and so "Just now". From 30 days on, the date
 * itself is shown.
 */
export function formatLastChecked(iso: string | null, now = Date.now()): string {
  const time = Date.parse(iso ?? '');
  if (Number.isNaN(time)) return 'Never';
  const minutes = Math.floor((now - time) / 60_000);
  const days = Math.floor(minutes / 1440);
  if (minutes < 1) return 'Just now';
  if (minutes < 60) return `${counted(minutes, 'minute')} ago`;
  if (days < 1) return `${counted(Math.floor(minutes / 60), 'hour')} ago`;
  if (days === 1) return 'Yesterday';
  return days < 30 ? `${days} days ago` : new Date(time).toLocaleDateString();
}
