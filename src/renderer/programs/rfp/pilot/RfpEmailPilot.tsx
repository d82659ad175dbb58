/*
 * Shows the email pilot's settings and its mail, all read from one status query that is repeated
 * on a timer. While the status holds no pilot, the screen is just the account form; after that it
 * stacks the on/off switch or the confirmation step, the mail log, the proposals and sent mail,
 * and the settings forms. Changes go through the runner made by usePilotActions, which lets one
 * action run at a time, reports its outcome as a toast and refreshes the status and the mail log.
 * A form hands back a partial config, which is laid over the saved one so that the whole config is
 * sent.
 */
import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { toast } from 'sonner';
import { ExternalLink } from '#renderer/chat/results/ExternalLink.tsx';
import {
  localTime,
  Note,
  PaneLoading,
  Problem,
  Row,
  Rows,
  Warning,
} from '#renderer/rooms/details/paneParts.tsx';
import { useRoom } from '#renderer/rooms/screen/roomContext.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { errorText } from '#renderer/ui/SettingFeedback.tsx';
import { Switch } from '#renderer/ui/Switch.tsx';
import { countOf } from '#shared/countOf.ts';
import type { PilotConfig } from '#shared/rfp/index.ts';
import { AccountForm, DigestForm, MaterialForm, PersonaForm, WEEKDAYS } from './PilotForms.tsx';
import {
  peopleSummary,
  PILOT_POLL,
  Section,
  type Pilot,
  type PilotActions,
  type PilotStatus,
} from './pilotParts.tsx';
import { PilotMail } from './PilotMail.tsx';
import { PilotPeople, RecipientVerification } from './PilotPeople.tsx';
import { RfpEmailMailLog } from './RfpEmailMailLog.tsx';

/**
 * Caps the task rows and the ordinary delivery rows separately. Unconfirmed deliveries are listed
 * on top of this number, because each of them waits for a decision.
 */
const SHOWN_ROWS = 30;
/**
 * Does two jobs while there is no pilot: it is what the account form starts from, and it fills the
 * address fields of the config that the first save is built on.
 */
const NO_ACCOUNT = { connectionId: '', sender: '', recipient: '' };

/**
 * Each entry is label first, tone second, and StatePill takes them apart by position. Without "as
 * const" the pairs would widen to arrays of strings and the tones would no longer fit Pill.
 */
const TASK_STATES = {
  queued: ['Queued', 'neutral'],
  preparing: ['Being written', 'running'],
  awaiting_reply: ['Waiting for you', 'needs'],
  ready: ['Ready', 'done'],
  superseded: ['Replaced', 'neutral'],
  failed: ['Failed', 'failed'],
} as const;

/**
 * Same layout as the task table. The state "unconfirmed" is more than a label: PilotWork lists
 * those deliveries first and gives them a button to send again.
 */
const DELIVERY_STATES = {
  pending: ['Waiting to be sent', 'neutral'],
  sending: ['Sending', 'running'],
  sent: ['Sent', 'done'],
  unconfirmed: ['Unconfirmed', 'needs'],
  paused: ['Paused', 'neutral'],
  cancelled: ['Cancelled', 'neutral'],
} as const;

/**
 * Derived from both tables, so a new entry in either is accepted by StatePill without a change
 * here.
 */
type State =
  | (typeof TASK_STATES)[keyof typeof TASK_STATES]
  | (typeof DELIVERY_STATES)[keyof typeof DELIVERY_STATES];

const StatePill = ({ of: [label, tone] }: { of: State }) => <Pill tone={tone}>{label}</Pill>;

/**
 * Makes the runner that the whole screen shares. Because the different actions go through this one
 * mutation, "busy" is true for all sections while any one of them is at work.
 */
function usePilotActions(workspaceId: string): PilotActions {
  const { rfp, client } = api.useUtils();
  const { mutateAsync, isPending } = useMutation({
    // The action itself is the mutation's variable, and it is given the rfp client here, so
    // callers need no client or mutation of their own.
    mutationFn: (action: Parameters<PilotActions['run']>[0]) => action(client.rfp),
    // What fails may have changed something too: a colleague whose mail did not leave stays invited.
    onSettled: () => Promise.all([rfp.emailPilotStatus.invalidate(), rfp.emailPilotMailLog.invalidate()]),
  });
  return {
    workspaceId,
    busy: isPending,
    async run(action, done) {
      // A refused call gives no toast and answers false, just as a failed one does, so a caller
      // must not read false as proof that the server was asked.
      if (isPending) return false;
      try {
        // React Query awaits the promise from onSettled before this resolves. The success toast
        // therefore comes after the refetch, and "busy" lasts until the screen has the new status.
        await mutateAsync(action);
        if (done) toast.success(done);
        return true;
      } catch (error) {
        // The failure ends here: it becomes a toast and a false, not a rejection. That is why
        // callers can drop the promise with "void".
        toast.error(errorText(error instanceof Error ? error.message : String(error)));
        return false;
      }
    },
  };
}

