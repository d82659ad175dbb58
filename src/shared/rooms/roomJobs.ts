import { z } from 'zod';
import type { Hold } from '../heldWork.ts';
import { scheduleInWords } from '../workflowSchedule.ts';
import {
  type ProgramRoomCadence,
  programRoomCadenceSchema,
  programRoomResponsibilitySchema,
} from './operationalPlan.ts';

const job = {
  id: z.string(),
  title: z.string(),
  kind: programRoomResponsibilitySchema.shape.kind,
  status: z.enum(['active', 'paused', 'blocked']),
  /** Why a blocked job, or one whose schedule has stopped, does not run. */
  blockedReason: z.string().nullable(),
  /** The job is active, but its schedule was switched off after failures. Resuming it switches that on. */
  scheduleStopped: z.boolean(),
  /** What the job waits for, although it is active. It goes on by itself then. */
  held: z.custom<Hold>().nullable(),
  lastCheckedAt: z.string().nullable(),
  /** Null whenever no clock will start the job. */
  nextEligibleAt: z.string().nullable(),
};

/** A standing job as the room lists it. */
export const programRoomResponsibilityStatusSchema = z.object({
  ...job,
  /** The hidden playbook that "Run now" starts. */
  playbookId: z.string(),
  key: z.string(),
  accountableAgentId: z.string(),
  accountableAgentName: z.string(),
  cadence: programRoomCadenceSchema,
  latestRun: z
    .object({
      id: z.string(),
      status: z.string(),
      triggerKind: z.string(),
      error: z.string().nullable(),
      claimedAt: z.string(),
    })
    .nullable(),
  coverage: z.object({ reviewed: z.number(), staged: z.number() }),
});
export type ProgramRoomResponsibilityStatus = z.infer<typeof programRoomResponsibilityStatusSchema>;

const agent = z.object({ id: z.string(), name: z.string() });
const handover = z.object({ from: agent, to: agent });

/** One job with its latest runs. */
export const roomJobRecordSchema = z.object({
  ...job,
  owner: agent,
  runs: z.array(
    z.object({
      runId: z.string(),
      triggerKind: z.string(),
      agent: agent.nullable(),
      status: z.string(),
      startedAt: z.string(),
      endedAt: z.string().nullable(),
      costUsd: z.number(),
      input: z.string().nullable(),
      output: z.string().nullable(),
      error: z.string().nullable(),
      files: z.array(z.object({ id: z.string(), name: z.string(), type: z.string() })),
      cards: z.array(z.object({ id: z.string(), title: z.string(), status: z.string() })),
    }),
  ),
  moreRuns: z.boolean(),
  handovers: z.array(handover.extend({ at: z.string() })),
  /** The one that the next run will make. */
  pendingHandover: handover.nullable(),
});
export type RoomJobRecord = z.infer<typeof roomJobRecordSchema>;
export type RoomJobRun = RoomJobRecord['runs'][number];

/** Without a schedule, a job runs only when the owner asks. */
export const jobCadenceOf = (schedule: string | null): ProgramRoomCadence =>
  schedule === null
    ? { mode: 'manual', description: 'Only when you ask' }
    : { mode: 'interval', description: scheduleInWords(schedule), schedule };
