import { z } from 'zod';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { UNREAD_INPUT_KEY } from '#shared/schemas/runInputKeys.ts';
import type { RunRow } from '../runs.ts';
import { lastRunThatRead } from './lastCompleteRun.ts';
import { servicesIn } from './servicesIn.ts';

/** The connections that a job has not been able to read, each with the time up to which it has. */
export type UnreadSources = Readonly<Record<string, string>>;

const UnreadSchema = z.record(z.string(), z.iso.datetime()).catch({});

export const unreadIn = ({ inputs }: Pick<RunRow, 'inputs'>): UnreadSources =>
  UnreadSchema.parse(inputs[UNREAD_INPUT_KEY]);

/** As far as a first run looks back at least. */
const DAY_MS = 24 * 60 * 60 * 1000;

/**
 * What is still to be read of a job's sources once a run has ended that read all others. `missed`: what it has called
 * in vain. What an earlier run has missed stays unread until it answers, also when nobody has called it since.
 */
export function unreadAfter(
  { playbookId, startTime }: RunRow,
  events: readonly AgentEvent[],
  missed: readonly { causeId?: string | undefined }[],
): UnreadSources {
  const last = playbookId ? lastRunThatRead(playbookId, startTime) : undefined;
  const before = last ? unreadIn(last) : {};
  const since = last?.startTime ?? new Date(Date.parse(startTime) - DAY_MS).toISOString();
  const { answered } = servicesIn(events);
  const still = Object.keys(before).filter((id) => !answered.includes(id));
  return Object.fromEntries(
    [...missed.flatMap(({ causeId }) => causeId ?? []), ...still].map((id) => [id, before[id] ?? since]),
  );
}
