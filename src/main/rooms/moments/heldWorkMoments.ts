/** What the room would do by itself and cannot for now: one note for each cause, until that has gone. */
import { endOf, remedyOf, type Hold } from '#shared/heldWork.ts';
import type { MomentDoor } from '#shared/rooms/index.ts';
import { getRoomBackground } from '../jobs/background/view.ts';
import { listProgramRoomResponsibilities } from '../jobs/jobStatus.ts';
import type { MomentFacts, SpeakingRoom } from './templates.ts';

const CHECKS = 'My regular checks';

/**
 * A remedy known for the hold comes first, and its fields override the defaults because they are
 * spread last. Otherwise a spent room budget leads to its panel, and any other cause to the
 * sources.
 */
function doorsFor(hold: Hold): MomentDoor[] {
  const remedy = remedyOf(hold);
  if (remedy) return [{ id: 'mend', kind: 'navigate', tone: 'primary', ...remedy }];
  return hold.cause === 'room_budget'
    ? [{ id: 'mend', kind: 'open_panel', panel: 'advanced', label: 'Raise the budget', tone: 'primary' }]
    : [{ id: 'mend', kind: 'open_sources', label: 'Open sources', tone: 'primary' }];
}

export function heldWorkMoments({ workspaceId, program }: SpeakingRoom): MomentFacts[] {
  const checks = getRoomBackground(workspaceId, program.id).held;
  const works = [
    ...(checks ? [{ name: CHECKS, held: checks }] : []),
    ...listProgramRoomResponsibilities(workspaceId, program.id).flatMap(({ title, held }) =>
      held ? [{ name: `“${title}”`, held }] : [],
    ),
  ];
  // Works stopped by the same thing share one note. A missing thing is told apart by its reason
  // text, the others by cause and id.
  const byCause = Map.groupBy(works, ({ held: { cause, causeId, reason } }) =>
    cause === 'missing' ? reason : `${cause}:${causeId}`,
  );
  return [...byCause].flatMap(([key, group]): MomentFacts[] => {
    // The longest-standing hold gives the note its time, reason, ending and door.
    const [first] = group.toSorted((one, other) => one.held.since.localeCompare(other.held.since));
    if (!first) return [];
    const names = new Intl.ListFormat('en').format(group.map(({ name }) => name));
    // The regular checks are a plural name, so they take "wait" even when they stand alone.
    const isOne = group.length === 1 && first.name !== CHECKS;
    const goOn = isOne ? 'waits, and goes on by itself' : 'wait, and go on by themselves';
    // The id is built from the cause and not from the works, so it stays the same when another job
    // joins the group. As a setup_ask the note also outlasts the cut to MAX_MOMENTS.
    return [
      {
        id: `held:${program.id}:${key}`,
        type: 'setup_ask',
        at: first.held.since,
        payload: {
          step: 'held_work',
          question: `${first.held.reason} ${names} ${goOn} ${endOf(first.held)}.`,
        },
        doors: doorsFor(first.held),
      },
    ];
  });
}