/** The room for bids, worked by mail: setting that up, and what has come and gone. */
export function RfpEmailPilot() {
  const { workspaceId, session } = useRoom();
  const { data: status, error } = api.rfp.emailPilotStatus.useQuery({ workspaceId }, PILOT_POLL);
  const actions = usePilotActions(workspaceId);
  const [isPreviewing, setPreviewing] = useState(false);
  // A failed refetch leaves the earlier data in place, so the error is shown only when there is no
  // status to show. One missed poll does not blank the screen.
  if (!status) return error ? <Problem of={error} /> : <PaneLoading />;
  // Comes before any use of the pilot, so a schema error replaces the whole screen, forms
  // included.
  if (status.schemaError) return <Problem of={status.schemaError} />;

  const { pilot } = status;
  // Used just for a config that does not exist yet. Once a pilot is saved, its own time zone stays
  // in force, even if the screen is opened on a computer in another zone.
  const { timeZone: timezone } = Intl.DateTimeFormat().resolvedOptions();
  // The full config that a save starts from: the saved one if there is a pilot, otherwise blank
  // addresses with this workspace, the session's agent and the local time zone.
  const base = pilot?.config ?? { ...NO_ACCOUNT, workspaceId, agentId: session?.agentId ?? '', timezone };
  const form = {
    saving: actions.busy,
    // The changes are spread last, so they win. With a saved minimumFit of 75, saving only a new
    // coordinatorName sends that name together with the 75 and the rest of the config. The boolean
    // from run goes back to the form.
    onSave: (changes: Partial<PilotConfig>) =>
      actions.run((rfp) => rfp.configureEmailPilot.mutate({ ...base, ...changes }), 'Saved'),
  };
  // The sections further down read the saved config, so they cannot be drawn before this check has
  // passed.
  if (!pilot) {
    return (
      <div className="space-y-3">
        <h3 className="text-title">Work on bids by email</h3>
        <Note>
          Tavrin emails you the bids that fit, from your Gmail account. Reply to ask a question, start a
          search or have a proposal drafted. It works while Tavrin is open.
        </Note>
        <AccountForm {...form} saved={NO_ACCOUNT} />
      </div>
    );
  }

  const { config, enabled, verified, people } = pilot;
  // The request carries only the workspace. The address in the toast is taken from the status last
  // fetched, at the moment of the click.
  const sendSamples = () =>
    actions.run(
      (rfp) => rfp.sendEmailPilotFormatPreview.mutate({ workspaceId }),
      `Samples are on their way to ${config.recipient}`,
    );
  // The mail log waits for a verified recipient, while the settings sections are there before
  // that, so a mistyped address can still be corrected. Showing the next summary works with the
  // pilot off; sending samples needs it on.
  return (
    <div>
      <PilotState {...actions} pilot={pilot} />
      {verified && (
        <Section id="mail" title="Emails to Tavrin" defaultOpen>
          <RfpEmailMailLog {...actions} enabled={enabled} />
        </Section>
      )}
      <PilotWork {...actions} status={status} enabled={enabled} />
      <Section id="people" title="People" summary={peopleSummary(people)}>
        <PilotPeople {...actions} pilot={pilot} />
      </Section>
      <Section
        id="digests"
        title="Searches and summaries"
        summary={config.digestCadence === 'daily' ? 'Every day' : `${WEEKDAYS[config.summaryDay]}s`}
      >
        <DigestForm {...form} saved={config} />
        <div className="flex flex-wrap gap-2">
          <Button size="sm" onClick={() => setPreviewing(true)}>
            Show the next summary
          </Button>
          <Button size="sm" disabled={actions.busy || !enabled} onClick={() => void sendSamples()}>
            Send sample emails
          </Button>
        </div>
        {isPreviewing && <PilotMail workspaceId={workspaceId} onClose={() => setPreviewing(false)} />}
      </Section>
      <Section
        id="persona"
        title="Who writes"
        summary={`${config.coordinatorName}, ${config.coordinatorTitle}`}
      >
        <PersonaForm {...form} saved={config} />
      </Section>
      <Section id="material" title="Proposal material">
        <MaterialForm {...form} saved={config} />
      </Section>
      <Section id="account" title="Account and addresses" summary={config.sender}>
        <Note>Another account or recipient switches the pilot off until the recipient has confirmed.</Note>
        <AccountForm {...form} saved={config} />
      </Section>
    </div>
  );
}

/**
 * Offers the switch only to a verified pilot and otherwise puts the confirmation step in its
 * place. The rest parameter collects the shared actions without the pilot, so they can be passed
 * on whole.
 */
