/*
 * Shows one connection's page: its tools with their switches and approval marks, the workflows
 * allowed to write unasked, and the latest calls. Changes to tools gather in a local draft that
 * starts from the stored settings and reaches the server only on Save, after which the connection
 * list is refetched and the draft dropped. The sections below the tools run their own queries by
 * connection id and act at once, apart from that draft.
 */
import { ArrowLeft, Check, Copy, X } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Link } from 'react-router';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Checkbox } from '#renderer/ui/Checkbox.tsx';
import { Chip } from '#renderer/ui/Chip.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { timeAgo } from '#renderer/ui/formatTimeAgo.ts';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { PageGroup, PageHeading } from '#renderer/ui/Page.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { Switch } from '#renderer/ui/Switch.tsx';
import { Table, Td, Th } from '#renderer/ui/Table.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { useMinute } from '#renderer/ui/useMinute.ts';
import type { Connection } from '#shared/schemas/connection.ts';
import { ConnectionResourceInfo, ConnectionStatus } from '../connectionFacts.tsx';
import { readChoices, toStored, withMode, withName, type ToolChoices } from './toolChoices.ts';

/**
 * How long the check mark replaces the copy icon.
 */
const COPIED_MS = 2000;
/**
 * In display order. `as const` keeps the first items as literal types, so that they can be
 * compared with `choices.mode` and passed to `withMode`.
 */
const MODES = [
  ['none', 'None'],
  ['all', 'All'],
  ['custom', 'Custom'],
] as const;

/** Which tools of a connection agents may use, and which run without asking. Saved as a whole. */
export function ConnectionToolPanel({ connection }: { connection: Connection }) {
  const { id, name, status } = connection;
  const utils = api.useUtils();
  // Asked only while connected. A disabled query is not loading and has no error, so without
  // cached tools the panel falls through to "No tools" instead of showing loading rows for good.
  const tools = api.connections.listTools.useQuery({ id }, { staleTime: 0, enabled: status === 'connected' });
  // Undefined means that nothing is unsaved, which is also what disables Save.
  const [edited, setEdited] = useState<ToolChoices>();
  // Until the first edit this follows the stored connection. From then on the draft wins, and a
  // refetched connection does not overwrite it.
  const choices = edited ?? readChoices(connection);
  // Empty until the tools have loaded, which the mode chips and the empty state both have to cope
  // with.
  const toolNames = tools.data?.map((tool) => tool.name) ?? [];
  const update = api.connections.updateToolSettings.useMutation({
    // Returning the promise matters: the mutation waits for it before the callback given to
    // `mutate` runs. The list is thus refreshed before the draft is dropped, and the old settings
    // don't flash up in between. On an error the draft stays, so Save can be pressed again.
    onSuccess: () => utils.connections.list.invalidate(),
    onError: toastError,
  });

  // Sends the full settings, not a difference. Mode "all" is stored as `['*']`, "none" as null,
  // and "custom" with nothing marked as an empty list.
  const save = () =>
    update.mutate(
      { id, ...toStored(choices) },
      {
        // `choices` is the object from the render in which Save was pressed, and the comparison is
        // by identity. Flipping a switch meanwhile puts a new object in the draft, so that one is
        // kept and Save stays enabled.
        onSuccess() {
          toast.success('Tool settings saved');
          // What was changed while it was being saved is still to be saved.
          setEdited((latest) => (latest === choices ? undefined : latest));
        },
      },
    );

  return (
    <>
      <Link
        to="?section=connections"
        className="mb-2 flex w-fit items-center gap-1.5 rounded-1 text-ui font-medium text-ink-2 hover:text-ink"
      >
        <ArrowLeft /> Connections
      </Link>
      <PageHeading
        title={
          <span className="flex flex-wrap items-center gap-2 wrap-anywhere">
            {name} <ConnectionStatus status={status} />
          </span>
        }
        subtitle="Choose the tools agents may use, and which run without asking you."
        actions={
          <>
            <CopyConfigButton />
            <Button variant="accent" disabled={!edited} pending={update.isPending} onClick={save}>
              Save
            </Button>
          </>
        }
      />
      <Sheet className="flex items-center gap-4 px-4 py-2.5">
        <div className="flex-1">
          <b>Auto-approve</b>
          <p className="text-ui text-ink-2">Tools that only read never ask.</p>
        </div>
        <fieldset aria-label="Auto-approve" className="flex rounded-2 bg-well p-0.5">
          {MODES.map(([mode, label]) => (
            <Chip
              key={mode}
              on={choices.mode === mode}
              className="aria-pressed:bg-sheet aria-pressed:text-accent-ink aria-pressed:shadow-1"
              onClick={() => setEdited(withMode(choices, mode, toolNames))}
            >
              {label}
            </Chip>
          ))}
        </fieldset>
      </Sheet>
      <PageGroup
        title="Tools"
        count={tools.data?.length}
        actions={<ConnectionResourceInfo connectionId={id} />}
      >
        <Sheet>
          {tools.isLoading && <LoadingRows />}
          {tools.isError && <ErrorState text={tools.error.message} onRetry={() => void tools.refetch()} />}
          {!tools.isLoading && !tools.isError && toolNames.length === 0 && (
            <EmptyState
              title="No tools"
              text="The tools that a server offers are listed while it is connected."
            />
          )}
          <ul className="divide-y divide-line">
            {tools.data?.map((tool) => (
              <ToolRow key={tool.name} tool={tool} choices={choices} onChange={setEdited} />
            ))}
          </ul>
        </Sheet>
      </PageGroup>
      <AllowedWorkflows connectionId={id} />
      <RecentCalls connectionId={id} />
    </>
  );
}

