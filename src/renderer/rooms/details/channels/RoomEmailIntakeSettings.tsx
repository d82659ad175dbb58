/*
 * Sets up and shows the email address through which a room takes in receipts. One status query
 * feeds the whole view: without a channel it shows the form, with one the rows, and "Change" swaps
 * the rows for the same form. Saving refreshes the room first and then closes the form, so the
 * rows return with the new values. The list of approved senders follows only where a channel
 * exists and the status enables senders.
 */
import { useState } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { CopyButton } from '#renderer/ui/CopyButton.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { formatTimeAgo } from '#renderer/ui/formatTimeAgo.ts';
import { Input } from '#renderer/ui/Input.tsx';
import { Switch } from '#renderer/ui/Switch.tsx';
import { useRoom } from '../../screen/roomContext.ts';
import { useRefreshRoom } from '../../setup/useRefreshRoom.ts';
import { AccountChoice, useAccountChoice } from '../AddRoomServiceDialog.tsx';
import { FRESH, Note, OpenLink, PaneLoading, Problem, Row, Rows, Section, Warning } from '../paneParts.tsx';
import { ApprovedSenders, type IntakeStatus } from './ApprovedSenders.tsx';
import { RecentIntakeMail } from './RecentIntakeMail.tsx';

/**
 * The channel once it exists; in the status it is null until an address has been set up.
 */
type Channel = NonNullable<IntakeStatus['channel']>;

const CONNECTIONS = '/settings?section=connections';
/**
 * Has to name every count that the status may carry. The lookup in `IntakeRows` uses a cast, so
 * the compiler would not notice a count without a word here.
 */
const COUNTS = {
  pending: 'waiting',
  held: 'held',
  failed: 'failed',
  unconfirmed: 'sent without confirmation',
};

/** The room's address for receipts. The tab around it keeps the status current. */
export function RoomEmailIntakeSettings() {
  const { key } = useRoom();
  const { data: status, error } = api.programs.emailIntakeStatus.useQuery(key, FRESH);
  // Matters only while there is a channel. Without one the form shows in any case, and gives way
  // as soon as the refreshed status brings a channel.
  const [isEditing, setEditing] = useState(false);
  // An error takes over the view only while nothing has been loaded. Once there is a status, a
  // failed refresh leaves it on show.
  if (!status) return error ? <Problem of={error} /> : <PaneLoading />;
  const { channel, counts } = status;
  return (
    <>
      <Section
        title="Email"
        hint="Forward receipts to this room’s own address, and it prepares them for you."
      >
        {channel && !isEditing ? (
          <IntakeRows {...{ channel, counts }} onEdit={() => setEditing(true)} />
        ) : (
          <IntakeForm channel={channel} onDone={() => setEditing(false)} />
        )}
      </Section>
      {channel && status.sendersEnabled && <ApprovedSenders status={status} />}
    </>
  );
}

function IntakeRows({
  channel,
  counts,
  onEdit,
}: {
  channel: Channel;
  counts: IntakeStatus['counts'];
  onEdit: () => void;
}) {
  const { key } = useRoom();
  const onSettled = useRefreshRoom();
  // While the change is on its way the switch shows the value sent, taken from this mutation's
  // variables, so that it does not jump back before the answer. Afterwards it follows the channel
  // again, which also undoes a failed change on screen.
  const enable = api.programs.setEmailIntakeEnabled.useMutation({ onSettled });
  const relink = api.programs.relinkEmailIntake.useMutation({ onSettled });
  const { link, enabled, lastSyncAt } = channel;
  // Counts of zero are left out: with `pending` 2 and `held` 0 the hint ends in "2 waiting" and
  // says nothing of held mail. Absent counts leave just the time of the last check.
  const facts = [
    lastSyncAt ? `Checked ${formatTimeAgo(lastSyncAt)}` : 'Not checked yet',
    ...Object.entries(counts ?? {}).flatMap(([name, count]) =>
      count > 0 ? `${count} ${COUNTS[name as keyof typeof COUNTS]}` : [],
    ),
  ];
  // A broken link takes precedence over the channel's own error, and offers either the re-link
  // button or the way to Settings, depending on the fix. It also hides the recent mail.
  return (
    <>
      {link.state === 'broken' ? (
        <Warning
          action={
            link.fix.kind === 'relink' ? (
              <Button size="sm" pending={relink.isPending} onClick={() => relink.mutate(key)}>
                Re-link Gmail
              </Button>
            ) : (
              <OpenLink to={CONNECTIONS} label="Open Connections" of="in Settings" />
            )
          }
        >
          {link.text}
        </Warning>
      ) : (
        channel.error && <Warning>{channel.error}</Warning>
      )}
      <Rows>
        <Row title={channel.intakeAddress} hint={`Through the Gmail account ${channel.account}`}>
          <CopyButton text={channel.intakeAddress} label="Copy address" />
          <Button size="sm" onClick={onEdit}>
            Change
          </Button>
        </Row>
        <Row
          title="Take in email"
          hint={enabled ? facts.join(' · ') : 'Off: nothing sent to this address is read.'}
        >
          <Switch
            labelHidden
            label="Take in email"
            checked={enable.isPending ? enable.variables.enabled : enabled}
            onCheckedChange={(on) => enable.mutate({ ...key, enabled: on })}
          />
        </Row>
      </Rows>
      <Problem of={relink.error ?? enable.error} />
      {link.state !== 'broken' && <RecentIntakeMail />}
    </>
  );
}

