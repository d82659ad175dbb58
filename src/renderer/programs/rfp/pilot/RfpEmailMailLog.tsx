/*
 * Lists the mails that reached the pilot, each with its state, the reason for it and a timeline
 * that can be unfolded. The rows come from a query repeated on the pilot's polling options, and
 * the rows themselves say which actions they allow. Those actions go through the shared run
 * function, while this component keeps only the id of the unfolded row.
 */
import { useState, type ComponentProps } from 'react';
import { ExternalLink } from '#renderer/chat/results/ExternalLink.tsx';
import { localTime, Note, PaneLoading, Problem, Rows } from '#renderer/rooms/details/paneParts.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { PILOT_POLL, type PilotActions } from './pilotParts.tsx';

/**
 * Keyed by the exact text that a row shows as its state. A state missing here still shows its
 * text, but without a tone of its own, so a reworded state must be changed here as well.
 */
const TONES: Record<string, ComponentProps<typeof Pill>['tone']> = {
  'Held for review': 'needs',
  'Not for Tavrin': 'neutral',
  "Couldn't finish": 'failed',
  'Working on it': 'running',
  Paused: 'neutral',
  'Waiting for you': 'needs',
  'Draft sent': 'done',
  Answered: 'done',
};

/**
 * Enabled governs only the actions; the log is read and shown either way.
 */
type MailLogProps = PilotActions & { enabled: boolean };

/** Every mail that the pilot received, and what became of it. */
export function RfpEmailMailLog({ workspaceId, enabled, busy, run }: MailLogProps) {
  const { data: rows, error } = api.rfp.emailPilotMailLog.useQuery({ workspaceId }, PILOT_POLL);
  // One id, so opening a timeline closes the one before it. It is an id and not a position, so the
  // right row stays open when new mail arrives on top.
  const [openId, setOpenId] = useState<string>();
  // An error is shown only while there are no rows. If a later poll fails, the rows already loaded
  // stay on the screen.
  if (!rows) return error ? <Problem of={error} /> : <PaneLoading />;
  // Tested after loading, so that the hint is not shown while the rows are still on their way.
  if (rows.length === 0)
    return <Note>Every email you send to Tavrin appears here, with what happened to it and why.</Note>;

  // Builds the props of both action buttons. They stay visible but disabled while another action
  // runs or the pilot is off.
  const control = (procedure: 'retryEmailPilotReply' | 'processHeldEmailPilotReply', messageId: string) => ({
    disabled: busy || !enabled,
    // The row's id is sent as the message id.
    onClick: () => void run((rfp) => rfp[procedure].mutate({ workspaceId, messageId })),
  });
  // An action is made readable from its code: "draft_rfp" would show as "draft RFP". Every
  // underscore is replaced, but only the first "rfp". The sender's name is put in the small line
  // only when the row says that the mail is from that person. Timeline entries are keyed by time
  // and label together, so two alike at the same moment would clash.
  return (
    <Rows>
      {rows.map(
        ({
          id,
          firstLine,
          state,
          receivedAt,
          person,
          isFromPerson,
          action,
          reason,
          canRetry,
          canProcess,
          gmailUrl,
          timeline,
        }) => (
          <li key={id} className="space-y-1 px-3 py-2.5 wrap-anywhere">
            <div className="flex items-center justify-between gap-3">
              <span title={firstLine} className="truncate font-semibold">
                {firstLine}
              </span>
              <Pill tone={TONES[state]}>{state}</Pill>
            </div>
            <p className="text-small text-ink-3">
              {isFromPerson && `${person} · `}
              {localTime(receivedAt)}
              {action && ` · ${action.replaceAll('_', ' ').replace('rfp', 'RFP')}`}
            </p>
            {reason && <Note>{reason}</Note>}
            {canProcess && (
              <p className="text-needs-ink">
                Tavrin couldn't verify this email came from {person}, so it hasn't acted on it. Check the
                email in Gmail first.
              </p>
            )}
            <div className="flex flex-wrap items-center gap-2">
              {gmailUrl && <ExternalLink url={gmailUrl}>Open in Gmail</ExternalLink>}
              <Button size="sm" variant="quiet" onClick={() => setOpenId(id === openId ? undefined : id)}>
                {id === openId ? 'Hide timeline' : 'Timeline'}
              </Button>
              {canRetry && (
                <Button size="sm" {...control('retryEmailPilotReply', id)}>
                  Retry email reply
                </Button>
              )}
              {canProcess && (
                <Button size="sm" {...control('processHeldEmailPilotReply', id)}>
                  Process this email
                </Button>
              )}
            </div>
            {id === openId && (
              <ol className="space-y-1 border-l border-line pl-3 text-ink-2">
                {timeline.map((event) => (
                  <li key={`${event.at} ${event.label}`}>
                    <span className="text-ink-3">{localTime(event.at)}</span> {event.label}
                    {event.detail && `: ${event.detail}`}
                    {event.gmailUrl && ' · '}
                    {event.gmailUrl && <ExternalLink url={event.gmailUrl}>Gmail</ExternalLink>}
                  </li>
                ))}
              </ol>
            )}
          </li>
        ),
      )}
    </Rows>
  );
}