function PilotState({ pilot, ...actions }: PilotActions & { pilot: Pilot }) {
  const { workspaceId, busy, run } = actions;
  const { enabled, verified, config, lastSync, error, setup } = pilot;
  const { runningNow, next } = setup.dailySearch;
  // The sentences in the note are added independently. With the pilot on but no lastSync, the
  // Gmail sentence is left out and the next search still appears; with it off, a last summary is
  // still mentioned.
  return (
    <div className="space-y-3 pb-4">
      <div className="flex items-center justify-between gap-3">
        <h3 className="text-title">Email pilot</h3>
        {verified && (
          <Switch
            label="Send and answer email"
            checked={enabled}
            disabled={busy}
            onCheckedChange={(on) =>
              void run((rfp) => rfp.setEmailPilotEnabled.mutate({ workspaceId, enabled: on }))
            }
          />
        )}
      </div>
      {verified ? (
        <Note>
          {enabled
            ? `Writing to ${config.recipient} while Tavrin is open.`
            : 'Off. No email is read or sent.'}
          {enabled && lastSync && ` Gmail was last checked ${localTime(lastSync)}.`}
          {enabled && ` ${runningNow ? 'Searching now. ' : ''}Next search: ${next}.`}
          {setup.lastDigest && ` Last summary: ${setup.lastDigest}.`}
        </Note>
      ) : (
        <RecipientVerification {...actions} pilot={pilot} />
      )}
      {error && <Warning>{error}</Warning>}
    </div>
  );
}

/** The proposals that were asked for by mail, and the mail that the pilot wrote: the newest, first. */
function PilotWork({
  status,
  enabled,
  workspaceId,
  busy,
  run,
}: PilotActions & { status: PilotStatus; enabled: boolean }) {
  // Both lists are expected oldest first: the newest rows are cut from the end and then reversed
  // for display.
  const { tasks, deliveries } = status;
  // The id of the delivery being read, or undefined when the reader is closed. It is held here,
  // outside the rows, so one reader serves them all.
  const [readId, setReadId] = useState<string>();
  const inDoubt = deliveries.filter(({ state }) => state === 'unconfirmed');
  // Of 40 deliveries with 2 unconfirmed, the 2 come first in their stored order, followed by the
  // newest 30 of the other 38, latest on top.
  const others = deliveries.filter((one) => !inDoubt.includes(one));
  // Builds the button props for retrying a task and resending a delivery, so both are blocked
  // under the same condition: another action is running, or the pilot is off.
  const control = (action: Parameters<typeof run>[0]) => ({
    disabled: busy || !enabled,
    onClick: () => void run(action),
  });
  // A list without entries leaves out its whole section. The proposal summary counts every task,
  // so it can name more than the rows below it.
  return (
    <>
      {tasks.length > 0 && (
        <Section id="tasks" title="Proposals" summary={countOf(tasks.length, 'draft')}>
          <Rows>
            {tasks
              .slice(-SHOWN_ROWS)
              .toReversed()
              .map(({ id: taskId, ref, revision, state, error, createdAt }) => (
                <Row key={taskId} title={`${ref}, version ${revision}`} hint={error ?? localTime(createdAt)}>
                  <StatePill of={TASK_STATES[state]} />
                  {state === 'failed' && (
                    <Button
                      size="sm"
                      {...control((rfp) => rfp.retryEmailPilotTask.mutate({ workspaceId, taskId }))}
                    >
                      Retry
                    </Button>
                  )}
                </Row>
              ))}
          </Rows>
        </Section>
      )}
      {deliveries.length > 0 && (
        <Section
          id="deliveries"
          title="Emails from Tavrin"
          summary={inDoubt.length > 0 ? `${inDoubt.length} unconfirmed` : countOf(deliveries.length, 'email')}
        >
          <Rows>
            {[...inDoubt, ...others.slice(-SHOWN_ROWS).toReversed()].map(
              ({ id: deliveryId, subject, recipient, isReply, state, error, createdAt, gmailUrl }) => (
                <Row
                  key={deliveryId}
                  title={gmailUrl ? <ExternalLink url={gmailUrl}>{subject}</ExternalLink> : subject}
                  // Replies in one thread have one subject.
                  hint={error ?? `${isReply ? 'Reply to' : 'To'} ${recipient} · ${localTime(createdAt)}`}
                  below={
                    state === 'unconfirmed' && (
                      <Button
                        size="sm"
                        {...control((rfp) =>
                          rfp.resendEmailPilotDelivery.mutate({ workspaceId, deliveryId }),
                        )}
                      >
                        Not in Sent: send it again
                      </Button>
                    )
                  }
                >
                  <StatePill of={DELIVERY_STATES[state]} />
                  <Button
                    size="sm"
                    variant="quiet"
                    aria-label={`Read ${subject}`}
                    onClick={() => setReadId(deliveryId)}
                  >
                    Read
                  </Button>
                </Row>
              ),
            )}
          </Rows>
        </Section>
      )}
      {readId && (
        <PilotMail workspaceId={workspaceId} deliveryId={readId} onClose={() => setReadId(undefined)} />
      )}
    </>
  );
}