/**
 * Serves the first set-up, with a null channel, and later changes. The fields take their start
 * values from the channel on mount only, so a status that arrives during editing does not
 * overwrite what was typed. Cancel exists only with a channel, as there are no rows to return to
 * before that.
 */
function IntakeForm({ channel, onDone }: { channel: Channel | null; onDone: () => void }) {
  const { key, session } = useRoom();
  const refresh = useRefreshRoom();
  const choice = useAccountChoice('google-workspace', channel?.connectionId);
  const [tag, setTag] = useState(/\+([^@]+)@/.exec(channel?.intakeAddress ?? '')?.[1] ?? 'receipts');
  // Kept as text in dollars so that half-typed numbers survive. The default of 50,000 cents
  // appears as 500. A cap of 0 is kept, because `??` replaces only null and undefined.
  const [cap, setCap] = useState(String((channel?.approvalCapCents ?? 50_000) / 100));
  // The form closes after the refresh has resolved, since closing earlier would show the old
  // address for a moment. A failed save leaves it open with the entries and the error.
  const configure = api.programs.configureEmailIntake.useMutation({
    onSuccess: () => refresh().then(onDone),
  });
  // An existing channel keeps its agent, and only a new one takes the agent of the session. With
  // neither, the button stays disabled.
  const agentId = channel?.agentId ?? session?.agentId;
  const { account } = choice;
  return (
    <form
      className="space-y-3"
      onSubmit={(event) => {
        event.preventDefault();
        // Also proves to the compiler that both ids exist, and drops a second submit while the
        // first is running.
        if (!account || !agentId || configure.isPending) return;
        // Rounding is needed because of binary fractions: 19.99 times 100 gives
        // 1998.9999999999998, which has to be sent as 1999.
        configure.mutate({
          ...key,
          agentId,
          connectionId: account.id,
          intakeTag: tag,
          approvalCapCents: Math.round(Number(cap) * 100),
        });
      }}
    >
      <AccountChoice name="Google Workspace" choice={choice} />
      <Field label="Address tag" hint={`Your Gmail address with +${tag} before the @ leads to this room.`}>
        <Input required maxLength={30} value={tag} onChange={({ target }) => setTag(target.value)} />
      </Field>
      <Field
        label="Most that can be approved by email, in dollars"
        hint="Anything larger is approved here in Tavrin."
      >
        <Input
          required
          type="number"
          min={0}
          step={0.01}
          value={cap}
          onChange={({ target }) => setCap(target.value)}
        />
      </Field>
      {channel && <Note>A new account or tag switches email off until you turn it on again.</Note>}
      <Problem of={configure.error} />
      <div className="flex gap-2">
        <Button type="submit" variant="accent" disabled={!account || !agentId} pending={configure.isPending}>
          {channel ? 'Save' : 'Create address'}
        </Button>
        {channel && (
          <Button variant="quiet" onClick={onDone}>
            Cancel
          </Button>
        )}
      </div>
    </form>
  );
}
