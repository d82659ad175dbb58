/*
 * Lists the credentials in one table, with filters, a search and the dialogs that edit or add
 * them. A hook joins seven reads and the fixed list of providers into rows, and the component
 * narrows those rows by filter and query. The open editor is remembered by row id rather than by
 * row, so a refetch after a change hands it fresh data. The address can also choose what opens,
 * through its `focus` parameter, and closing a dialog has to clear that as well.
 */
import { Plus } from 'lucide-react';
import { useState } from 'react';
import { useSearchParams } from 'react-router';
import { KEY_PAGES } from '#renderer/chat/keys/KeyFields.tsx';
import { useModelAccess } from '#renderer/chat/session/useModelAccess.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { PageHeading } from '#renderer/ui/Page.tsx';
import { Table, Td, Th } from '#renderer/ui/Table.tsx';
import { Button } from '#renderer/ui/Button.tsx';
import { Chip } from '#renderer/ui/Chip.tsx';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { SearchField } from '#renderer/ui/SearchField.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { CredentialEditor } from './CredentialEditor.tsx';
import {
  buildCredentialRows,
  counted,
  filterRows,
  formatLastChecked,
  KIND_LABELS,
  needsAttention,
  STATUS_LABELS,
  type CredentialRow,
  type RowFilter,
} from './credentialRows.ts';
import { AddCustomCredentialDialog } from './CustomEditor.tsx';

/**
 * `as const` keeps `provider` and `kind` as literal types, which lets `provider` index the answers
 * of the key queries. The order here doesn't reach the screen, since the rows are sorted later by
 * kind and name.
 */
const PROVIDERS = [
  {
    provider: 'anthropic',
    name: 'Anthropic',
    sub: 'Claude models',
    kind: 'model',
    helpUrl: KEY_PAGES.anthropic,
  },
  {
    provider: 'openai',
    name: 'OpenAI',
    sub: 'GPT models and voice',
    kind: 'model',
    helpUrl: KEY_PAGES.openai,
  },
  { provider: 'google', name: 'Google', sub: 'Gemini models', kind: 'model', helpUrl: KEY_PAGES.google },
  {
    provider: 'tavily',
    name: 'Tavily',
    sub: 'Searching the web',
    kind: 'tool',
    helpUrl: 'https://app.tavily.com',
  },
] as const;

/**
 * The chips keep this order: "All", "Needs attention", then the kinds as `KIND_LABELS` lists them.
 * A kind added there gets its chip without a change here. The cast is needed because
 * `Object.entries` types its keys as plain strings.
 */
const FILTERS = Object.entries({ all: 'All', attention: 'Needs attention', ...KIND_LABELS }) as [
  RowFilter,
  string,
][];
/**
 * The pill colour for each status. A row that is `off` but needed gets the tone `needs` instead,
 * which the table row decides.
 */
const TONES = { ok: 'done', failed: 'failed', managed: 'running', off: 'neutral' } as const;
/** The section itself, as the search of the settings names it. */
const ANCHOR = 'credentials';

/**
 * Joins the reads into rows on each render. A read that has no data yet counts as empty, so rows
 * can first appear without sources, custom secrets or usage and gain them as the answers arrive.
 */
