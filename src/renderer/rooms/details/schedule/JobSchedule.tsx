/*
 * Lets the owner choose when one standing job runs, from the fixed list in `JOB_SCHEDULES`. A
 * choice is sent at once, and the room is refreshed whether it succeeds or fails. While it is on
 * its way the field shows the new choice, then falls back to the stored cadence. Jobs that run on
 * an event get no field.
 */
import { api } from '#renderer/shell/procedures/index.ts';
import { Select } from '#renderer/ui/Select.tsx';
import {
  JOB_SCHEDULE_KEYS,
  JOB_SCHEDULES,
  type ProgramRoomResponsibilityStatus,
} from '#shared/rooms/index.ts';
import { useRoom } from '../../screen/roomContext.ts';
import { useRefreshRoom } from '../../setup/useRefreshRoom.ts';
import { Problem } from '../paneParts.tsx';

const OPTIONS = JOB_SCHEDULE_KEYS.map((value) => ({ value, label: JOB_SCHEDULES[value].description }));

/** Where a card's "set a schedule" leads. A cadence from the room's setup shows in its own words until another is chosen. */
export function JobSchedule({ job: { id, cadence } }: { job: ProgramRoomResponsibilityStatus }) {
  const { key } = useRoom();
  const change = api.programs.setRoomJobSchedule.useMutation({ onSettled: useRefreshRoom() });
  if (cadence.mode === 'event') return null;
  // The cadence is matched by its description, so option labels must stay the same text. No match
  // gives null, and the placeholder shows the cadence's own words.
  const current =
    cadence.mode === 'manual' ? 'manual' : OPTIONS.find(({ label }) => label === cadence.description)?.value;
  return (
    <>
      <label className="flex items-center gap-2">
        Runs
        <Select
          size="sm"
          className="w-56"
          options={OPTIONS}
          placeholder={cadence.description}
          value={change.isPending ? change.variables.schedule : (current ?? null)}
          onValueChange={(schedule) => change.mutate({ ...key, jobId: id, schedule })}
        />
      </label>
      <Problem of={change.error} />
    </>
  );
}
