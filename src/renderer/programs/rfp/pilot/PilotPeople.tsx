/*
 * Shows who the pilot writes to: the confirmation of the main recipient, and the list of
 * colleagues with its invitations. Both parts send their changes through the run function they are
 * given and disable their buttons while it is busy. What they show comes from the pilot passed in,
 * so a confirmed or removed person appears only once that has been renewed. Local state holds
 * nothing but the text being typed.
 */
import { useState } from 'react';
import { localTime, Note, Row, Rows } from '#renderer/rooms/details/paneParts.tsx';
import { Button } from '#renderer/ui/Button.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import type { Pilot, PilotActions } from './pilotParts.tsx';

/**
 * The pilot's data together with what is needed to act on it, shared by both components.
 */
type Props = PilotActions & { pilot: Pilot };

/** Nothing else is sent to the recipient before they have answered this. */
export function RecipientVerification({ pilot: { config, verification }, workspaceId, busy, run }: Props) {
  // Kept after a submit, so that a mistyped code can be corrected.
  const [code, setCode] = useState('');
  // Serves the first sending and "Send it again" alike; the text after the call is the notice that
  // goes with it.
  const request = () =>
    run((rfp) => rfp.requestEmailPilotVerification.mutate({ workspaceId }), `Sent to ${config.recipient}`);
  return (
    <div className="space-y-3">
      <Note>
        {verification
          ? `Reply “Yes” from ${config.recipient} by ${localTime(verification.replyUntil)}, or enter the email’s code here.`
          : `Tavrin first sends one email to ${config.recipient}, to confirm that it is wanted there.`}
      </Note>
      {verification && (
        <form
          className="flex items-end gap-2"
          onSubmit={(event) => {
            // Keeps the browser from submitting the form and reloading the page.
            event.preventDefault();
            // Trimmed, since a code pasted from an email often brings spaces along.
            void run((rfp) => rfp.verifyEmailPilot.mutate({ workspaceId, code: code.trim() }));
          }}
        >
          <Field label="Code" className="flex-1">
            <Input
              required
              autoComplete="off"
              value={code}
              onChange={({ target }) => setCode(target.value)}
            />
          </Field>
          <Button type="submit" variant="accent" disabled={busy}>
            Confirm
          </Button>
        </form>
      )}
      <Button
        size="sm"
        variant={verification ? 'outline' : 'go'}
        disabled={busy}
        onClick={() => void request()}
      >
        {verification ? 'Send it again' : 'Send confirmation email'}
      </Button>
    </div>
  );
}

export function PilotPeople({ pilot: { people }, workspaceId, busy, run }: Props) {
  // Colleagues holds the invited and the confirmed alike, so both count towards max: with a max of
  // 3, two confirmed and one waiting hide the invitation form. It is hidden as well until the main
  // recipient is verified.
  const { recipient, colleagues, domain, max } = people;
  const [address, setAddress] = useState('');
  const [name, setName] = useState('');
  // The fields are emptied only after run reports success. When it fails, address and name stay
  // for another try.
  async function invite() {
    if (
      !(await run(
        (rfp) => rfp.addEmailPilotColleague.mutate({ workspaceId, address, name }),
        `Sent to ${address}`,
      ))
    )
      return;
    setAddress('');
    setName('');
  }
  // The props that a row's buttons share. The procedure's name is typed as one of two that take
  // the same input, so a third needs that input too.
  const control = (
    procedure: 'resendEmailPilotColleagueVerification' | 'removeEmailPilotColleague',
    colleagueId: string,
  ) => ({
    disabled: busy,
    // The click does not wait for the result; busy is what blocks a second one.
    onClick: () => void run((rfp) => rfp[procedure].mutate({ workspaceId, colleagueId })),
  });
  return (
    <>
      <Rows>
        <Row title={recipient.address} hint="Main recipient">
          <Pill tone={recipient.verified ? 'done' : 'needs'}>
            {recipient.verified ? 'Confirmed' : 'Not confirmed'}
          </Pill>
        </Row>
        {colleagues.map(({ id, state, ...person }) => (
          <Row
            key={id}
            title={person.address}
            hint={state === 'invited' ? 'Waiting to confirm' : person.name}
          >
            {state === 'invited' && (
              <Button size="sm" {...control('resendEmailPilotColleagueVerification', id)}>
                Send again
              </Button>
            )}
            <Button
              size="sm"
              variant="quiet"
              aria-label={`Remove ${person.address}`}
              {...control('removeEmailPilotColleague', id)}
            >
              Remove
            </Button>
          </Row>
        ))}
      </Rows>
      {recipient.verified && colleagues.length < max && (
        <form
          className="flex flex-wrap items-end gap-2"
          onSubmit={(event) => {
            // Stops the page from reloading, which would lose the typed address before the
            // invitation is sent.
            event.preventDefault();
            void invite();
          }}
        >
          <Field label={`Colleague at ${domain}`} className="flex-[2_1_12rem]">
            <Input
              type="email"
              required
              value={address}
              onChange={({ target }) => setAddress(target.value)}
            />
          </Field>
          <Field label="Name" className="flex-[1_1_6rem]">
            <Input maxLength={80} value={name} onChange={({ target }) => setName(target.value)} />
          </Field>
          <Button type="submit" disabled={busy}>
            Send invitation
          </Button>
        </form>
      )}
    </>
  );
}