interface ToolRowProps {
  tool: { name: string; description?: string };
  choices: ToolChoices;
  /**
   * Takes the complete choices, which become the panel's draft.
   */
  onChange: (choices: ToolChoices) => void;
}

function ToolRow({ tool: { name, description }, choices, onChange }: ToolRowProps) {
  const { mode, disabled, marked } = choices;
  // The list names what is off, so a tool it doesn't mention is on. That is why the switch passes
  // `!on` to `withName`.
  const isEnabled = !disabled.includes(name);
  // Under "all" the marks are not consulted. Turning a tool off changes only `disabled`, so its
  // mark is still there when it is turned on again.
  const isMarked = mode === 'all' || marked.includes(name);
  return (
    <li className="flex min-h-14 items-center gap-3 px-4 py-2 text-ui">
      <Switch
        label={name}
        labelHidden
        className="relative"
        checked={isEnabled}
        onCheckedChange={(on) => onChange({ ...choices, disabled: withName(disabled, name, !on) })}
      />
      <div className={cn('grid min-w-0 flex-1 gap-0.5 wrap-anywhere', !isEnabled && 'text-ink-3')}>
        <p className="flex min-h-5 items-center gap-2">
          <code className="font-mono text-small">{name}</code>
          {isMarked && <Pill>auto</Pill>}
        </p>
        <p title={description} className={cn('line-clamp-2', isEnabled && 'text-ink-2')}>
          {description}
        </p>
      </div>
      {mode === 'custom' && isEnabled && (
        <Checkbox
          label={
            <>
              Auto-approve<span className="sr-only"> {name}</span>
            </>
          }
          className="relative"
          checked={isMarked}
          onCheckedChange={(on) => onChange({ ...choices, marked: withName(marked, name, on) })}
        />
      )}
    </li>
  );
}

function CopyConfigButton() {
  const { client } = api.useUtils();
  const [copied, setCopied] = useState(false);
  // Runs when `copied` changes, not on each press. A second press after 1500 ms leaves the state
  // true and the timer alone, so the icon still turns back at 2000 ms. The cleanup stops the timer
  // if the button goes away first.
  useEffect(() => {
    if (!copied) return;
    const timer = setTimeout(() => setCopied(false), COPIED_MS);
    return () => clearTimeout(timer);
  }, [copied]);

  async function copy() {
    // Fetched anew on each press through the plain client. No connection id is passed, so the
    // export is not narrowed to the connection on this page.
    const { json } = await client.connections.exportConfig.query({ format: 'tavrin', withSecrets: false });
    // Awaited before the success signs, so a refused clipboard shows neither the check mark nor
    // the success toast. The rejection reaches the `catch` on the button.
    await navigator.clipboard.writeText(json);
    setCopied(true);
    toast.success('Config copied to clipboard (no secrets included)');
  }

  return (
    <Button variant="quiet" onClick={() => void copy().catch(toastError)}>
      {copied ? <Check /> : <Copy />} Copy config
    </Button>
  );
}

