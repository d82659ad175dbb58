/*
 * Shows proposed room settings as a table of labels and values, with switches and buttons while
 * the proposal is open. settingsRows turns the payload into rows and drops those without a value,
 * so a change that touches two settings shows two rows. Accepting sends the item's ids with the
 * state of the switches; dismissing, offered for changes only, leaves a single line. Once
 * accepted, the card stays as a record with a "Saved" badge and no controls.
 */
import { SlidersHorizontal } from 'lucide-react';
import { Fragment, useState, type ReactNode } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import {
  deliveryStates,
  describeDealBands,
  describeRoomSetupChecks,
  findRegistration,
  NO_REGISTRATIONS,
  type RoomSetupItemOf,
  type RoomSetupSettings,
} from '#shared/rooms/index.ts';
import { SettingSwitch, SettledLine, SetupCard } from './SetupCard.tsx';
import { useRefreshRoom } from './useRefreshRoom.ts';

/**
 * Strikes out the old value before the new one. Without an old value, as in a first set-up, the
 * new one stands alone.
 */
const changed = (before: string | undefined, now: string): ReactNode =>
  before ? (
    <>
      <del className="text-ink-3">{before}</del> → {now}
    </>
  ) : (
    now
  );

/**
 * Repeated rules are dropped because the text doubles as the React key. An empty list gives
 * undefined, which later removes the row.
 */
const ruleList = (rules: string[]): ReactNode =>
  rules.length > 1 ? (
    <ul className="list-disc space-y-0.5 pl-4">
      {[...new Set(rules)].map((rule) => (
        <li key={rule}>{rule}</li>
      ))}
    </ul>
  ) : (
    rules[0]
  );

/**
 * NO_REGISTRATIONS wins over any other key in the list. A key that findRegistration does not know
 * is shown as it is, and an empty list gives an empty string.
 */
const registrations = (keys: string[]): string =>
  keys.includes(NO_REGISTRATIONS)
    ? 'None of these'
    : keys.map((key) => findRegistration(key)?.label ?? key).join(', ');

function settingsRows(settings: RoomSetupSettings): [label: string, value: ReactNode][] {
  const {
    goal,
    guardrails,
    rules = [],
    checks,
    responsibilities = [],
    crewAdd = [],
    company = {},
    previous,
  } = settings;
  // An empty array is truthy, so the Work row below tests the length; otherwise it would show a
  // label with nothing beside it.
  const work = responsibilities.map(({ title, cadence, before }) => (
    <p key={title}>
      {title} <span className="text-ink-2">· {changed(before, cadence)}</span>
    </p>
  ));
  // The order here is the order on the card. Each value must be falsy when there is nothing to
  // show: a minDaysToRespond of 5 reads "At least 5 days", while 0 or undefined leaves the row
  // out.
  const rows: [string, ReactNode][] = [
    ['Goal', goal && changed(previous?.goal, goal)],
    ['Guardrails', guardrails],
    ['Rules', ruleList(rules)],
    [
      'Checks',
      checks &&
        changed(
          previous?.checks && describeRoomSetupChecks(previous.checks),
          describeRoomSetupChecks(checks),
        ),
    ],
    ['Work', work.length > 0 && work],
    ['Adds to the team', crewAdd.map(({ name }) => name).join(', ')],
    ['What you sell', company.products],
    ['Never bid', company.neverBid],
    ['Registrations', registrations(company.certifications ?? [])],
    ['Contract sizes', company.dealBands?.length && describeDealBands(company)],
    ['Where you deliver', company.geography && (deliveryStates(company) || 'Nationwide')],
    ...(company.otherFacts ?? []).map(({ label, value }): [string, ReactNode] => [label, value]),
    ['Response time', company.minDaysToRespond && `At least ${company.minDaysToRespond} days`],
  ];
  return rows.filter(([, value]) => Boolean(value));
}

interface SettingsCardProps {
  item: RoomSetupItemOf<'settings'>;
  workspaceId: string;
  programId: string;
  onChangeSomething: () => void;
}

export function SettingsCard({ item, onChangeSomething, ...room }: SettingsCardProps) {
  const { payload, state } = item;
  // Both switches start from the payload and are then the owner's; a later payload for the same
  // mounted card does not reset them. Undefined means that the switch is not offered, whereas
  // false still shows it, turned off.
  const [firstPass, setFirstPass] = useState(payload.firstPass);
  const [dailyScan, setDailyScan] = useState(payload.dailyScan);
  const refresh = useRefreshRoom();
  const accept = api.programs.acceptSetupSettingsCard.useMutation({
    // The call can succeed and still report that the work did not start. That goes to a toast,
    // because the card hides its error line once the item is no longer open. If both problems are
    // present, activationError is the one shown.
    onSuccess({ activationError, firstScanError }) {
      const problem = activationError ?? firstScanError;
      if (problem) toast.error(`The settings are saved, but the first work could not start. ${problem}`);
    },
    onSettled: refresh,
  });
  // Refreshes after a success only, unlike accept, which also rereads the room after a failure.
  const dismiss = api.programs.dismissRoomSetupItem.useMutation({ onSuccess: refresh });
  if (state === 'dismissed') return <SettledLine text="These settings were not saved." />;

  const card = { ...room, itemId: item.id };
  const isOpen = state === 'open';
  const isChange = payload.purpose === 'change';
  return (
    <SetupCard
      flag={isOpen ? 'Approval' : undefined}
      icon={<SlidersHorizontal className="size-4" />}
      title={isChange ? 'Change room settings' : 'Room settings'}
      badge={isOpen ? undefined : <SettledLine text="Saved" />}
      error={isOpen ? (accept.error ?? dismiss.error)?.message : undefined}
      actions={
        isOpen && (
          <>
            <Button
              variant="accent"
              size="sm"
              pending={accept.isPending}
              onClick={() => accept.mutate({ ...card, firstPass, dailyScan })}
            >
              Looks good
            </Button>
            <Button size="sm" disabled={accept.isPending} onClick={onChangeSomething}>
              Change something
            </Button>
            {isChange && (
              <Button
                variant="quiet"
                size="sm"
                disabled={accept.isPending}
                onClick={() => dismiss.mutate(card)}
              >
                Keep as it is
              </Button>
            )}
          </>
        )
      }
    >
      <dl className="grid grid-cols-[auto_minmax(0,1fr)] gap-x-5 gap-y-2 text-ui">
        {settingsRows(payload).map(([label, value]) => (
          <Fragment key={label}>
            <dt className="text-ink-2">{label}</dt>
            <dd className="wrap-anywhere">{value}</dd>
          </Fragment>
        ))}
      </dl>
      {isOpen && (firstPass ?? dailyScan) !== undefined && (
        <div className="space-y-2.5 border-t border-line pt-3">
          {firstPass !== undefined && (
            <SettingSwitch
              checked={firstPass}
              onChange={setFirstPass}
              label="Start right away"
              description="The room begins its first piece of work once you accept."
            />
          )}
          {dailyScan !== undefined && (
            <SettingSwitch
              checked={dailyScan}
              onChange={setDailyScan}
              label="Scan every morning"
              description="New bids that fit land in this room."
            />
          )}
        </div>
      )}
    </SetupCard>
  );
}
