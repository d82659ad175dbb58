/*
 * Looks up the latest emails to a room's address and says for each whether it was taken in, or why
 * not. The query waits until the section is opened, and its result goes straight into the rows.
 */
import { useState } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { useRoom } from '../../screen/roomContext.ts';
import { localTime, Note, PaneLoading, Problem, Row, Rows } from '../paneParts.tsx';

/** Why an email of the last days is not the owner's own work for the room. */
const REASONS: Record<string, string> = {
  not_sent_by_account: 'Not taken in as yours: it was not sent from the linked account',
  other_sender: 'From somebody else: the approved senders decide',
  not_to_intake: 'Not taken in: this address is not among its recipients',
  own_message: 'Sent by this room',
  automated: 'Not taken in: an automatic message',
  before_setup: 'Not taken in: older than this address',
};

/** Looks into the mailbox when it is opened, and changes nothing there. */
export function RecentIntakeMail() {
  const { key } = useRoom();
  // Held here rather than inside the Disclosure because the query depends on it too.
  const [open, setOpen] = useState(false);
  // Nothing is asked while the section is closed. With a stale time of 0 an earlier answer counts
  // as old at once, so opening the section again fetches anew. Without retries a failure shows
  // after the first attempt.
  const { data, error } = api.programs.probeEmailIntake.useQuery(key, {
    enabled: open,
    staleTime: 0,
    retry: false,
  });
  // The loading sign needs both data and error to be absent, so rows already fetched stay in view
  // during a later fetch.
  return (
    <Disclosure
      indent={false}
      label="Recent email to this address"
      open={open}
      onOpenChange={setOpen}
      contentClassName="mt-2"
    >
      <Problem of={error} />
      {!data && !error && <PaneLoading />}
      {data?.rows.length === 0 && <Note>Nothing has come to {data.intakeAddress} in the last 14 days.</Note>}
      <Rows>
        {data?.rows.map(({ id, subject, from, date, admission }) => (
          <Row
            key={id}
            title={subject || 'No subject'}
            hint={[
              from,
              date && localTime(date),
              admission.kind === 'skip' ? REASONS[admission.reason] : 'Taken in',
            ]
              .filter(Boolean)
              .join(' · ')}
          />
        ))}
      </Rows>
    </Disclosure>
  );
}
