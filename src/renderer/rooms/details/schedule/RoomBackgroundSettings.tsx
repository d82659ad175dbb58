import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { Select } from '#renderer/ui/Select.tsx';
import { Switch } from '#renderer/ui/Switch.tsx';
import { useCommittedText } from '#renderer/ui/useCommittedText.ts';
import {
  ROOM_BACKGROUND_INTERVALS,
  type RoomBackgroundSettings as Settings,
  type RoomBackgroundView,
} from '#shared/rooms/index.ts';
import { useRoom } from '../../screen/roomContext.ts';
import { useRefreshRoom } from '../../setup/useRefreshRoom.ts';
import {
  localTime,
  Note,
  PaneLoading,
  Problem,
  Row,
  Rows,
  Section,
  Warning,
  WATCHED,
} from '../paneParts.tsx';
import { HeldWarning } from './HeldWarning.tsx';

const INTERVALS = {
  15: 'Every 15 minutes',
  30: 'Every 30 minutes',
  60: 'Every hour',
  240: 'Every 4 hours',
  1440: 'Once a day',
};
const OPTIONS = ROOM_BACKGROUND_INTERVALS.map((minutes) => ({
  value: String(minutes),
  label: INTERVALS[minutes],
}));

/** Why no check will come, with the way to go on where the owner's word is all that is missing. */
export function BackgroundHold({ view: { reason, scopeChanged, stop, held } }: { view: RoomBackgroundView }) {
  const { key } = useRoom();
  const resume = api.programs.configureRoomBackground.useMutation({ onSettled: useRefreshRoom() });
  if (held) return <HeldWarning hold={held} />;
  const text = reason ?? (stop?.kind === 'off' ? undefined : stop?.reason);
  if (!text) return null;
  return (
    <div className="space-y-2">
      <Warning
        action={
          (scopeChanged || !reason) && (
            <Button
              size="sm"
              pending={resume.isPending}
              onClick={() => resume.mutate({ ...key, enabled: true })}
            >
              Resume checks
            </Button>
          )
        }
      >
        {text}
      </Warning>
      <Problem of={resume.error} />
    </div>
  );
}

export function RoomBackgroundSettings({ isRoomPaused }: { isRoomPaused: boolean }) {
  const { key, moduleActive } = useRoom();
  const refresh = useRefreshRoom();
  const { data: view, error } = api.programs.roomBackground.useQuery(key, WATCHED);
  const configure = api.programs.configureRoomBackground.useMutation({ onSettled: refresh });
  const check = api.programs.checkRoomNow.useMutation({ onSettled: refresh });
  const change = (settings: Partial<Settings>) => {
    check.reset();
    configure.mutate({ ...key, enabled: Boolean(view?.enabled), ...settings });
  };
  const dailyAt = useCommittedText(view?.dailyAt ?? '', (time) => change({ dailyAt: time }), {
    required: true,
  });
  if (!view) return error ? <Problem of={error} /> : <PaneLoading />;
  if (!view.supported) return null;

  // The controls show what was asked for while it is being stored.
  const shown = { ...view, ...(configure.isPending && configure.variables) };
  const readsSource = view.sourceSupported || moduleActive;
  // Every save accepts the room as it is now and ends a hold, which a new cadence must not do in passing.
  const isSettable = view.enabled && !view.reason;
  const toggle = (
    name: 'enabled' | 'goalWorkEnabled' | 'followThroughEnabled',
    label: string,
    disabled: boolean,
  ) => (
    <Switch
      labelHidden
      label={label}
      checked={Boolean(shown[name])}
      disabled={disabled}
      onCheckedChange={(on) => change({ [name]: on })}
    />
  );
  return (
    <Section title="Background checks" hint={isRoomPaused && view.reason}>
      {!isRoomPaused && <BackgroundHold view={view} />}
      <Rows>
        <Row
          title="Check in the background"
          hint={
            readsSource
              ? 'Looks for new mail while Tavrin is running. A check that finds nothing costs nothing.'
              : 'Looks for work towards the goal while Tavrin is running.'
          }
        >
          {toggle('enabled', 'Check in the background', !view.enabled && view.reason !== null)}
        </Row>
        {isSettable && (
          <>
            <Row
              title="How often"
              hint={view.nextCheckAt && `Next check: ${localTime(view.nextCheckAt)}`}
              below={
                check.data && (
                  <div role="status">
                    <Note>{check.data.skipped ?? 'The check has started. Follow it in Activity.'}</Note>
                  </div>
                )
              }
            >
              <Select
                aria-label="How often"
                size="sm"
                className="w-40"
                options={OPTIONS}
                value={String(shown.intervalMinutes)}
                onValueChange={(value) =>
                  change({
                    intervalMinutes: ROOM_BACKGROUND_INTERVALS.find((minutes) => String(minutes) === value),
                  })
                }
              />
              {view.intervalMinutes === 1440 && (
                <Input type="time" size="sm" aria-label="Time of day" className="w-28" {...dailyAt.field} />
              )}
              <Button size="sm" pending={check.isPending} onClick={() => check.mutate(key)}>
                Check now
              </Button>
            </Row>
            {!moduleActive && (
              <Row
                title="Work towards the goal"
                hint={
                  view.goalWorkBlock ??
                  (readsSource || view.goalWorkEnabled
                    ? 'Plans and prepares documents from what the room has saved. Nothing is sent.'
                    : 'This room reads no inbox, so checks do nothing until you turn this on.')
                }
              >
                {toggle(
                  'goalWorkEnabled',
                  'Work towards the goal',
                  !view.goalWorkEnabled && view.goalWorkBlock !== null,
                )}
              </Row>
            )}
            {view.followThroughSupported && (
              <Row
                title="Follow up on drafts"
                hint="Comes back to replies that it could not finish. Nothing is sent."
              >
                {toggle('followThroughEnabled', 'Follow up on drafts', false)}
              </Row>
            )}
          </>
        )}
      </Rows>
      <Problem of={configure.error ?? check.error} />
    </Section>
  );
}
