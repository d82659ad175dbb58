/** From what the lead proposes to the settings card. What the room cannot take is left off, and the lead is told. */
import { z } from 'zod';
import { MIN_SCHEDULE_INTERVAL_MINUTES, minCronIntervalMinutes, ServiceError } from '#main/lib/index.ts';
import { number, orNull, partlyShown } from '#main/tools/index.ts';
import {
  jobCadenceOf,
  normalizeRoomSetupCompany,
  type ProgramRoomCadence,
  programOwnsRfpPipeline,
  roomSetupChecksSchema,
  setupSettingsSchema,
  type RoomSetupSettings,
} from '#shared/rooms/index.ts';
import { parseCadence } from '#shared/schedules/parseCadence.ts';
import { readProgramCharterRow } from '../../definitions/charterRow.ts';
import { localProgramDefinition } from '../../definitions/programs.ts';
import { productsKnown } from './companySetup.ts';
import { addableAgents, plannedJobs } from './context.ts';
import { createRoomSetupItem, type SetupTurn } from './items.ts';
import { checksNow, roomSetupChecksSupport, roomSetupInterviewState, roomSetupSourceReady } from './state.ts';

/** Some models send null for what they leave out, at any depth. */
const withoutNulls = (value: unknown): unknown =>
  value && JSON.parse(JSON.stringify(value, (_key, part: unknown) => part ?? undefined));

const { goal, rules, firstPass, dailyScan } = setupSettingsSchema.shape;

/**
 * `company` comes in as unknown, so a wrong value in it does not fail the whole call: fieldsOf
 * drops the bad field and names it in a note. A fourth id in `crewAdd`, by contrast, fails the
 * parse.
 */
export const settingsProposalSchema = z.object({
  goal: goal.describe('What winning looks like, in one short sentence.'),
  rules: rules.describe("Standing rules in the owner's own words."),
  checks: partlyShown(
    {
      mode: z.enum(['off', 'interval', 'daily']),
      intervalMinutes: orNull(number).describe('15, 30, 60 or 240'),
      dailyAt: orNull(z.string()).describe('24-hour local time, for example "08:00"'),
    },
    roomSetupChecksSchema,
  )
    .optional()
    .describe('Only when the Room setup block says that they can be set.'),
  jobTimes: z
    .array(
      z.object({
        job: z.string().describe('Its name in the room plan'),
        when: z.string().describe('Such as "Tuesdays at 9:00"; "manual" for only when the owner asks'),
      }),
    )
    .optional()
    .describe('Jobs of the room plan that are to run at other times.'),
  crewAdd: z
    .array(z.string())
    .max(3)
    .optional()
    .describe('Ids of agents to add to this room, only when clearly useful.'),
  firstPass: firstPass.describe(
    'The first piece of work starts when the owner accepts. False only when they want to wait.',
  ),
  company: z
    .unknown()
    .optional()
    .transform(withoutNulls)
    .meta({ type: 'object', description: 'RFP room only: see the Room setup block.' }),
  dailyScan: dailyScan.describe('RFP room only: turn on the morning scan.'),
});
type Proposal = z.infer<typeof settingsProposalSchema>;

type Fields = Omit<RoomSetupSettings, 'purpose'>;

/**
 * Reasons for leaving something off are pushed onto `notes`, the caller's own array. They go back
 * to the lead beside the new card, or inside the error when no card is made.
 */
function fieldsOf(
  { workspaceId, programId }: SetupTurn,
  proposal: Proposal,
  isInitial: boolean,
  notes: string[],
): Fields {
  const { goal, rules, checks, crewAdd = [], firstPass, dailyScan } = proposal;
  const fields: Fields = { ...(goal && { goal }), ...(rules?.length && { rules }) };
  const isSourceReady = roomSetupSourceReady(workspaceId, programId);
  if (checks) {
    // Only `background` rooms have checks that a card can set. Turning them off needs no source,
    // so `off` passes even while the source is not connected.
    if (roomSetupChecksSupport(workspaceId, programId) !== 'background')
      notes.push('Checks cannot be set in this room and were left off.');
    else if (checks.mode !== 'off' && !isSourceReady)
      notes.push('Checks were left off: they need the source connected first.');
    else fields.checks = checks;
  }
  const addable = addableAgents(workspaceId, programId);
  // The set keeps an id that is named twice from being added, or noted, twice.
  for (const agentId of new Set(crewAdd)) {
    const agent = addable.find(({ id }) => id === agentId);
    if (agent) (fields.crewAdd ??= []).push({ agentId, name: agent.name });
    else notes.push(`${agentId} was left off: it is no agent that could join.`);
  }
  const isRfp = programOwnsRfpPipeline(programId);
  // A new room begins by itself, unless the owner wants to wait.
  const startsNow = firstPass ?? (isInitial || undefined);
  // With `firstPass` omitted, `startsNow` is true for an initial card and undefined for a later
  // one, and undefined keeps the field off the card. An explicit false survives the `??` and is
  // put on the card. After the interview only the RFP room can get the field.
  if (isSourceReady && (isInitial || isRfp) && startsNow !== undefined) fields.firstPass = startsNow;
  // The work of any other room begins by itself.
  else if (
    firstPass &&
    (isRfp || localProgramDefinition(workspaceId, programId)?.workContract?.sourceAdapter)
  )
    notes.push('No first pass is available; do not promise one.');
  if (!isRfp) return fields;
  const { company, dropped } = normalizeRoomSetupCompany(proposal.company);
  if (dropped.length > 0)
    notes.push(
      `Not valid and left off: ${dropped.map((field) => `company.${field}`).join(', ')}. Use the values of the Room setup block.`,
    );
  // The lead hears of this only if it asked for the pass itself; a start that was merely the
  // default goes without a note. A false stays on the card, because it starts nothing.
  if (fields.firstPass && !productsKnown(workspaceId, company)) {
    delete fields.firstPass;
    if (firstPass)
      notes.push(
        'The first scan was left off, so do not promise one: it needs to know what they sell. Ask them, or propose again with company.products.',
      );
  }
  // An empty `company` must not become a key: proposeRoomSettings counts keys to tell whether the
  // card holds anything.
  return {
    ...fields,
    ...(Object.keys(company).length > 0 && { company }),
    ...(dailyScan !== undefined && { dailyScan }),
  };
}

