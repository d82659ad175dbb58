/* oxlint-disable react/no-array-index-key -- takeaways and their parts only ever grow at the end */
import { useReducer, useState } from 'react';
import { dayLabel } from '#renderer/cards/senders/senderDisplay.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { Pill } from '#renderer/ui/Pill.tsx';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import type { InboxSummarySource } from '#shared/inbox/index.ts';
import { NoteButton } from './InboxNotes.tsx';
import { inboxDetailParts, inboxTakeawayTag, NO_SUMMARY, withSummaryEvent } from './takeaways.ts';

export const InboxSummarizeButton = ({ open, onToggle }: { open: boolean; onToggle: () => void }) => (
  <NoteButton aria-expanded={open} onClick={onToggle}>
    Summarize
  </NoteButton>
);

/**
 * An email without a Gmail address is drawn as plain text. Otherwise a click goes through a
 * procedure, and its failure shows as a toast. An empty subject or day is dropped together with
 * its separator.
 */
function Source({ source: { subject, receivedAt, gmailUrl } }: { source: InboxSummarySource }) {
  const open = api.runs.openSourceLink.useMutation({ onError: toastError });
  const text = [subject, dayLabel(receivedAt)].filter(Boolean).join(' · ');
  const styles = 'block max-w-full truncate text-small text-ink-2';
  if (!gmailUrl) return <span className={styles}>{text}</span>;
  return (
    <button
      type="button"
      title="Open in Gmail"
      className={`${styles} rounded-1 py-1 hover:underline`}
      onClick={() => open.mutate({ url: gmailUrl })}
    >
      {text}
    </button>
  );
}

interface SummaryProps {
  workspaceId: string;
  senderKey: string;
  name: string;
  onCollapse: () => void;
}

/** What a sender's mail on Work comes to, shown as it is written. */
export function InboxSenderSummary(props: SummaryProps) {
  // Used as the key of the inner component, so a retry mounts a new one. That clears the
  // takeaways, the ending and the old subscription in one step, and nothing of the failed attempt
  // mixes with the next.
  const [attempt, setAttempt] = useState(0);
  return <Summary key={attempt} {...props} onRetry={() => setAttempt(attempt + 1)} />;
}

function Summary({
  workspaceId,
  senderKey,
  name,
  onCollapse,
  onRetry,
}: SummaryProps & { onRetry: () => void }) {
  // Each event is folded into the summary by withSummaryEvent, so the parts can be drawn while
  // later ones are still on their way.
  const [{ count, total, takeaways, rest, notes }, take] = useReducer(withSummaryEvent, NO_SUMMARY);
  // Undefined means that the summary is still being written, an empty object that it is complete,
  // and one with an error that it failed. The spinner, the heading and "Try again" all follow from
  // this.
  const [end, setEnd] = useState<{ error?: string }>();
  api.inbox.summarizeSender.useSubscription(
    { workspaceId, senderKey },
    {
      // The done event is folded in like the others, as it carries the final summary, and only
      // then marks the end.
      onData(event) {
        take(event);
        if (event.kind === 'done') setEnd({});
      },
      onError: ({ message }) => setEnd({ error: message }),
      // A stream may close without a done event, which must not look like a finished summary. The
      // updater sees the latest state, so an ending or error set just before is kept, and only a
      // stream that closed with neither gets this message.
      onComplete: () => setEnd((known) => known ?? { error: 'The summary broke off before its end.' }),
    },
  );
  // With a count of 25 and a total of 40 this reads "the newest 25 of 40 emails", and with one of
  // one "1 email". It is shown only once the count is above zero, so the heading makes no claim
  // before the start event.
  const what =
    total > count ? `the newest ${count} of ${total} emails` : `${count} ${count === 1 ? 'email' : 'emails'}`;

  // What has arrived stays visible when an error ends the stream. The sentence that nothing stands
  // out needs an ending without error, no takeaways and no rest. Notes on single emails do not
  // hold it back, so both can appear together.
  return (
    <section
      aria-label={`Summary of ${name}`}
      className="my-2 space-y-2 rounded-2 bg-well pt-1 pr-1 pb-3 pl-3 text-ui wrap-anywhere"
    >
      <div className="flex items-center gap-2">
        <p role="status" className="flex flex-1 items-center gap-1.5 text-small text-ink-2">
          {!end && <Spinner className="size-3.5" />}
          {end ? 'Summary' : 'Summarizing'}
          {count > 0 && `${end ? ' of' : ''} ${what}`}
          {!end && '…'}
        </p>
        {end?.error && <NoteButton onClick={onRetry}>Try again</NoteButton>}
        <NoteButton onClick={onCollapse}>Collapse</NoteButton>
      </div>
      {takeaways.map((takeaway, at) => (
        <div key={at} className="pr-2">
          <p className="flex items-start justify-between gap-2 font-medium">
            {takeaway.point}
            <Pill tone={takeaway.kind === 'action' ? 'needs' : 'neutral'}>{inboxTakeawayTag(takeaway)}</Pill>
          </p>
          <p className="text-ink-2">
            {inboxDetailParts(takeaway.details).map(({ text, bold }, part) =>
              bold ? (
                <b key={part} className="font-semibold text-ink">
                  {text}
                </b>
              ) : (
                text
              ),
            )}
          </p>
          {takeaway.sources.map((source) => (
            <Source key={source.rowId} source={source} />
          ))}
        </div>
      ))}
      {rest && <p className="text-ink-2">Also: {rest}</p>}
      {notes.map((note) => (
        <div key={note.rowId} className="text-ink-2">
          <Source source={note} />
          {note.text}
        </div>
      ))}
      {end && !end.error && takeaways.length === 0 && !rest && (
        <p className="text-ink-2">Nothing in them stands out.</p>
      )}
      {end?.error && (
        <p role="alert" className="text-failed-ink">
          {end.error}
        </p>
      )}
    </section>
  );
}