export function useCredentialRows(workspaceId: string) {
  const { canUseLLM } = useModelAccess();
  // Reads again on each mount even when the cache still counts as fresh, so that a key changed
  // elsewhere shows up once the table opens.
  const fresh = { refetchOnMount: 'always' } as const;
  const status = api.settings.getApiKeyStatus.useQuery(undefined, fresh);
  const previews = api.settings.getApiKeyPreviews.useQuery(undefined, fresh);
  const checks = api.settings.getApiKeyChecks.useQuery(undefined, fresh);
  const managed = api.settings.getManagedCredentialAvailability.useQuery();
  const sources = api.playbookSources.listCredentialSources.useQuery({ workspaceId }, fresh);
  const custom = api.websiteCredentials.list.useQuery(undefined, fresh);
  const usage = api.websiteCredentials.listUsage.useQuery(undefined, fresh);
  const reads = [status, previews, checks, managed, sources, custom, usage];
  const rows = buildCredentialRows({
    providers: PROVIDERS.map((entry) => {
      const { provider } = entry;
      const isSet = status.data?.[provider] ?? false;
      // A check is passed on only while a key is set. Otherwise the verdict on a removed key would
      // still fill "Last checked". `required` can be true for the Anthropic row alone, so without
      // model access one row is flagged and not each model provider.
      const state = {
        isSet,
        masked: previews.data?.[provider] ?? null,
        check: isSet ? (checks.data?.[provider] ?? null) : null,
        managed: managed.data?.[provider] ?? false,
        // Any one provider's key is enough.
        required: provider === 'anthropic' && !canUseLLM,
      };
      // The new `state` object is the one written to. With the arguments swapped, the live values
      // would be written into the shared `PROVIDERS` entries.
      return Object.assign(state, entry);
    }),
    sources: sources.data?.sources ?? [],
    custom: (custom.data ?? []).map(({ name, fields }) => ({
      name,
      fields,
      playbooks: usage.data?.find((used) => used.name === name)?.playbooks ?? [],
    })),
  });
  // `rows` stays undefined until the key status is there, since before that each provider would
  // look unset. `isComplete` tells whether a credential missing from the rows is truly absent or
  // just not loaded yet. `error` is the first one found among the reads and doesn't hold back the
  // rows, so the table and the error can show together.
  return {
    rows: status.data && rows,
    isComplete: sources.isSuccess && custom.isSuccess,
    error: reads.find((read) => read.error)?.error,
    sourceErrors: sources.data?.errors ?? [],
    // Reads all seven again, including those that succeeded. The results come back through the
    // hooks, so the promises are dropped.
    refreshAll: () => reads.forEach((read) => void read.refetch()),
  };
}

/** With `focus` in the address, that credential's editor opens, or the form that adds it. */
export function CredentialsTable() {
  const workspaceId = useActiveProjectId();
  const { rows, isComplete, error, sourceErrors, refreshAll } = useCredentialRows(workspaceId);
  const [params, setParams] = useSearchParams();
  const [filter, setFilter] = useState<RowFilter>('all');
  const [query, setQuery] = useState('');
  const [openId, setOpenId] = useState<string>();
  const [isAdding, setAdding] = useState(false);
  // The value `credentials` points at the whole section, not at one credential, so it must not
  // open an editor or the add form.
  const focus = params.get('focus') === ANCHOR ? null : params.get('focus');
  // `focus` carries just the end of a row id: `openai` finds `provider:openai`, and
  // `supplier-portal` finds `custom:supplier-portal`. When a refetch no longer brings the row,
  // this becomes undefined and the editor goes away.
  const opened = rows?.find(({ id }) => id === openId || (focus && id.endsWith(`:${focus}`)));
  const shown = rows && filterRows(rows, filter, query);
  // Shared by the editor and the add form. `focus` has to leave the address, or the same dialog
  // would open again on the next render. `replace` keeps the Back button from returning to the
  // address that opened it.
  const close = () => {
    setOpenId(undefined);
    setAdding(false);
    if (focus) setParams({ section: 'credentials' }, { replace: true });
  };
  // The add form opens by its button, or when `focus` names a credential that isn't in the rows,
  // with that name filled in. The second case waits for `isComplete`; otherwise the form would
  // flash up for a credential whose read is still running.
  return (
    <>
      <PageHeading
        title="Credentials"
        subtitle="The keys and secrets that your agents work with."
        actions={
          <Button onClick={() => setAdding(true)}>
            <Plus /> Add credential
          </Button>
        }
      />
      <div className="mb-2 flex flex-wrap items-center gap-1">
        {FILTERS.map(([value, label]) => {
          // Counted without the search text, so the numbers on the chips stay still while someone
          // types.
          const count = filterRows(rows ?? [], value, '').length;
          // An empty filter is hidden unless it is the chosen one. After the last failed key is
          // mended under "Needs attention", the chip stays with a count of 0 and still shows why
          // the table is empty.
          return (
            (count > 0 || filter === value) && (
              <Chip key={value} on={filter === value} count={count} onClick={() => setFilter(value)}>
                {label}
              </Chip>
            )
          );
        })}
        <SearchField
          size="sm"
          label="Search credentials"
          className="ml-auto w-44"
          value={query}
          onChange={setQuery}
        />
      </div>
      <Sheet data-setting={ANCHOR} tabIndex={-1} className="@container">
        {!shown && !error && <LoadingRows />}
        {shown?.length === 0 && (
          <EmptyState title="No credential matches" text="Try other words, or another filter." />
        )}
        {shown && shown.length > 0 && (
          <Table aria-label="Credentials">
            <thead>
              <tr>
                <Th>Name</Th>
                <Th className="w-24 @max-2xl:hidden">Kind</Th>
                <Th className="w-27">Key</Th>
                <Th>Status</Th>
                <Th className="w-24 @max-2xl:hidden">Used by</Th>
                <Th className="w-28 @max-2xl:hidden">Last checked</Th>
                <Th className="w-25">
                  <span className="sr-only">Actions</span>
                </Th>
              </tr>
            </thead>
            <tbody>
              {shown.map((row) => (
                <CredentialTableRow key={row.id} row={row} onOpen={() => setOpenId(row.id)} />
              ))}
            </tbody>
          </Table>
        )}
        {error && (
          <ErrorState title="Some credentials could not be read" text={error.message} onRetry={refreshAll} />
        )}
      </Sheet>
      {sourceErrors.map(({ mcpId, mcpName, error: reason }) => (
        <p key={mcpId} className="mt-2 text-ui text-failed-ink">
          The data sources of {mcpName} could not be listed: {reason}
        </p>
      ))}
      {opened && (
        <CredentialEditor
          key={opened.id}
          row={opened}
          workspaceId={workspaceId}
          onChanged={refreshAll}
          onClose={close}
        />
      )}
      {(isAdding || (focus && rows && isComplete && !opened)) && (
        <AddCustomCredentialDialog initialName={focus ?? ''} onSaved={refreshAll} onClose={close} />
      )}
    </>
  );
}

