/** What only the owner knows of the company, for judging bids. */
import { useState } from 'react';
import { useUnsentText } from '#renderer/shell/unsentWork.ts';
import { Checkbox } from '#renderer/ui/Checkbox.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { DEAL_BANDS, NO_REGISTRATIONS, REGISTRATIONS, type RoomSetupCompany } from '#shared/rooms/index.ts';
import { Chip, Choices, SaveRow, type SetupBodyProps } from './setupParts.tsx';
import { useCompanyAnswer } from './useAnswer.ts';

type Registration = NonNullable<RoomSetupCompany['certifications']>[number];
type DealBand = (typeof DEAL_BANDS)[number];

/**
 * Gives a new array, so React sees that the state changed. A chosen value is taken out and a new
 * one goes to the end: '$5M+' toggled on ['$100K–1M', '$1M–5M'] gives all three, and '$100K–1M'
 * toggled next leaves ['$1M–5M', '$5M+'].
 */
const toggled = <Value,>(chosen: readonly Value[], value: Value): Value[] =>
  chosen.includes(value) ? chosen.filter((one) => one !== value) : [...chosen, value];

export function CertificationsBody({ onResolved, exit }: SetupBodyProps) {
  const { isSaving, save } = useCompanyAnswer('certifications', onResolved);
  const [certifications, setChosen] = useState<Registration[]>([]);
  // The marker for none shares the list with the registrations but has to stand alone in it. A
  // registration pressed while it is set starts from an empty list, and pressing the marker
  // replaces whatever was chosen. An empty list therefore means unanswered and keeps Save
  // disabled.
  const hasNone = certifications.includes(NO_REGISTRATIONS);
  return (
    <>
      <Choices label="Registrations" labelHidden>
        {REGISTRATIONS.map(({ key, label }) => (
          <Chip
            key={key}
            on={certifications.includes(key)}
            onClick={() => setChosen(toggled(hasNone ? [] : certifications, key))}
          >
            {label}
          </Chip>
        ))}
        <Chip on={hasNone} onClick={() => setChosen(hasNone ? [] : [NO_REGISTRATIONS])}>
          None of these
        </Chip>
      </Choices>
      <SaveRow
        isSaving={isSaving}
        isReady={certifications.length > 0}
        onSave={() => save({ certifications })}
        exit={exit}
      />
    </>
  );
}

export function DealBandBody({ onResolved, exit }: SetupBodyProps) {
  const { isSaving, save } = useCompanyAnswer('deal_band', onResolved);
  // Two bands are chosen from the start, so Save is ready at once and is disabled only when the
  // owner takes out every band.
  const [dealBands, setDealBands] = useState<DealBand[]>(['$100K–1M', '$1M–5M']);
  // Sent along whether ticked or not, but it does not count towards Save being ready.
  const [noBidsUnderFloor, setFloor] = useState(false);
  return (
    <>
      <Choices label="Contract sizes" labelHidden>
        {DEAL_BANDS.map((band) => (
          <Chip
            key={band}
            on={dealBands.includes(band)}
            onClick={() => setDealBands(toggled(dealBands, band))}
          >
            {band}
          </Chip>
        ))}
      </Choices>
      <Checkbox label="No bids under $50K" checked={noBidsUnderFloor} onCheckedChange={setFloor} />
      <SaveRow
        isSaving={isSaving}
        isReady={dealBands.length > 0}
        onSave={() => save({ dealBands, noBidsUnderFloor })}
        exit={exit}
      />
    </>
  );
}

/**
 * Zero means no minimum: its chip says so, and minDaysToRespond is then left out of what is saved.
 */
const RUNWAYS = [0, 7, 14, 30] as const;

export function GeographyRunwayBody({ onResolved, exit }: SetupBodyProps) {
  const { isSaving, save } = useCompanyAnswer('geography_runway', onResolved);
  // Turning this on disables the states field without clearing it, so the typed states are there
  // again when it is turned off.
  const [nationwide, setNationwide] = useState(false);
  const [typed, setTyped] = useUnsentText('home:setup:states');
  const [days, setDays] = useState<(typeof RUNWAYS)[number]>(7);
  // Runs of commas and spaces separate the states: 'OH, IN  MI' becomes ['OH', 'IN', 'MI']. The
  // filter drops the empty strings that split leaves for a blank field or a trailing comma;
  // without it a blank field would count as one state and enable Save.
  const states = typed.split(/[\s,]+/).filter(Boolean);
  return (
    <>
      <Choices label="Where can you deliver?">
        <Chip on={nationwide} onClick={() => setNationwide(!nationwide)}>
          Nationwide
        </Chip>
        <Input
          size="sm"
          aria-label="States"
          placeholder="or states — e.g. OH, IN, MI"
          value={typed}
          disabled={nationwide}
          onChange={({ target }) => setTyped(target.value)}
          className="w-56"
        />
      </Choices>
      <Choices label="Minimum days you need to respond?">
        {RUNWAYS.map((runway) => (
          <Chip key={runway} on={runway === days} onClick={() => setDays(runway)}>
            {runway === 0 ? 'No minimum' : `${runway} days`}
          </Chip>
        ))}
      </Choices>
      <SaveRow
        isSaving={isSaving}
        isReady={nationwide || states.length > 0}
        onSave={() =>
          save({ geography: { nationwide, states }, ...(days !== 0 && { minDaysToRespond: days }) })
        }
        exit={exit}
      />
    </>
  );
}