/** Messages that the owner lets his workflows send without asking. */
function AllowedWorkflows({ connectionId }: { connectionId: string }) {
  const utils = api.useUtils();
  const { data } = api.connections.listAllowedMessages.useQuery({ connectionId }, { staleTime: 0 });
  const withdraw = api.connections.withdrawAllowedMessages.useMutation({
    // On settled rather than on success, so that after a failure too the list shows what the
    // server holds. Without an input it covers the lists of all connections.
    onSettled: () => utils.connections.listAllowedMessages.invalidate(),
    onError: toastError,
  });
  // Loading, failure and an empty list all look the same here: the whole section is absent.
  if (!data?.length) return null;
  // One workflow can have several rows, so the key joins playbook, tool and people. The rows share
  // one mutation, hence all buttons are disabled while one withdrawal runs.
  return (
    <PageGroup title="Workflows that write without asking" count={data.length}>
      <Sheet>
        <ul className="divide-y divide-line">
          {data.map((allowed) => (
            <li
              key={`${allowed.playbookId} ${allowed.tool} ${allowed.people.join()}`}
              className="flex min-h-14 items-center gap-3 px-4 py-2 text-ui"
            >
              <div className="grid min-w-0 flex-1 gap-0.5 wrap-anywhere">
                <b>{allowed.workflow}</b>
                <p className="text-ink-2">To {allowed.people.join(', ')}, and to nobody else</p>
              </div>
              <Button
                size="sm"
                aria-label={`Ask again before “${allowed.workflow}” writes to ${allowed.people.join(', ')}`}
                disabled={withdraw.isPending}
                onClick={() => withdraw.mutate(allowed)}
              >
                Ask again
              </Button>
            </li>
          ))}
        </ul>
      </Sheet>
    </PageGroup>
  );
}

function RecentCalls({ connectionId }: { connectionId: string }) {
  // The ages come from `timeAgo`, which is worked out during a render, so they move on only when
  // this component renders again.
  useMinute();
  const calls = api.connections.getCallLog.useQuery({ connectionId, limit: 20 }, { staleTime: 0 });
  // A failed refetch keeps earlier data, so the error can stand above the old rows. `Boolean`
  // keeps a length of 0 from being printed as text. The check against null lets a call of 0 ms
  // show as "0ms", while an unknown time leaves the cell empty.
  return (
    <PageGroup title="Recent calls">
      <Sheet className="overflow-hidden">
        {calls.isPending && <LoadingRows rows={1} />}
        {calls.isError && <ErrorState text={calls.error.message} onRetry={() => void calls.refetch()} />}
        {calls.data?.length === 0 && (
          <p className="px-4 py-5 text-center text-ui text-ink-2">
            Calls appear here once an agent uses a tool.
          </p>
        )}
        {Boolean(calls.data?.length) && (
          <Table>
            <thead>
              <tr>
                <Th className="w-24">When</Th>
                <Th>Tool</Th>
                <Th figures className="w-24">
                  Took
                </Th>
              </tr>
            </thead>
            <tbody>
              {calls.data?.map(({ id, timestamp, method, latencyMs, error }) => (
                <tr key={id} className={cn(error && 'bg-failed-tint')}>
                  <Td className="text-ink-2">{timestamp && timeAgo(timestamp)}</Td>
                  <Td>
                    <code className="font-mono text-small wrap-anywhere">{method || 'unknown'}</code>
                    {error && (
                      <Pill tone="failed" title={error} className="ml-1 align-middle">
                        <X /> error
                      </Pill>
                    )}
                  </Td>
                  <Td figures className="text-ink-2">
                    {latencyMs !== null && `${latencyMs}ms`}
                  </Td>
                </tr>
              ))}
            </tbody>
          </Table>
        )}
      </Sheet>
    </PageGroup>
  );
}