function CredentialTableRow({ row, onOpen }: { row: CredentialRow; onOpen: () => void }) {
  const attention = needsAttention(row);
  const lack = row.required ? 'Required to run anything' : 'Workflows depend on this';
  // Only a missing key gets the general reason. A failed row needs attention too, but it keeps its
  // own note with the error. A source that is `off` and used by two workflows reads "Workflows
  // depend on this", and one that nothing uses has no note.
  const note = row.status === 'off' && attention ? lack : row.note;
  // A managed row says "Manage" although the user has stored no key for it, since it works as it
  // is.
  const action = row.status === 'off' ? 'Add key' : 'Manage';
  return (
    <tr
      data-attention={attention || undefined}
      onClick={onOpen}
      className="h-13 cursor-pointer hover:bg-hover"
    >
      <Td>
        <p title={row.name} className="truncate font-semibold">
          {row.name}
        </p>
        <p title={row.sub} className="truncate text-small text-ink-2">
          {row.sub}
        </p>
      </Td>
      <Td className="@max-2xl:hidden">
        <Pill>{KIND_LABELS[row.kind]}</Pill>
      </Td>
      <Td className="text-small">
        {row.detail ? <span className="font-mono">{row.detail}</span> : <i className="text-ink-3">No key</i>}
      </Td>
      <Td className="py-1.5">
        <Pill tone={row.status === 'off' && attention ? 'needs' : TONES[row.status]}>
          {STATUS_LABELS[row.status]}
        </Pill>
        {note && (
          <p title={note} className="line-clamp-2 text-small text-ink-2">
            {note}
          </p>
        )}
      </Td>
      <Td className="text-ink-2 @max-2xl:hidden">
        {row.usedBy.length > 0 ? counted(row.usedBy.length, 'workflow') : '—'}
      </Td>
      <Td className="text-ink-2 @max-2xl:hidden">{formatLastChecked(row.checkedAt)}</Td>
      <Td figures>
        {/* The row's one tab stop. Its click reaches the row. */}
        <Button size="sm" aria-label={`${action} ${row.name}`}>
          {action}
        </Button>
      </Td>
    </tr>
  );
}
