import type { playbooks } from '#main/db/index.ts';
import { hashJson } from '#main/lib/index.ts';
import {
  AuthoringRequirementsSchema,
  type AuthoringRequirements,
} from '#shared/schemas/authoringRequirements.ts';
import type { AuthoringSession } from '#shared/schemas/authoringSession.ts';
import { PlaybookDraftSchema } from '#shared/schemas/playbookDraft.ts';
import { irRequirementsToSession } from '#shared/schemas/requirementMapping.ts';
import type { SessionRequirements } from '#shared/schemas/sessionRequirements.ts';
import type { TriggerConfig } from '#shared/schemas/triggerConfig.ts';
import { describeCron } from '#shared/workflowSchedule.ts';
import { triggerOf } from '../rehearsal/cadence.ts';
import { ownGuardrailsOf, readForkedPlaybook } from '../rehearsal/draftedPlaybook.ts';

// What an edit takes from a saved playbook as it begins, and again as it is saved: the owner may have changed the
// playbook meanwhile.

type Playbook = typeof playbooks.$inferSelect;

const ownersTimeZone = () => Intl.DateTimeFormat().resolvedOptions().timeZone;

/** With the schedule and the destination that the playbook has now: the owner may have changed them since it was saved. */
export function requirementsOf({
  requirementsSnapshotJson: stored,
  trigger,
  outputDestination,
}: Playbook): SessionRequirements | undefined {
  const cadence: AuthoringRequirements['cadence'] =
    trigger?.type === 'schedule' && trigger.schedule
      ? {
          kind: 'schedule',
          cron: trigger.schedule,
          timezone: trigger.timezone ?? ownersTimeZone(),
          humanLabel: describeCron(trigger.schedule),
        }
      : { kind: 'manual' };
  const { data } = AuthoringRequirementsSchema.safeParse({ ...stored, cadence });
  return (
    data && {
      ...irRequirementsToSession(data),
      ...(outputDestination && { outputDestination }),
      surfaceToPulse: stored?.surfaceToPulse !== false,
    }
  );
}

/** Else the first edit of the draft would begin from the goal, and replace the playbook's own texts. */
export function draftOf(playbook: Playbook) {
  const { name, description, instructions } = playbook;
  const guardrails = ownGuardrailsOf(playbook);
  return PlaybookDraftSchema.safeParse({
    name,
    description,
    instructions: instructions ?? '',
    ...(guardrails.length > 0 && { guardrails }),
  }).data;
}

const scheduleOf = ({ type, schedule, timezone }: Partial<TriggerConfig>) =>
  type === 'schedule' && schedule ? { schedule, timezone: timezone ?? ownersTimeZone() } : {};

const savedFields = (playbook: Playbook) => ({
  name: playbook.name,
  description: playbook.description,
  instructions: playbook.instructions ?? '',
  guardrails: ownGuardrailsOf(playbook),
  schedule: scheduleOf(playbook.trigger ?? {}),
  isPaused: playbook.trigger?.type === 'schedule' && !playbook.trigger.enabled,
  destination: requirementsOf(playbook)?.outputDestination,
  // Only another edit brings new ones. Another recipient, or a release, rewrites those that are there.
  steps: playbook.sourceAuthoringSessionId,
});
type Fields = ReturnType<typeof savedFields>;

function editedFields(session: AuthoringSession): Record<keyof Fields, unknown> {
  const { playbookDraft: draft, requirements } = session;
  const trigger = triggerOf(session);
  return {
    name: draft?.name,
    description: draft?.description,
    instructions: draft?.instructions,
    guardrails: draft?.guardrails,
    schedule: trigger && scheduleOf(trigger),
    // No edit says so: its requirements know only times.
    isPaused: undefined,
    destination: requirements?.outputDestination,
    steps: session.id,
  };
}

/** Kept with an edit, to tell later what has changed on either side. */
export const fingerprintsOf = (playbook: Playbook): Record<string, string> =>
  Object.fromEntries(Object.entries(savedFields(playbook)).map(([field, value]) => [field, hashJson(value)]));

/**
 * The edit as it is saved: what it has left alone is as the playbook has it now. `contested` was changed on both
 * sides.
 */
export function withSavedChanges(session: AuthoringSession): {
  session: AuthoringSession;
  contested: Record<string, string>;
} {
  const playbook = readForkedPlaybook(session);
  const { playbookDraft: draft, requirements, intent } = session;
  const before = intent.editedFrom;
  if (!playbook || !before) return { session, contested: {} };

  const edited = editedFields(session);
  const saved = savedFields(playbook);
  const taken: Partial<Fields> = {};
  const contested: Record<string, string> = {};
  for (const field of Object.keys(saved) as (keyof Fields)[]) {
    const was = before[field];
    const now = hashJson(saved[field]);
    if (now === was) continue;
    const edit = edited[field] === undefined ? was : hashJson(edited[field]);
    if (edit === was) Object.assign(taken, { [field]: saved[field] });
    else if (edit !== now) contested[field] = now;
  }
  const { schedule, isPaused, destination, steps: _, ...texts } = taken;
  const trigger = triggerOf(session);
  // Another time does not turn on what the owner has paused meanwhile.
  const paused = isPaused &&
    trigger?.type === 'schedule' && { ...playbook.trigger, ...trigger, enabled: false };
  return {
    session: {
      ...session,
      playbookDraft: draft && {
        ...draft,
        ...texts,
        ...(paused && { trigger: paused }),
        ...(schedule && playbook.trigger && { trigger: playbook.trigger }),
      },
      requirements: requirements && {
        ...requirements,
        ...(destination && { outputDestination: destination }),
      },
    },
    contested,
  };
}
