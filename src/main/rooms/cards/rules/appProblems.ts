/*
 * Keeps a tally of what is wrong with each room, as one JSON object per program in the workspace
 * settings, keyed by `problemKey`. Raising a problem opens an entry or counts it up, dismissing
 * stamps it, and listing leaves out the stamped ones. Each change reads the whole object, replaces
 * one entry and writes everything back, without an await in between.
 */
import { z } from 'zod';
import { getSetting, timestamp, upsertSetting } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { appProblemReasonSchema, type AppVerdict } from '#shared/rooms/cardParts.ts';

const log = createLogger('room-app-problems');

const MAX_SUBJECT = 200;
const MAX_DETAIL = 300;

const roomAppProblemSchema = z.object({
  problemKey: z.string(),
  reason: appProblemReasonSchema,
  subject: z.string(),
  detail: z.string().optional(),
  integrationId: z.string().optional(),
  /** The latest card that it was raised for. */
  cardId: z.string().optional(),
  firstAt: z.string(),
  lastAt: z.string(),
  count: z.int(),
  dismissedAt: z.string().optional(),
});

/** Something wrong with the room itself, counted each time that it comes up. */
export type RoomAppProblem = z.infer<typeof roomAppProblemSchema>;

/** The workspace setting that holds a program's problems. */
export const appProblemsKey = (programId: string): string => `programs.appProblems.${programId}`;

/**
 * A setting that does not exist yet reads as no problems. One entry that does not fit the schema
 * fails the whole parse, and then the room counts as having none.
 */
function readProblems(workspaceId: string, programId: string): Map<string, RoomAppProblem> {
  try {
    const stored: unknown = JSON.parse(getSetting(workspaceId, appProblemsKey(programId)) ?? '{}');
    return new Map(Object.entries(z.record(z.string(), roomAppProblemSchema).parse(stored)));
  } catch (err) {
    log.warn({ err, workspaceId, programId }, 'The problems of a room could not be read');
    return new Map();
  }
}

function storeProblems(workspaceId: string, programId: string, problems: Map<string, RoomAppProblem>): void {
  upsertSetting(workspaceId, appProblemsKey(programId), JSON.stringify(Object.fromEntries(problems)));
}

/** Those that the owner has not dismissed. */
export const listRoomAppProblems = (workspaceId: string, programId: string): RoomAppProblem[] =>
  [...readProblems(workspaceId, programId).values()].filter(({ dismissedAt }) => !dismissedAt);

/** A dismissed problem starts afresh. */
export function raiseRoomAppProblem(
  workspaceId: string,
  programId: string,
  { problemKey, reason, subject, integrationId }: AppVerdict,
  extra: { detail?: string; cardId?: string } = {},
  at = timestamp(),
): { problem: RoomAppProblem; isNew: boolean } {
  const problems = readProblems(workspaceId, programId);
  const current = problems.get(problemKey);
  // A dismissed entry is treated as if it were absent, so nothing of it carries over.
  const open = current?.dismissedAt ? undefined : current;
  const detail = extra.detail?.trim().slice(0, MAX_DETAIL);
  // An open problem keeps its reason, subject and `firstAt`; detail and card change only when new
  // ones are given. An open one with count 2 becomes 3, while a dismissed one starts at 1 with a
  // new `firstAt` and is reported as new.
  const problem = {
    ...(open ?? {
      problemKey,
      reason,
      subject: subject.slice(0, MAX_SUBJECT),
      ...(integrationId && { integrationId }),
      firstAt: at,
    }),
    ...(detail && { detail }),
    ...(extra.cardId && { cardId: extra.cardId }),
    lastAt: at,
    count: (open?.count ?? 0) + 1,
  };
  storeProblems(workspaceId, programId, problems.set(problemKey, problem));
  return { problem, isNew: !open };
}

export function dismissRoomAppProblem(
  workspaceId: string,
  programId: string,
  problemKey: string,
  at = timestamp(),
): void {
  const problems = readProblems(workspaceId, programId);
  const problem = problems.get(problemKey);
  // A second dismissal keeps the time of the first, and an unknown key changes nothing.
  if (!problem || problem.dismissedAt) return;
  storeProblems(workspaceId, programId, problems.set(problemKey, { ...problem, dismissedAt: at }));
}