type Jobs = NonNullable<RoomSetupSettings['responsibilities']>;

/** The jobs of the room's plan, with the times that they are to have. */
function plannedWork(
  { workspaceId, programId }: SetupTurn,
  jobTimes: Proposal['jobTimes'] = [],
  notes: string[],
): Jobs {
  const jobs = plannedJobs(workspaceId, programId);
  // Keyed by job, so if the lead names one job twice, the later usable time wins.
  const changes = new Map<string, ProgramRoomCadence>();
  for (const { job, when } of jobTimes) {
    // Case and spaces around the lead's wording do not matter: " friday report " finds "Friday
    // report". A name that matches nothing gets the note about the job, even if its time is bad
    // too.
    const named = jobs.find(({ title }) => title.toLowerCase() === job.trim().toLowerCase());
    const cadence = cadenceOf(when);
    if (named && cadence) changes.set(named.key, cadence);
    else
      notes.push(
        named
          ? `"${when}" was left off: no schedule can keep it. Name days and a time.`
          : `"${job}" was left off: the room plan has no such job.`,
      );
  }
  return jobs.map(({ key, title, cadence: { description } }) => {
    const cadence = changes.get(key);
    // A time that reads the same as the present one is no change. Such a job gets no `change`, and
    // so it drops out of a later card, which keeps only moved jobs.
    if (!cadence || cadence.description === description) return { title, cadence: description };
    return { title, cadence: cadence.description, before: description, change: { key, cadence } };
  });
}

/**
 * Undefined stands for a time that cannot be kept: either parseCadence finds no cron in it, or its
 * runs come closer together than the minimum. An interval of exactly the minimum passes. `manual`
 * is caught first, since it has no cron to measure.
 */
function cadenceOf(when: string): ProgramRoomCadence | undefined {
  if (when.trim().toLowerCase() === 'manual') return jobCadenceOf(null);
  const schedule = parseCadence(when)?.cron;
  if (!schedule || minCronIntervalMinutes(schedule) < MIN_SCHEDULE_INTERVAL_MINUTES) return undefined;
  return jobCadenceOf(schedule);
}

export function proposeRoomSettings(turn: SetupTurn, inInterview: boolean, proposal: Proposal) {
  const { workspaceId, programId } = turn;
  // A superseded initial card does not count as resolved, so a second proposal in the same
  // interview is initial again.
  const isInitial = inInterview && !roomSetupInterviewState(workspaceId, programId).settingsResolved;
  const notes: string[] = [];
  const fields = fieldsOf(turn, proposal, isInitial, notes);
  const payload: RoomSetupSettings = { purpose: isInitial ? 'initial' : 'change', ...fields };
  const goal = readProgramCharterRow(workspaceId, programId)?.goalText.trim();
  const work = plannedWork(turn, proposal.jobTimes, notes);
  if (isInitial) {
    if (goal) payload.goal ??= goal;
    if (roomSetupChecksSupport(workspaceId, programId) === 'plan') payload.responsibilities = work;
  } else {
    const moved = work.filter(({ change }) => change);
    if (moved.length > 0) payload.responsibilities = moved;
    // The present checks are looked up only if the card sets checks. The old goal goes into
    // `previous` only if the new one differs from it.
    const checks = fields.checks && checksNow(workspaceId, programId);
    const previous = {
      ...(goal && fields.goal && fields.goal !== goal && { goal }),
      ...(checks && { checks }),
    };
    if (Object.keys(previous).length > 0) payload.previous = previous;
  }
  // `purpose` is set in either case, so a single key means an empty card. Throwing before
  // createRoomSetupItem leaves a card that is open now in place. The notes go into the message, as
  // there is no result to carry them.
  if (Object.keys(payload).length === 1) {
    throw new ServiceError(
      'BAD_REQUEST',
      ['No card was posted: there is nothing to put on it.', ...notes].join(' '),
    );
  }
  return { itemId: createRoomSetupItem({ ...turn, kind: 'settings', payload }).id, notes };
}
