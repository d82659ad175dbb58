/*
 * Lists the people who may write to a room by email, and lets the owner invite, re-invite, remove
 * them or change their role. The rows come from the status passed in; no copy is kept here. Each
 * of the four mutations refreshes the room once it settles, and the list changes when the parent
 * hands down the new status. Emails that were refused follow in a closed section with the reason
 * for each.
 */
import type { inferRouterOutputs } from '@trpc/server';
import { useState } from 'react';
import type { AppRouter } from '#main/router/index.ts';
import { counted } from '#renderer/connections/queries.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { MenuItem } from '#renderer/ui/Menu.tsx';
import { optionsOf, Select } from '#renderer/ui/Select.tsx';
import { useRoom } from '../../screen/roomContext.ts';
import { useRefreshRoom } from '../../setup/useRefreshRoom.ts';
import { localTime, Problem, Row, RowMenu, Rows, Section } from '../paneParts.tsx';

export type IntakeStatus = inferRouterOutputs<AppRouter>['programs']['emailIntakeStatus'];
type Sender = IntakeStatus['senders'][number];

const DAY_MS = 86_400_000;
/**
 * The keys are the role values sent to the server, the texts what the owner reads.
 */
const ROLES = optionsOf({ sender: 'Can send', approver: 'Can approve' });
/**
 * A reason outside this table is shown as "Not meant for this room".
 */
const REASONS: Record<string, string | undefined> = {
  not_listed: 'Not an approved sender',
  removed: 'This sender was removed',
  unverified: 'The sender could not be verified',
  not_confirmed: 'The invitation is not confirmed yet',
  invite_expired: 'The invitation had expired',
  automated: 'An automatic message',
  before_setup: 'Sent before the address was set up',
};

/**
 * Any state other than active and removed is read as a pending invitation, so a new state would be
 * labelled as one too.
 */
function stateLabel({ state, inviteExpiresAt }: Sender): string {
  if (state === 'active') return 'Active';
  if (state === 'removed') return 'Removed';
  // Rounds up, so that a started day still counts: 1.2 days left read as 2 days, and 0.5 as 1 day.
  // A date in the past gives zero or less, and no date gives 0; both read as expired.
  const days = inviteExpiresAt ? Math.ceil((Date.parse(inviteExpiresAt) - Date.now()) / DAY_MS) : 0;
  return days > 0 ? `Invited, expires in ${counted(days, 'day')}` : 'Invitation expired';
}

/** Who besides the owner may write to the room. */
export function ApprovedSenders({ status: { senders, notTakenIn } }: { status: IntakeStatus }) {
  const { key } = useRoom();
  // Runs after a failure as well as a success, so the rows show the room's present state even when
  // a call was turned down.
  const onSettled = useRefreshRoom();
  const [address, setAddress] = useState('');
  const invite = api.programs.inviteEmailSender.useMutation({ onSettled });
  const resend = api.programs.resendEmailSenderInvite.useMutation({ onSettled });
  const setRole = api.programs.setEmailSenderRole.useMutation({ onSettled });
  const remove = api.programs.removeEmailSender.useMutation({ onSettled });
  // One message place serves all four mutations and shows the error of the one submitted last. A
  // mutation never submitted has the time 0 and sorts to the end. A new attempt therefore replaces
  // an older failure, even one from another button.
  const latest = [invite, resend, setRole, remove].toSorted((a, b) => b.submittedAt - a.submittedAt)[0];
  return (
    <Section
      title="Approved senders"
      hint="Others can write to this address once they have answered your invitation, which is sent from your Gmail."
    >
      <Rows>
        {senders.map((sender) => {
          // Points the role, resend and remove calls at this sender by id. Inviting a removed
          // sender again goes by address instead, with the plain `sender` role whatever the role
          // was before.
          const input = { ...key, senderId: sender.id };
          // A removed sender is offered nothing but a new invitation. The others get the role
          // choice and the menu, in which sending the invitation again is left out once the sender
          // is active.
          return (
            <Row key={sender.id} title={sender.address} hint={stateLabel(sender)}>
              {sender.state === 'removed' ? (
                <Button
                  size="sm"
                  disabled={invite.isPending}
                  onClick={() => invite.mutate({ ...key, address: sender.address, role: 'sender' })}
                >
                  Invite again
                </Button>
              ) : (
                <>
                  <Select
                    size="sm"
                    className="w-32"
                    aria-label={`Role of ${sender.address}`}
                    options={ROLES}
                    value={sender.role}
                    onValueChange={(role) => setRole.mutate({ ...input, role })}
                  />
                  <RowMenu label={sender.address}>
                    {sender.state !== 'active' && (
                      <MenuItem disabled={resend.isPending} onSelect={() => resend.mutate(input)}>
                        Send invitation again
                      </MenuItem>
                    )}
                    <MenuItem destructive disabled={remove.isPending} onSelect={() => remove.mutate(input)}>
                      Remove sender
                    </MenuItem>
                  </RowMenu>
                </>
              )}
            </Row>
          );
        })}
      </Rows>
      <form
        className="flex gap-2"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and reload the page.
          event.preventDefault();
          // A second submit during a running invitation is dropped, so pressing Enter twice sends
          // one. The field is emptied on success only, which leaves a refused address there to be
          // corrected. A new person starts as `sender`; approving is granted later in the row.
          if (!invite.isPending)
            invite.mutate({ ...key, address, role: 'sender' }, { onSuccess: () => setAddress('') });
        }}
      >
        <Input
          aria-label="Address to invite"
          placeholder="name@example.com"
          inputMode="email"
          value={address}
          onChange={({ target }) => setAddress(target.value)}
        />
        <Button type="submit" variant="go" disabled={!address.trim()} pending={invite.isPending}>
          Send invitation
        </Button>
      </form>
      <Problem of={latest?.error} />
      {notTakenIn.length > 0 && (
        <Disclosure indent={false} label={`${counted(notTakenIn.length, 'email')} not taken in`}>
          <Rows>
            {notTakenIn.map(({ id, sender, subject, receivedAt, reason }) => (
              <Row
                key={id}
                title={sender}
                hint={[
                  subject,
                  receivedAt && localTime(receivedAt),
                  REASONS[reason] ?? 'Not meant for this room',
                ]
                  .filter(Boolean)
                  .join(' · ')}
              />
            ))}
          </Rows>
        </Disclosure>
      )}
    </Section>
  );
}
